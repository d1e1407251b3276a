import type { NostrEvent } from "applesauce-core/helpers/event";
import { unique } from "@/lib/sets";
import { eventStore } from "../event-store";
import { outboxStore } from "../publish-event";
import type { RelayGroupId } from "./relay-group-id";

/** Whom an event concerns, besides its author. */
export function peopleToNotify(self: string, pubkeys: readonly (string | undefined)[]): string[] {
  return unique(pubkeys.flatMap((pubkey) => (pubkey && pubkey !== self ? pubkey : [])));
}

/** Where an event about a repository or one of its items goes. */
export function buildPublishGroups(
  self: string,
  repoCoords: readonly string[] = [],
  notify: readonly string[] = [],
): RelayGroupId[] {
  return [`outbox:${self}`, ...repoCoords, ...notify.map((pubkey) => `inbox:${pubkey}`)];
}

/** Shows a signed event everywhere in the app at once; how its delivery goes on shows in the outbox. */
export function publishItemEvent(event: NostrEvent, groups: readonly RelayGroupId[]): void {
  eventStore.add(event);
  outboxStore.publish(event, groups).catch((error: unknown) => {
    console.error(`[publishItemEvent] ${event.id} was not published:`, error);
  });
}
