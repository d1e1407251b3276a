import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RelayPool } from "applesauce-relay";
import {
  defer,
  EMPTY,
  filter,
  finalize,
  ignoreElements,
  isObservable,
  merge,
  mergeMap,
  type Observable,
  of,
  Subject,
  switchMap,
  take,
  takeUntil,
  tap,
} from "rxjs";
import { gather } from "@/lib/gather";
import { unixNow } from "@/lib/newest-first";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type AdditiveFilterChunk, FilterChunks, joinCommitFilters } from "./filter-chunks";
import {
  filtersSince,
  onEachRelay,
  oneRelayOptions,
  type ResilientSubscriptionOptions,
} from "./many-relays-subscription";
import { type NextQuery, subscribeOneRelay } from "./one-relay-subscription";
import { createSettleTracker, NO_SETTLE_TRACKER } from "./settle-tracker";

export interface AdditiveQuery {
  initial: AdditiveFilterChunk[];
  additions$?: Observable<AdditiveFilterChunk>;
}

export interface AdditiveSubscriptionOptions
  extends Omit<ResilientSubscriptionOptions, "autoClose" | "onRelayLifecycle"> {
  /** How long new chunks wait for others to be sent with. */
  deltaBufferTime?: number;
  deltaBufferSize?: number;
}

/** From this many extra requests on a relay on, they are folded into the main one: relays allow only so many. */
const MAX_DELTAS = 3;

/**
 * A live subscription that grows: chunks of filters which come later are asked for in requests of their own, beside
 * what runs already.
 */
export function resilientAdditiveSubscription(
  pool: RelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  { initial, additions$ = EMPTY }: AdditiveQuery,
  options: AdditiveSubscriptionOptions = {},
): Observable<NostrEvent | "EOSE"> {
  if (options.manualPaginate$) throw new Error("additive queries do not support manual pagination");
  if (options.paginate) throw new Error("live additive subscriptions do not support automatic pagination");

  return defer(() => {
    const { settle = true, settleTime, deltaBufferTime = 25, deltaBufferSize = 200, onRelaySettle } = options;
    const fixed = isObservable(relays) ? undefined : uniqueWebSocketRelayUrls(relays);
    const tracker = settle ? createSettleTracker({ settleTime, relayIds: fixed }) : NO_SETTLE_TRACKER;
    const mainOptions = oneRelayOptions(options, tracker);
    const deltaOptions = oneRelayOptions(
      { retryCount: options.retryCount, retryDelay: options.retryDelay, gapFill: false },
      NO_SETTLE_TRACKER,
    );

    const registered = new FilterChunks();
    const sent = initial.filter((chunk) => registered.register(chunk, false));
    const newlySent$ = new Subject<AdditiveFilterChunk[]>();
    const sending = additions$.pipe(
      filter((chunk) => registered.register(chunk, true)),
      gather(deltaBufferTime, Math.max(1, deltaBufferSize)),
      tap((chunks) => {
        sent.push(...chunks);
        newlySent$.next(chunks);
      }),
      ignoreElements(),
    );

    function followRelay(url: string): Observable<NostrEvent> {
      /** What this relay has answered to the end and follows since. All else is asked for in full after a gap. */
      const answered = new Set<AdditiveFilterChunk>();
      const deltasEnd$ = new Subject<void>();
      const fold$ = new Subject<number>();
      let deltas = 0;

      const queryFor =
        (chunks: () => AdditiveFilterChunk[]): NextQuery =>
        (since) => {
          const asked = [...chunks()];
          return {
            filters: joinCommitFilters(
              asked.flatMap((chunk) => filtersSince(chunk.filters, answered.has(chunk) ? since : undefined)),
            ),
            onAnswered: () => {
              for (const chunk of asked) answered.add(chunk);
            },
          };
        };

      const main = subscribeOneRelay(
        pool,
        url,
        queryFor(() => sent),
        {
          ...mainOptions,
          onCycleRestart: () => deltasEnd$.next(),
          restart$: fold$,
        },
      );
      const followDelta = (chunks: AdditiveFilterChunk[]) => {
        deltas++;
        return subscribeOneRelay(
          pool,
          url,
          queryFor(() => chunks),
          {
            ...deltaOptions,
            onRelayEose: () => {
              if (deltas >= MAX_DELTAS && sent.every((chunk) => answered.has(chunk))) fold$.next(unixNow());
            },
            onRelayLifecycle: ({ phase, reason }) => {
              // When the connection breaks, the main request breaks with it and knows where the gap begins.
              if (phase !== "unavailable" || reason === "transport") return;
              for (const chunk of chunks) answered.delete(chunk);
            },
          },
        ).pipe(
          takeUntil(deltasEnd$),
          finalize(() => deltas--),
        );
      };
      const all = merge(
        newlySent$.pipe(
          filter(() => pool.relay(url).error$.value === null), // else the next main request asks for them
          mergeMap(followDelta),
        ),
        main,
      );
      if (sent.length > 0) return all;
      if (registered.size === 0) {
        tracker.settle(url);
        onRelaySettle?.(url);
      }
      return newlySent$.pipe(
        take(1),
        switchMap(() => all),
      );
    }

    const relayList = isObservable(relays) ? relays : of(fixed ?? []);
    const events = onEachRelay(relayList, tracker, followRelay, (_url, error) =>
      console.error("[resilientAdditiveSubscription] unexpected relay stream error:", error),
    );
    return merge(tracker.eose$, sending, events);
  });
}
