import { markFromCache, type NostrEvent } from "applesauce-core/helpers/event";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { eventStore } from "./event-store";
import { outboxStore } from "./outbox/outbox";
import { isPrivatePublication } from "./outbox/outbox-store";
import { publicationGroups } from "./outbox/publish-groups";
import type { RelayGroupId } from "./outbox/relay-group-id";

/**
 * Publishes a signed event and shows it in the app. Done when the device has stored it for its relays; a private one
 * when its relays have it. Otherwise this fails, and nothing goes on showing that isn't so.
 */
export async function publishEvent(
  event: NostrEvent,
  groups: readonly RelayGroupId[] = publicationGroups(event),
  options?: { isAnonymous: true },
): Promise<void> {
  // Nobody would send a private event again, and what a deletion takes away can't be brought back.
  if (event.kind === DELETION_KIND || isPrivatePublication(event, groups)) {
    await outboxStore.publish(event, groups);
    eventStore.add(event);
    return;
  }
  if (event.kind === REPO_ANNOUNCEMENT_KIND) {
    // The page's address may change with it, and whoever reloads there has to find it.
    await outboxStore.publish(event, groups);
    await addEventsToLocalCache([event]);
    eventStore.add(event);
    return;
  }
  const takeBack = show(event);
  await outboxStore.publish(event, groups, options).catch((error: unknown) => {
    takeBack();
    throw error;
  });
  void addEventsToLocalCache([event]);
}

/** Returns what brings back the version that the event replaces, or nothing in its place. */
function show(event: NostrEvent): () => void {
  const replaced = eventStore.versionToReplace(event);
  markFromCache(event); // the next visit must not show what was never on its way: it is written once it is
  eventStore.add(event);
  return () => {
    eventStore.remove(event);
    if (replaced) eventStore.add(replaced);
  };
}
