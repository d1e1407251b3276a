import type { EventStore } from "applesauce-core/event-store";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  combineLatest,
  concat,
  defer,
  distinctUntilChanged,
  from,
  ignoreElements,
  map,
  Observable,
  of,
  Subject,
  tap,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type AdditiveQuery, resilientAdditiveSubscription } from "./growing-subscription";
import { resilientSubscription } from "./many-relays-subscription";

/**
 * How complete an answer is. The events themselves go into the event store; this tells whether "nothing there" means
 * that nothing was published.
 */
export interface RelaySettlement {
  /** Every relay has answered, failed, or had its time. */
  settled: boolean;
  relayCount: number;
  failedRelayCount: number;
}

/** Where events go: an event store, or several. */
export type EventSink = Pick<EventStore, "add">;

interface RelayState {
  settled: boolean;
  failed: boolean;
}

function settlementOf(relays: Iterable<RelayState>): RelaySettlement {
  const states = [...relays];
  return {
    settled: states.every(({ settled }) => settled),
    relayCount: states.length,
    failedRelayCount: states.filter(({ failed }) => failed).length,
  };
}

const sameSettlement = (a: RelaySettlement, b: RelaySettlement) =>
  a.settled === b.settled && a.relayCount === b.relayCount && a.failedRelayCount === b.failedRelayCount;

/** One settlement for what several queries together tell. */
export function combineRelaySettlements(settlements: readonly RelaySettlement[]): RelaySettlement {
  if (settlements.length === 0) return settlementOf([]);
  return {
    settled: settlements.every(({ settled }) => settled),
    relayCount: Math.min(...settlements.map(({ relayCount }) => relayCount)),
    failedRelayCount: Math.max(...settlements.map(({ failedRelayCount }) => failedRelayCount)),
  };
}

export interface SettlementOptions {
  /** Have each relay send all its pages. */
  paginate?: boolean;
}

/** Asks a fixed list of relays, each with a time limit, and goes on listening afterwards. */
export function queryRelaySettlement(
  pool: RelayPool,
  relays: readonly string[],
  filters: Filter[],
  store: EventSink,
  options: SettlementOptions = {},
): Observable<RelaySettlement> {
  const states = uniqueWebSocketRelayUrls(relays).map((relay) =>
    answerOf(pool, relay, filters, store, options),
  );
  if (states.length === 0) return of(settlementOf([]));
  return combineLatest(states).pipe(map(settlementOf), distinctUntilChanged(sameSettlement));
}

function answerOf(
  pool: RelayPool,
  relay: string,
  filters: Filter[],
  store: EventSink,
  { paginate = false }: SettlementOptions,
): Observable<RelayState> {
  return new Observable<RelayState>((subscriber) => {
    let failed = false;
    subscriber.next({ settled: false, failed });
    return resilientSubscription(pool, [relay], filters, {
      paginate: paginate && "all",
      onRelayError: () => {
        failed = true;
      },
    }).subscribe({
      next: (item) => {
        if (item === "EOSE") subscriber.next({ settled: true, failed });
        else store.add(item);
      },
      error: () => subscriber.next({ settled: true, failed: true }),
    });
  });
}

/** Follows a query that may grow on relays that may change. A relay that neither answers nor fails keeps it unsettled. */
export function watchRelaySettlement(
  pool: RelayPool,
  relays$: Observable<readonly string[]>,
  chunks: AdditiveQuery,
  store: EventSink,
): Observable<RelaySettlement> {
  return new Observable<RelaySettlement>((subscriber) => {
    const states = new Map<string, RelayState>();
    const listed$ = new Subject<readonly string[]>();
    const tell = () => subscriber.next(settlementOf(states.values()));
    const note = (relay: string, failed: boolean) => {
      const known = states.get(relay);
      if (!known) return; // it has left the list
      states.set(relay, { settled: true, failed: known.failed || failed });
      tell();
    };

    subscriber.add(
      resilientAdditiveSubscription(pool, listed$, chunks, {
        settle: false,
        onRelaySettle: (relay) => note(relay, false),
        onRelayError: (relay) => note(relay, true),
      }).subscribe({
        next: (item) => {
          if (item !== "EOSE") store.add(item);
        },
        error: (error) => subscriber.error(error),
      }),
    );
    subscriber.add(
      relays$.subscribe({
        next(relays) {
          const listed = uniqueWebSocketRelayUrls(relays);
          for (const relay of states.keys()) if (!listed.includes(relay)) states.delete(relay);
          for (const relay of listed)
            if (!states.has(relay)) states.set(relay, { settled: false, failed: false });
          listed$.next(listed);
          tell();
        },
        error: (error) => subscriber.error(error),
      }),
    );
  }).pipe(distinctUntilChanged(sameSettlement));
}

/** Brings what the device holds for the filters into the store; ends with the read, whether it worked or not. */
export function loadCachedEvents(filters: Filter[], store: EventStore): Observable<never> {
  return defer(() => from(localCacheRequest(filters).catch(() => []))).pipe(
    tap((events) => {
      for (const event of events) store.add(event);
    }),
    ignoreElements(),
  );
}

/** The same with what the device holds: settled once that is read too. Later events still reach the store. */
export function settledEventQuery(
  pool: RelayPool,
  relays: readonly string[],
  filters: Filter[],
  store: EventStore,
): Observable<RelaySettlement> {
  const cacheIsRead = concat(of(false), loadCachedEvents(filters, store), of(true));
  return combineLatest([cacheIsRead, queryRelaySettlement(pool, relays, filters, store)]).pipe(
    map(([isRead, settlement]) => ({ ...settlement, settled: isRead && settlement.settled })),
    distinctUntilChanged(sameSettlement),
  );
}
