import type { NostrEvent } from "applesauce-core/helpers/event";
import { eventMatchesPointer, isEventPointer } from "applesauce-core/helpers/pointers";
import { createFiltersFromAddressPointers } from "applesauce-loaders/helpers/address-pointer";
import type { LoadableAddressPointer } from "applesauce-loaders/loaders/address-loader";
import type { LoadableEventPointer } from "applesauce-loaders/loaders/event-loader";
import {
  EMPTY,
  filter,
  finalize,
  map,
  merge,
  Observable,
  Subject,
  type Subscriber,
  takeUntil,
  timer,
} from "rxjs";
import { deletionsOf } from "@/events/discussion/deletion-request";
import { unique } from "@/lib/sets";
import { eventStore } from "../event-store";
import { ClientRelayPool, relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";
import { PATIENCE_MS } from "../subscriptions/relay-progress";

// What people write names the relays on which more can be found. A few comments may name hundreds, and browsers open some
// 250 connections in all. So the page visits only a few of those that it doesn't use anyway, whatever names them.

const VISITS_AT_ONCE = 4;
/** A single mention may name as many relays as it likes. */
export const MOST_VISITS_FOR_ONE_REASON = 2;

/** Of lists of relays, one for each reason to look there, those that are in use anyway and those to visit. */
export function splitNamedRelays(lists: readonly (readonly string[])[]): {
  inUse: string[];
  toVisit: string[];
} {
  const isInUse = (relay: string) => relayPool.relays.has(relay);
  const toVisit = lists.flatMap((relays) =>
    relays.filter((relay) => !isInUse(relay)).slice(0, MOST_VISITS_FOR_ONE_REASON),
  );
  return { inUse: unique(lists.flat()).filter(isInUse), toVisit: unique(toVisit) };
}

type Pointer = LoadableEventPointer | LoadableAddressPointer;

/** Who waits for which relay, and for what of it; the relay that was named last comes last. */
const waiting = new Map<string, Map<Subscriber<NostrEvent>, Pointer>>();
let visits = 0;
/** The newest and the oldest are visited in turn: a text that names hundreds holds up neither what follows nor what came before. */
let isOldestNext = false;

/** Asks each of the relays in its turn, and closes the connection behind it. What is found goes into the event store. */
export function visitRelays(pointer: Pointer, relays: readonly string[]): Observable<NostrEvent> {
  const visit = (relay: string) =>
    new Observable<NostrEvent>((visitor) => {
      const visitors = waiting.get(relay) ?? new Map<Subscriber<NostrEvent>, Pointer>();
      waiting.delete(relay);
      waiting.set(relay, visitors.set(visitor, pointer));
      queueMicrotask(beginVisits); // by then all is there that is looked up together
      return () => visitors.delete(visitor);
    });
  return merge(...relays.map(visit));
}

function beginVisits(): void {
  while (visits < VISITS_AT_ONCE) {
    const [relay, visitors] = [...waiting].at(isOldestNext ? 0 : -1) ?? [];
    isOldestNext = !isOldestNext;
    if (!relay || !visitors) return;
    waiting.delete(relay);
    visits++;
    const found$ = new Subject<NostrEvent>();
    for (const [visitor, pointer] of visitors)
      found$.pipe(filter((event) => eventMatchesPointer(event, pointer))).subscribe(visitor);
    const end = finalize<NostrEvent>(() => {
      visits--;
      queueMicrotask(beginVisits);
    });
    ask(relay, [...visitors.values()])
      .pipe(end)
      .subscribe(found$);
  }
}

function ask(relay: string, pointers: readonly Pointer[]): Observable<NostrEvent> {
  const ids = pointers.flatMap((pointer) => (isEventPointer(pointer) ? pointer.id : []));
  const addresses = pointers.flatMap((pointer) => (isEventPointer(pointer) ? [] : pointer));
  const missing = ids.filter((id) => !eventStore.hasEvent(id)); // another relay may have sent it meanwhile
  const filters = [
    ...(missing.length > 0 ? [{ ids: missing }, ...deletionsOf(missing)] : []),
    ...createFiltersFromAddressPointers(addresses),
  ];
  if (filters.length === 0) return EMPTY;
  const pool = new ClientRelayPool();
  return resilientRequest(pool, [relay], filters, { retryCount: 0 }).pipe(
    takeUntil(timer(PATIENCE_MS)),
    map((event) => eventStore.add(event)),
    filter((event) => event !== null),
    finalize(() => pool.remove(relay)),
  );
}
