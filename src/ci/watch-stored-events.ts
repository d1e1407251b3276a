import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import {
  asyncScheduler,
  combineLatest,
  filter,
  interval,
  map,
  merge,
  type Observable,
  startWith,
  throttleTime,
} from "rxjs";

/** CI events arrive by the hundreds, and each change has pages group them anew. */
const CHANGES_GATHERED_MS = 100;

/** What a store holds for the filters, at once and with each change. */
export function watchStoredEvents(store: EventStore, filters: Filter[]): Observable<NostrEvent[]> {
  return merge(store.insert$, store.remove$).pipe(
    filter((event) => matchFilters(filters, event)),
    throttleTime(CHANGES_GATHERED_MS, asyncScheduler, { leading: false, trailing: true }),
    startWith(undefined),
    map(() => store.getByFilters(filters)),
  );
}

/** The same for records that expire, which changes nothing in the store: it comes again at every interval. */
export function watchExpiringEvents(
  store: EventStore,
  filters: Filter[],
  intervalMs: number,
): Observable<NostrEvent[]> {
  return combineLatest([watchStoredEvents(store, filters), interval(intervalMs).pipe(startWith(0))]).pipe(
    map(([events]) => events),
  );
}
