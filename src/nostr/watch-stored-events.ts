import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import { combineLatest, filter, interval, map, merge, type Observable, startWith } from "rxjs";
import { calmly } from "@/lib/calmly";
import type { Reading } from "./subscriptions/relay-progress";

/** Events arrive by the hundreds, and each change has pages group them anew. */
const CHANGES_GATHERED_MS = 100;

function watchChanges(store: EventStore, filters: Filter[]): Observable<unknown> {
  return merge(store.insert$, store.remove$).pipe(
    filter((event) => matchFilters(filters, event)),
    calmly(CHANGES_GATHERED_MS),
    startWith(undefined),
  );
}

/** What a store holds for the filters, at once and with each change. */
export function watchStoredEvents(store: EventStore, filters: Filter[]): Observable<NostrEvent[]> {
  return watchChanges(store, filters).pipe(map(() => store.getByFilters(filters)));
}

/** The same for records that expire, which changes nothing in the store: it comes again at every interval. */
export function watchExpiringEvents(
  store: EventStore,
  filters: Filter[],
  intervalMs: number,
): Observable<NostrEvent[]> {
  return merge(watchChanges(store, filters), interval(intervalMs)).pipe(
    map(() => store.getByFilters(filters)),
  );
}

/**
 * The same together with how far the relays have been read. That never comes before the events that they sent: for a
 * moment there would seem to be none.
 */
export function watchAnswers(
  store: EventStore,
  filters: Filter[],
  reading$: Observable<Reading>,
): Observable<{ events: NostrEvent[]; reading: Reading }> {
  return combineLatest([reading$, watchChanges(store, filters)]).pipe(
    map(([reading]) => ({ reading, events: store.getByFilters(filters) })),
  );
}
