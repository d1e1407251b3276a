import type { IEventStoreRead } from "applesauce-core/event-store";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { RELAY_LIST_KIND } from "./event-kinds";
import { readMailboxes } from "./lists/mailboxes";

type KnownEvents = Pick<IEventStoreRead, "getEvent" | "getReplaceable">;

let knownEvents: KnownEvents | undefined;

/** Called once at start; until then events are built without hints. */
export function setRelayHintEventStore(store: KnownEvents): void {
  knownEvents = store;
}

/** The relay that first delivered the event. */
export function getEventRelayHint(eventId: string): string | undefined {
  const event = knownEvents?.getEvent(eventId);
  return event && getSeenRelays(event)?.values().next().value;
}

/** The first relay this person publishes to, as far as their relay list has been met. */
export function getOutboxRelayHint(pubkey: string): string | undefined {
  const relayList = knownEvents?.getReplaceable(RELAY_LIST_KIND, pubkey);
  return relayList && readMailboxes(relayList).outboxes[0];
}
