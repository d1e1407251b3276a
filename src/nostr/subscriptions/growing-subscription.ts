import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RelayPool } from "applesauce-relay";
import {
  defer,
  EMPTY,
  filter,
  ignoreElements,
  isObservable,
  merge,
  mergeMap,
  type Observable,
  of,
  Subject,
  startWith,
  tap,
} from "rxjs";
import { gather } from "@/lib/gather";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type AdditiveFilterChunk, FilterChunks } from "./filter-chunks";
import { onEachRelay, type ResilientSubscriptionOptions } from "./many-relays-subscription";
import { RelayReader } from "./relay-reader";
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

/** A live subscription that grows: chunks of filters may join it while it runs. */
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

    const chunks = new FilterChunks();
    const sent = initial.flatMap((chunk) => (chunks.register(chunk, false) ? chunk.key : []));
    const newlySent$ = new Subject<string[]>();
    const sending = additions$.pipe(
      filter((chunk) => chunks.register(chunk, true)),
      gather(deltaBufferTime, Math.max(1, deltaBufferSize)),
      tap((joining) => {
        const keys = joining.map(({ key }) => key);
        sent.push(...keys);
        newlySent$.next(keys);
      }),
      ignoreElements(),
    );

    function followRelay(url: string): Observable<NostrEvent> {
      const filtersOf = (keys: string[], onlyPaged?: boolean) => chunks.filtersOf(keys, onlyPaged);
      const reader = new RelayReader(pool, url, filtersOf, { ...options, paginate: "all" });
      if (chunks.size === 0) {
        tracker.settle(url);
        onRelaySettle?.(url);
      }
      return newlySent$.pipe(
        startWith([...sent]),
        mergeMap((keys) => (keys.length > 0 ? reader.read(keys, tracker) : EMPTY)),
      );
    }

    const relayList = isObservable(relays) ? relays : of(fixed ?? []);
    const events = onEachRelay(relayList, tracker, followRelay, (_url, error) =>
      console.error("[resilientAdditiveSubscription] unexpected relay stream error:", error),
    );
    return merge(tracker.eose$, sending, events);
  });
}
