import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import { defer, EMPTY, filter, type Observable, tap } from "rxjs";

/** No relay gives out fewer events at a time: a shorter answer is whole. */
export const SMALLEST_PAGE = 10;

interface OlderPagesOptions {
  /** How many events to ask for at a time; the relay may give fewer. */
  pageSize: number;
  /** How many events are enough, those of the first answer included. */
  enough: number;
  /** All that was published before this time is known. */
  since?: number;
  /** What to ask for by itself when more was published in one second than a relay gives out: some of that. */
  besideCrowd?: (crowd: readonly NostrEvent[], filter: Filter) => Filter[];
}

/** More was published in one second than the relay gives out. */
export interface Crowd {
  /** The query for that second alone. */
  readonly filter: Filter;
  /** What of it is known. */
  readonly known: readonly NostrEvent[];
}

interface Mark {
  filter: Filter;
  /** Where the next page begins: with the newest events, until one has been seen. */
  until: number;
  /** The oldest event of the current page. */
  oldest: number;
}

/**
 * How far back a query has been read on one relay, which gives out the newest events first and leaves out the rest.
 * Each filter has a mark of its own: one rare event from years ago must not make the page after it skip all that a
 * busier filter has in between.
 */
export class OlderPages {
  #marks: Mark[];
  #options: OlderPagesOptions;
  #page: NostrEvent[] = [];
  #total = 0;
  #next: Filter[] = [];
  #crowds: Crowd[] = [];
  /** "unfinished" until a page has come to its end, and for good when it doesn't. */
  state: "unfinished" | "more" | "read" = "unfinished";

  constructor(filters: Filter[], options: OlderPagesOptions) {
    this.#marks = filters.map(({ since, until, limit, ...filter }) => ({
      filter,
      until: Number.POSITIVE_INFINITY,
      oldest: Number.POSITIVE_INFINITY,
    }));
    this.#options = options;
  }

  /** Takes note of what the relay sends for a page. */
  see(message: NostrEvent | "EOSE"): void {
    if (message === "EOSE") {
      this.#turnPage();
      return;
    }
    this.#page.push(message);
    const time = message.created_at;
    for (const mark of this.#marks) {
      if (time <= mark.until && time < mark.oldest && matchFilter(mark.filter, message)) mark.oldest = time;
    }
  }

  /** Loads one more page, if there may be one. */
  load(
    request: (filters: Filter[], crowds: readonly Crowd[]) => Observable<NostrEvent | "EOSE">,
  ): Observable<NostrEvent> {
    return defer(() => {
      if (this.#next.length === 0) return EMPTY;
      this.state = "unfinished";
      return request(this.#next, this.#crowds).pipe(
        tap((message) => this.see(message)),
        filter((message) => message !== "EOSE"),
      );
    });
  }

  #turnPage(): void {
    const hasMoved = this.#marks.some(({ oldest }) => oldest < Number.POSITIVE_INFINITY);
    const isLast = this.#page.length < SMALLEST_PAGE || (this.#total > 0 && !hasMoved);
    const hidden: Filter[] = [];
    this.#crowds = [];
    for (const mark of this.#marks) {
      // A page may end in the middle of a second: the next one begins with it, unless it held nothing else.
      const isFull = mark.oldest === mark.until && mark.until < Number.POSITIVE_INFINITY;
      // Anybody can fill a second.
      if (isFull) hidden.push(...this.#besideCrowd(mark));
      mark.until = Math.min(mark.until, isFull ? mark.until - 1 : mark.oldest);
      mark.oldest = Number.POSITIVE_INFINITY;
    }
    this.#next = isLast ? [] : [...this.#marks.flatMap((mark) => this.#nextPageOf(mark)), ...hidden];
    this.#total += this.#page.length;
    this.#page = [];
    this.state = this.#next.length > 0 && this.#total < this.#options.enough ? "more" : "read";
  }

  #besideCrowd({ filter, until }: Mark): Filter[] {
    const known = this.#page.filter((event) => matchFilter(filter, event));
    const ofThatSecond = { since: until, until };
    if (known.length >= SMALLEST_PAGE) this.#crowds.push({ filter: { ...filter, ...ofThatSecond }, known });
    const asked = this.#options.besideCrowd?.(known, filter) ?? [];
    return asked.map((each) => ({ ...each, ...ofThatSecond }));
  }

  #nextPageOf({ filter, until }: Mark): Filter[] {
    const { pageSize: limit, since } = this.#options;
    if (since !== undefined)
      return until < Number.POSITIVE_INFINITY && until >= since ? [{ ...filter, since, until, limit }] : [];
    // What has no events yet may have found no room beside busier filters.
    return [{ ...filter, ...(until < Number.POSITIVE_INFINITY && { until }), limit }];
  }
}
