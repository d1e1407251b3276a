import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { defer, EMPTY, isObservable, merge, NEVER, Observable, of, Subscription } from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type OneRelayOptions, subscribeOneRelay } from "./one-relay-subscription";
import type { RelayProgress } from "./relay-progress";
import { createSettleTracker, NO_SETTLE_TRACKER, type SettleTracker } from "./settle-tracker";
import { DEFAULT_RETRY_COUNT, defaultRetryDelay } from "./when-to-ask-again";

export interface ResilientSubscriptionOptions
  extends Partial<
    Omit<OneRelayOptions, "tracker" | "nextLifecycleGeneration" | "pagedFilters" | "readUntil" | "restart$">
  > {
  /** Whether the stream carries one "EOSE" once the relays have answered. */
  settle?: boolean;
  /** How long the slower relays have for that once the first one answered. */
  settleTime?: number;
}

/**
 * Follows the filters on a list of relays, or on a changing one. Trouble with a relay never fails the stream; it shows
 * in the callbacks. A function that gives the filters is called again for every new query.
 */
export function resilientSubscription(
  pool: RelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  filters: Filter[] | (() => Filter[]),
  options: ResilientSubscriptionOptions = {},
): Observable<NostrEvent | "EOSE"> {
  return defer(() => {
    const { settle = true, settleTime, autoClose } = options;
    const fixed = isObservable(relays) ? undefined : uniqueWebSocketRelayUrls(relays);
    if (fixed?.length === 0) {
      options.progress?.list(fixed);
      return EMPTY;
    }

    const tracker = settle ? createSettleTracker({ settleTime, relayIds: fixed }) : NO_SETTLE_TRACKER;
    const relayOptions = oneRelayOptions(options, tracker);
    const currentFilters = typeof filters === "function" ? filters : () => filters;
    const subscribe = (url: string) => subscribeOneRelay(pool, url, currentFilters, relayOptions);
    const events = onEachRelay(
      isObservable(relays) ? relays : of(fixed ?? []),
      tracker,
      subscribe,
      (url, error) => console.error(`[resilientSubscription] unexpected error from relay ${url}:`, error),
      options.progress,
    );
    return merge(tracker.eose$, events, fixed || autoClose ? EMPTY : NEVER);
  });
}

/** Asks once: the stream ends after the relays' stored events. */
export function resilientRequest(
  pool: RelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  filters: Filter[] | (() => Filter[]),
  options: Omit<ResilientSubscriptionOptions, "autoClose"> = {},
): Observable<NostrEvent | "EOSE"> {
  return resilientSubscription(pool, relays, filters, { ...options, autoClose: true });
}

export function oneRelayOptions(
  options: ResilientSubscriptionOptions,
  tracker: SettleTracker,
): OneRelayOptions {
  const { autoClose = false } = options;
  let generation = 0;
  return {
    autoClose,
    reconnect: options.reconnect ?? !autoClose,
    gapFill: options.gapFill ?? !autoClose,
    gapFillBuffer: options.gapFillBuffer ?? 600,
    paginate: options.paginate ?? false,
    manualPaginate$: options.manualPaginate$,
    limit: options.limit ?? 500,
    retryCount: options.retryCount ?? DEFAULT_RETRY_COUNT,
    retryDelay: options.retryDelay ?? defaultRetryDelay,
    progress: options.progress,
    tracker,
    onRelaySettle: options.onRelaySettle,
    onRelayEose: options.onRelayEose,
    onRelayError: options.onRelayError,
    onOlderPage: options.onOlderPage,
    onRelayLifecycle: options.onRelayLifecycle,
    nextLifecycleGeneration: () => ++generation,
  };
}

/**
 * Runs one stream on each relay of a changing list, from when the relay is named until it no longer is. Ends with the
 * list and the last of the streams.
 */
export function onEachRelay<T>(
  relays: Observable<readonly string[]>,
  tracker: SettleTracker,
  start: (relay: string) => Observable<T>,
  onError: (relay: string, error: unknown) => void,
  progress?: RelayProgress,
): Observable<T> {
  return new Observable((subscriber) => {
    const running = new Map<string, Subscription>();
    let listHasEnded = false;

    function leave(relay: string) {
      running.delete(relay);
      if (listHasEnded && running.size === 0) subscriber.complete();
    }

    function follow(urls: readonly string[]) {
      const listed = new Set(uniqueWebSocketRelayUrls(urls));
      progress?.list([...listed]);
      for (const [relay, subscription] of running) {
        if (listed.has(relay)) continue;
        running.delete(relay);
        subscription.unsubscribe();
        tracker.removeRelay(relay);
      }
      for (const relay of listed) {
        if (running.has(relay)) continue;
        const subscription = new Subscription();
        running.set(relay, subscription);
        tracker.addRelay(relay);
        subscription.add(
          start(relay).subscribe({
            next: (value) => subscriber.next(value),
            error: (error) => {
              onError(relay, error);
              leave(relay);
            },
            complete: () => leave(relay),
          }),
        );
      }
    }

    subscriber.add(() => {
      for (const subscription of running.values()) subscription.unsubscribe();
    });
    subscriber.add(
      relays.subscribe({
        next: follow,
        error: (error) => subscriber.error(error),
        complete: () => {
          listHasEnded = true;
          if (running.size === 0) subscriber.complete();
        },
      }),
    );
  });
}
