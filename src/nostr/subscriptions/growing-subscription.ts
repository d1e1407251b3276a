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
import { type AdditiveFilterChunk, FilterChunks } from "./filter-chunks";
import { onEachRelay } from "./many-relays-subscription";
import { type EventSink, readInto } from "./read-from-relays";
import { type Reading, RelayProgress } from "./relay-progress";
import { RelayReader, type RelayReaderOptions } from "./relay-reader";

interface AdditiveQuery {
  initial: AdditiveFilterChunk[];
  additions$?: Observable<AdditiveFilterChunk>;
}

export interface AdditiveSubscriptionOptions extends Omit<RelayReaderOptions, "paginate"> {
  progress?: RelayProgress;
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
): Observable<NostrEvent> {
  return defer(() => {
    const { progress, deltaBufferTime = 25, deltaBufferSize = 200 } = options;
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
      if (chunks.size === 0) progress?.tellsAll(url); // there is nothing to ask so far
      return newlySent$.pipe(
        startWith([...sent]),
        filter((keys) => keys.length > 0),
        // What joins later is often answered while the first part still comes page by page.
        mergeMap((keys, place) => reader.read(keys, place === 0 ? progress : undefined)),
      );
    }

    return merge(sending, onEachRelay(isObservable(relays) ? relays : of(relays), followRelay, progress));
  });
}

/**
 * Brings the events of a growing query into a store, and tells how far the relays have been read. What joins it later
 * doesn't make it "loading" again.
 */
export function readGrowingQuery(
  pool: RelayPool,
  relays$: Observable<readonly string[]>,
  query: AdditiveQuery,
  store: EventSink,
): Observable<Reading> {
  return defer(() => {
    const progress = new RelayProgress();
    const options = { progress, retryCount: Number.POSITIVE_INFINITY };
    return readInto(store, resilientAdditiveSubscription(pool, relays$, query, options), progress);
  });
}
