import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { isObservable, merge, NEVER, Observable, of, Subscription } from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type OneRelayOptions, subscribeOneRelay } from "./one-relay-subscription";
import type { RelayProgress } from "./relay-progress";
import { DEFAULT_RETRY_COUNT, defaultRetryDelay } from "./when-to-ask-again";

export type ResilientSubscriptionOptions = Partial<
  Omit<OneRelayOptions, "pagedFilters" | "readUntil" | "restart$">
>;

/**
 * Follows the filters on a list of relays, or on a changing one. Trouble with a relay never fails the stream; it shows
 * in the progress. A function that gives the filters is called again for every new query.
 */
export function resilientSubscription(
  pool: RelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  filters: Filter[] | (() => Filter[]),
  options: ResilientSubscriptionOptions = {},
): Observable<NostrEvent> {
  const relayOptions = oneRelayOptions(options);
  const currentFilters = typeof filters === "function" ? filters : () => filters;
  const events = onEachRelay(
    isObservable(relays) ? relays : of(relays),
    (url) => subscribeOneRelay(pool, url, currentFilters, relayOptions),
    options.progress,
  );
  return isObservable(relays) && !options.autoClose ? merge(events, NEVER) : events;
}

/** Asks once: the stream ends after the relays' stored events. */
export function resilientRequest(
  pool: RelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  filters: Filter[] | (() => Filter[]),
  options: Omit<ResilientSubscriptionOptions, "autoClose"> = {},
): Observable<NostrEvent> {
  return resilientSubscription(pool, relays, filters, { ...options, autoClose: true });
}

export function oneRelayOptions({
  autoClose = false,
  ...options
}: ResilientSubscriptionOptions): OneRelayOptions {
  return {
    autoClose,
    reconnect: options.reconnect ?? !autoClose,
    gapFill: options.gapFill ?? !autoClose,
    gapFillBuffer: options.gapFillBuffer ?? 600,
    paginate: options.paginate ?? false,
    besideCrowd: options.besideCrowd,
    manualPaginate$: options.manualPaginate$,
    limit: options.limit ?? 500,
    retryCount: options.retryCount ?? DEFAULT_RETRY_COUNT,
    retryDelay: options.retryDelay ?? defaultRetryDelay,
    progress: options.progress,
  };
}

/**
 * Runs one stream on each relay of a changing list, from when the relay is named until it no longer is. Ends with the
 * list and the last of the streams.
 */
export function onEachRelay<T>(
  relays: Observable<readonly string[]>,
  start: (relay: string) => Observable<T>,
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
      const listed = uniqueWebSocketRelayUrls(urls);
      for (const [relay, subscription] of running) {
        if (listed.includes(relay)) continue;
        running.delete(relay);
        subscription.unsubscribe();
      }
      progress?.list(listed);
      for (const relay of listed) {
        if (running.has(relay)) continue;
        const subscription = new Subscription();
        running.set(relay, subscription);
        subscription.add(
          start(relay).subscribe({
            next: (value) => subscriber.next(value),
            error: (error) => {
              console.error(`[resilientSubscription] unexpected error from relay ${relay}:`, error);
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
