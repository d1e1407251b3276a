import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_READINESS_KIND,
} from "@/events/event-kinds";
import { ClientEventStore, deletionTombstones, eventStore, isValidEvent } from "@/nostr/event-store";
import type { EventSink } from "@/nostr/subscriptions/read-from-relays";

const KEPT_KINDS: ReadonlySet<number> = new Set([
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
]);

/**
 * What CI services last said of themselves, also after it has expired. Their pages tell of services that are offline;
 * the event store forgets an advertisement after half an hour.
 */
export const ciRecordStore = new ClientEventStore({
  keepDeleted: false,
  keepExpired: true,
  keepOldVersions: false,
  deleteManager: deletionTombstones,
  verifyEvent: isValidEvent,
});

/** Takes what CI queries receive: all of it into the event store, the records of CI services into theirs as well. */
export const ciEventSink: EventSink = {
  add(event: NostrEvent, fromRelay?: string) {
    const stored = eventStore.add(event, fromRelay);
    if (KEPT_KINDS.has(event.kind)) ciRecordStore.add({ ...event }, fromRelay); // each store marks its events
    return stored;
  },
};
