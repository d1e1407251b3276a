import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import { defer, EMPTY, finalize, type Observable, tap } from "rxjs";

/**
 * How far back a query has been read on one relay. Each filter has a mark of its own: one rare event from years ago
 * must not make the page after it skip all that a busier filter has in between.
 */
export class OlderPages {
  #marks: { filter: Filter; reached?: number }[];

  constructor(filters: Filter[]) {
    this.#marks = filters.map(({ since, until, limit, ...filter }) => ({ filter }));
  }

  /** Notes an event that the relay sent for the query. */
  see(event: NostrEvent): void {
    for (const mark of this.#marks) {
      const isOlder = mark.reached === undefined || event.created_at < mark.reached;
      if (isOlder && matchFilter(mark.filter, event)) mark.reached = event.created_at;
    }
  }

  /** Loads the next older page. A filter for which the page holds nothing older has come to its end. */
  load(limit: number, request: (filters: Filter[]) => Observable<NostrEvent>): Observable<NostrEvent> {
    return defer(() => {
      const asked = this.#marks.filter((mark) => mark.reached !== undefined);
      if (asked.length === 0) return EMPTY;
      const page = new OlderPages(asked.map((mark) => mark.filter));
      return request(asked.map(({ filter, reached }) => ({ ...filter, until: reached, limit }))).pipe(
        tap((event) => page.see(event)),
        finalize(() => {
          this.#marks = asked.flatMap(({ filter, reached = 0 }, i) => {
            const next = (page.#marks[i]?.reached ?? Number.POSITIVE_INFINITY) - 1;
            return next < reached ? [{ filter, reached: next }] : [];
          });
        }),
      );
    });
  }
}
