import type { NostrEvent } from "applesauce-core/helpers/event";
import { fromEvent, NEVER } from "rxjs";
import {
  GIT_INDEX_KINDS,
  PERSONAL_REPLACEABLE_KINDS,
  REQUIRED_INDEX_RELAY_KINDS,
} from "@/events/event-kinds";
import { eventStore } from "./event-store";
import { OutboxStore } from "./outbox/outbox-store";
import { publishPrivateRepositoryEvent } from "./outbox/private-publication";
import { sendToRelay } from "./outbox/publish-to-each-relay";
import { bestEffortRelayGroupId, type RelayGroupId, unwrapRelayGroupId } from "./outbox/relay-group-id";
import { resolveRelayGroup, startOutboxReResolution } from "./outbox/resolve-relay-group";

/** The one queue of events on their way to their relays. */
export const outboxStore = new OutboxStore({
  send: sendToRelay,
  publishPrivately: publishPrivateRepositoryEvent,
  resolveGroup: resolveRelayGroup,
  online$: typeof window === "undefined" ? NEVER : fromEvent(window, "online"),
});

export function startOutbox(): void {
  startOutboxReResolution(outboxStore);
  outboxStore.start();
}

/** The groups that an event of this kind goes to by itself, besides those the caller names. */
export function publicationGroups(
  event: Pick<NostrEvent, "kind" | "pubkey">,
  extraGroups: readonly RelayGroupId[] = [],
): RelayGroupId[] {
  const groups = [`outbox:${event.pubkey}`, "fallback-relays", ...extraGroups];
  const isIndexed = groups.some((id) => unwrapRelayGroupId(id).groupId === "index-relays");
  if (PERSONAL_REPLACEABLE_KINDS.includes(event.kind) && !isIndexed) {
    const isRequired = REQUIRED_INDEX_RELAY_KINDS.has(event.kind);
    groups.push(isRequired ? "index-relays" : bestEffortRelayGroupId("index-relays"));
  }
  if (GIT_INDEX_KINDS.has(event.kind) && !groups.includes("git-index")) groups.push("git-index");
  return groups;
}

/**
 * Shows a signed event in the app at once and queues it for its relays. Done when the queue holds it; fails when
 * the queue can't take it.
 */
export async function publishEvent(
  event: NostrEvent,
  extraGroups?: readonly RelayGroupId[],
  { optimistic = true } = {},
): Promise<void> {
  if (optimistic) eventStore.add(event);
  await outboxStore.publish(event, publicationGroups(event, extraGroups));
}
