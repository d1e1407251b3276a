import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  defer,
  EMPTY,
  from,
  ignoreElements,
  merge,
  mergeMap,
  type Observable,
  of,
  ReplaySubject,
  switchMap,
  tap,
} from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { routeByKey } from "@/lib/route-by-key";
import { unique } from "@/lib/sets";
import type { ResilientSubscriptionOptions } from "../subscriptions/many-relays-subscription";
import { RelayReader } from "../subscriptions/relay-reader";
import { createSettleTracker, MAX_SETTLE_TIME_MS, NO_SETTLE_TRACKER } from "../subscriptions/settle-tracker";
import { batchLookUps } from "./batch-look-ups";

export interface TagValueLoaderOptions
  extends Pick<
    ResilientSubscriptionOptions,
    "limit" | "paginate" | "manualPaginate$" | "retryCount" | "gapFillBuffer"
  > {
  /** How long look-ups are gathered. */
  bufferTime?: number;
  bufferSize?: number;
  /** How long the slower relays have for the "EOSE" once the first one answered. */
  settleTime?: number;
  kinds?: number[];
  extraRelays?: readonly string[];
  cacheRequest?: (filters: Filter[]) => Promise<NostrEvent[]>;
  eventStore?: EventStore;
}

export interface TagValueRequest {
  value: string;
  relays: readonly string[];
}

/** Finds the events that carry a tag with this value, and goes on following them. */
export type TagValueLoader = (request: TagValueRequest) => Observable<NostrEvent | "EOSE">;

/** Reading the device costs no request, so it waits only for what is asked in the same moment. */
const CACHE_BUFFER_MS = 10;

/** Makes a loader that gathers look-ups, so that a list of hundreds takes a few requests on each relay. */
export function createTagValueLoader(
  pool: RelayPool,
  tagName: string,
  options: TagValueLoaderOptions = {},
): TagValueLoader {
  const { bufferTime = 1000, bufferSize = 200, settleTime, kinds, extraRelays = [] } = options;
  const { cacheRequest, eventStore } = options;
  const filterFor = (values: string[]): Filter => ({ [`#${tagName}`]: values, ...(kinds && { kinds }) });

  /** Gives each look-up of a batch the events that answer it, as the store holds them. */
  function share(events: Observable<NostrEvent>) {
    const held = mergeMap((event: NostrEvent) => {
      const stored = eventStore ? eventStore.add(event) : event;
      return stored ? of(stored) : EMPTY;
    });
    return routeByKey(events.pipe(held), (event) =>
      event.tags.flatMap(([name, value]) => (name === tagName && value ? value : [])),
    );
  }

  const lookUpOnDevice =
    cacheRequest &&
    batchLookUps(CACHE_BUFFER_MS, bufferSize, (values: string[]) =>
      share(from(cacheRequest([filterFor(values)]).catch(() => [])).pipe(mergeMap((events) => events))),
    );

  /** The calls that everyone who waits for the relay has to make on their own settle tracker. */
  type RelayProgress = "extend" | "settle" | "error";
  type RelayAnswer = {
    eventsWith: (value: string) => Observable<NostrEvent>;
    progress$: Observable<RelayProgress>;
  };
  const lookUps = new Map<string, (value: string) => Observable<RelayAnswer>>();
  function lookUpOn(url: string) {
    const known = lookUps.get(url);
    if (known) return known;
    const reader = new RelayReader(pool, url, (values) => [filterFor(values)], {
      paginate: true,
      ...options,
    });
    const lookUp = batchLookUps(bufferTime, bufferSize, (values: string[]) => {
      const progress$ = new ReplaySubject<RelayProgress>(1);
      const events = reader.read(unique(values), {
        ...NO_SETTLE_TRACKER,
        extend: () => progress$.next("extend"),
        settle: () => progress$.next("settle"),
        error: () => progress$.next("error"),
      });
      return { eventsWith: share(events), progress$ };
    });
    lookUps.set(url, lookUp);
    return lookUp;
  }

  return ({ value, relays }) =>
    defer(() => {
      const urls = uniqueWebSocketRelayUrls([...relays, ...extraRelays]);
      const maxSettleTime = bufferTime + MAX_SETTLE_TIME_MS;
      const tracker = createSettleTracker({ settleTime, maxSettleTime, relayIds: urls });
      const fromRelays = urls.map((url) =>
        lookUpOn(url)(value).pipe(
          switchMap(({ eventsWith, progress$ }) => {
            const progress = progress$.pipe(
              tap((step) => tracker[step](url)),
              ignoreElements(),
            );
            return merge(progress, eventsWith(value));
          }),
        ),
      );
      const fromDevice = lookUpOnDevice?.(value).pipe(switchMap((eventsWith) => eventsWith(value))) ?? EMPTY;
      return merge(tracker.eose$, fromDevice, ...fromRelays);
    });
}
