import type { IEventStoreRead } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { RELAY_LIST_KIND } from "./event-kinds";
import { readMailboxes } from "./lists/mailboxes";

type KnownEvents = Pick<IEventStoreRead, "getEvent" | "getReplaceable">;

/** Whether a link to the event may name this relay that sent it. */
type MayName = (relayUrl: string, event: NostrEvent) => boolean;

let knownEvents: KnownEvents | undefined;
let mayName: MayName = () => true;

/** Called once at start; until then events are built without hints. */
export function setRelayHintEventStore(store: KnownEvents, mayNameRelay: MayName = () => true): void {
  knownEvents = store;
  mayName = mayNameRelay;
}

/** The relays that delivered the event, the first of them first, as far as others may hear of them. */
export function relaysToName(event: NostrEvent): string[] {
  return Array.from(getSeenRelays(event) ?? []).filter((relay) => mayName(relay, event));
}

export function getEventRelayHint(eventId: string): string | undefined {
  const event = knownEvents?.getEvent(eventId);
  return event && relaysToName(event)[0];
}

/** The first relay this person publishes to, as far as their relay list has been met. */
export function getOutboxRelayHint(pubkey: string): string | undefined {
  const relayList = knownEvents?.getReplaceable(RELAY_LIST_KIND, pubkey);
  return relayList && readMailboxes(relayList).outboxes[0];
}
