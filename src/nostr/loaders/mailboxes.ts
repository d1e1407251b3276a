import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  defaultIfEmpty,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  ignoreElements,
  map,
  merge,
  type Observable,
  takeUntil,
  timer,
} from "rxjs";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { type Mailboxes, readMailboxes } from "@/events/lists/mailboxes";
import { eventStore } from "../event-store";
import { addressLoader } from "./event-loaders";

/** The relay list as the store holds it, without asking any relay for it. */
function watchRelayList(store: EventStore, pubkey: string): Observable<NostrEvent | undefined> {
  return store.timeline({ kinds: [RELAY_LIST_KIND], authors: [pubkey] }).pipe(
    map(([relayList]) => relayList),
    distinctUntilChanged(),
  );
}

const MAILBOX_WAIT_MS = 3000;

/** Someone's mailboxes, looked up if need be; nothing when no list is found in time. */
export function waitForMailboxes(pubkey: string): Promise<Mailboxes | undefined> {
  const known = watchRelayList(eventStore, pubkey).pipe(filter((relayList) => relayList !== undefined));
  const request = addressLoader({ kind: RELAY_LIST_KIND, pubkey }).pipe(ignoreElements());
  return firstValueFrom(
    merge(known, request).pipe(
      takeUntil(timer(MAILBOX_WAIT_MS)),
      map(readMailboxes),
      defaultIfEmpty(undefined),
    ),
  );
}

/** The relays a person publishes to, sorted; nothing while the store holds no relay list of theirs. */
export function watchOutboxRelays(store: EventStore, pubkey: string): Observable<string[] | undefined> {
  return watchRelayList(store, pubkey).pipe(
    map((relayList) => relayList && readMailboxes(relayList).outboxes.sort()),
  );
}

/** The relays a person publishes to, as far as their relay list is known. */
export function outboxRelaysOf(pubkey: string): string[] {
  const relayList = eventStore.getReplaceable(RELAY_LIST_KIND, pubkey);
  return relayList ? readMailboxes(relayList).outboxes : [];
}
