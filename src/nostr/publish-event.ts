import type { NostrEvent } from "applesauce-core/helpers/event";
import { eventStore } from "./event-store";
import { outboxStore } from "./outbox/outbox";
import { publicationGroups } from "./outbox/publish-groups";
import type { RelayGroupId } from "./outbox/relay-group-id";

/**
 * Publishes a signed event and shows it in the app. A public one shows as soon as the device has taken it for its
 * relays; a private one, which nothing would send again, when its relays have it. Otherwise this fails, and nothing
 * shows that isn't so: a deletion could not be taken back.
 */
export async function publishEvent(
  event: NostrEvent,
  groups: readonly RelayGroupId[] = publicationGroups(event),
): Promise<void> {
  await outboxStore.publish(event, groups);
  eventStore.add(event);
}
