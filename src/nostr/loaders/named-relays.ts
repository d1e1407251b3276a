import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrRequest } from "applesauce-loaders";
import {
  defer,
  EMPTY,
  finalize,
  merge,
  mergeMap,
  Observable,
  ReplaySubject,
  Subject,
  takeUntil,
  tap,
  timer,
} from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { eventStore } from "../event-store";
import { ClientRelayPool, relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";
import { PATIENCE_MS } from "../subscriptions/relay-progress";

// What people write names the relays on which more can be found. A few comments may name hundreds, and browsers open some
// 250 connections in all. So the page visits only a few of those that it doesn't use anyway, whatever names them.

const VISITS_AT_ONCE = 4;
/** A single mention may name as many relays as it likes. */
const MOST_VISITS_FOR_ONE_EVENT = 2;

export function splitNamedRelays(named: readonly string[] = []): { inUse: string[]; toVisit: string[] } {
  const isInUse = (relay: string) => relayPool.relays.has(relay);
  const relays = uniqueWebSocketRelayUrls(named);
  return {
    inUse: relays.filter(isInUse),
    toVisit: relays.filter((relay) => !isInUse(relay)).slice(0, MOST_VISITS_FOR_ONE_EVENT),
  };
}

const visits$ = new Subject<Observable<NostrEvent>>();
visits$.pipe(mergeMap((visit) => visit, VISITS_AT_ONCE)).subscribe();

/** Asks each of the relays in its turn, and closes the connection behind it. */
export const visitRelays: NostrRequest = (relays, filters) =>
  merge(...relays.map((relay) => inTurn(visit(relay, filters))));

function inTurn(visit: Observable<NostrEvent>): Observable<NostrEvent> {
  return new Observable((subscriber) => {
    const isUnwanted$ = new ReplaySubject<void>(1);
    visits$.next(visit.pipe(tap(subscriber), takeUntil(isUnwanted$)));
    return () => isUnwanted$.next();
  });
}

function visit(relay: string, filters: Filter[]): Observable<NostrEvent> {
  return defer(() => {
    if (filters.every(isFound)) return EMPTY;
    const pool = new ClientRelayPool();
    return resilientRequest(pool, [relay], filters, { retryCount: 0 }).pipe(
      takeUntil(timer(PATIENCE_MS)),
      finalize(() => pool.remove(relay)),
    );
  });
}

/** Another relay may have sent it meanwhile. */
const isFound = ({ ids }: Filter) => ids?.every((id) => eventStore.hasEvent(id)) ?? false;
