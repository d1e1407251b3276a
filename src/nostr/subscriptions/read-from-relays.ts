import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import {
  combineLatest,
  concat,
  defer,
  distinctUntilChanged,
  filter,
  from,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  Subject,
  startWith,
  switchMap,
  tap,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import type { ClientRelayPool } from "../relay-pool";
import { resilientSubscription } from "./many-relays-subscription";
import { mayLackSome, type Reading, RelayProgress, watchReading } from "./relay-progress";

/** Where events go: an event store, or several. */
export type EventSink = Pick<EventStore, "add">;

export interface ReadOptions {
  /** Have each relay send all its pages. */
  paginate?: boolean;
  /** What is told of the relays, when it isn't how far all of them were read. */
  watch?: (progress: RelayProgress) => Observable<Reading>;
}

const retries$ = new Subject<void>();

/** Asks again for all of which some relay has told nothing. */
export function retryUnread(): void {
  retries$.next();
}

/** Brings events into a store, and goes on listening. Tells whether that there is nothing means that there is none. */
export function readFromRelays(
  pool: ClientRelayPool,
  relays: readonly string[] | Observable<readonly string[]>,
  filters: Filter[],
  store: EventSink,
  { paginate = false, watch = watchReading }: ReadOptions = {},
): Observable<Reading> {
  return defer(() => {
    let progress = new RelayProgress();
    const ask = () => {
      progress = new RelayProgress();
      const events = resilientSubscription(pool, relays, filters, {
        paginate: paginate && "all",
        retryCount: Number.POSITIVE_INFINITY, // the page fills when a relay comes back
        progress,
      });
      return readInto(store, events, progress, watch);
    };
    return retries$.pipe(
      filter(() => mayLackSome(progress.reading)),
      tap(() => pool.connectNow(progress.relays.keys())),
      startWith(undefined),
      switchMap(ask),
      distinctUntilChanged(),
    );
  });
}

/** Stores what comes, and tells how far the relays have been read. */
export function readInto(
  store: EventSink,
  events: Observable<NostrEvent>,
  progress: RelayProgress,
  watch = watchReading,
): Observable<Reading> {
  const storing = events.pipe(
    tap((event) => store.add(event)),
    ignoreElements(),
  );
  return merge(storing, watch(progress));
}

/** Brings what the device holds for the filters into the store; ends with the read, whether it worked or not. */
export function loadCachedEvents(filters: Filter[], store: EventSink): Observable<never> {
  return defer(() => from(localCacheRequest(filters).catch(() => []))).pipe(
    tap((events) => {
      for (const event of events) store.add(event);
    }),
    ignoreElements(),
  );
}

/** The same reading, which goes on "loading" until the device has been read as well. */
export function withDevice(
  reading$: Observable<Reading>,
  filters: Filter[],
  store: EventSink,
): Observable<Reading> {
  const isDeviceRead$ = concat(of(false), loadCachedEvents(filters, store), of(true));
  return combineLatest([isDeviceRead$, reading$]).pipe(
    map(([isDeviceRead, reading]) => (isDeviceRead ? reading : "loading")),
    distinctUntilChanged(),
  );
}
