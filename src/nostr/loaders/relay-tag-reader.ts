import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { concat, defer, EMPTY, type Observable, ReplaySubject } from "rxjs";
import { oneRelayOptions } from "../subscriptions/many-relays-subscription";
import { subscribeOneRelay } from "../subscriptions/one-relay-subscription";
import { NO_SETTLE_TRACKER } from "../subscriptions/settle-tracker";
import { LiveTail } from "./live-tail";
import { inTurn } from "./read-turns";

/**
 * Relays allow about twenty requests on a connection. Of what doesn't fit here, thousands of items in, news come with
 * the next visit.
 */
const MAX_TAILS = 2;

/** The calls that whoever waits for the relay has to make on their settle tracker. */
export type RelayProgress = "extend" | "settle" | "error";

export interface RelayTagReaderOptions {
  /** The size of a page: when the relay fills one, it is asked for the next older one. */
  limit?: number;
  /** Load older pages until one isn't full; otherwise it is one at most. */
  allPages?: boolean;
  /** Load older pages at these triggers instead of by itself. */
  manualPaginate$?: Observable<unknown>;
  retryCount?: number;
  gapFillBuffer?: number;
}

/**
 * Reads one relay for the events that carry certain tag values: each batch of values with a request that ends, then all
 * of them through one that stays open.
 */
export class RelayTagReader {
  #pool: RelayPool;
  #url: string;
  #filterFor: (values: string[]) => Filter;
  #options: RelayTagReaderOptions;
  /** The values read to the end; they are asked for no older pages again. */
  #finished = new Set<string>();
  #tails: LiveTail[] = [];

  constructor(
    pool: RelayPool,
    url: string,
    filterFor: (values: string[]) => Filter,
    options: RelayTagReaderOptions,
  ) {
    this.#pool = pool;
    this.#url = url;
    this.#filterFor = filterFor;
    this.#options = options;
  }

  read(values: string[]): { events: Observable<NostrEvent>; progress$: Observable<RelayProgress> } {
    const progress$ = new ReplaySubject<RelayProgress>(1);
    const events = defer(() => {
      const isKnown = values.every((value) => this.#finished.has(value));
      if (isKnown) progress$.next("settle");
      let answered = false;
      const { allPages, ...subscriptionOptions } = this.#options;
      const options = oneRelayOptions(
        {
          ...subscriptionOptions,
          autoClose: this.#options.manualPaginate$ === undefined,
          paginate: !isKnown && (allPages ? "all" : true),
          onRelayEose: () => {
            answered = true;
          },
        },
        {
          ...NO_SETTLE_TRACKER,
          extend: () => progress$.next("extend"),
          settle: () => progress$.next("settle"),
          error: () => progress$.next("error"),
        },
      );
      const query = { filters: [this.#filterFor(values)] };
      const stored = subscribeOneRelay(this.#pool, this.#url, () => query, options);
      const later = defer(() => {
        if (!answered) return EMPTY; // the relay was given up
        for (const value of values) this.#finished.add(value);
        return this.#follow(values);
      });
      return concat(inTurn(this.#url, stored), later);
    });
    return { events, progress$ };
  }

  #follow(values: string[]): Observable<NostrEvent> {
    const known = this.#tails.find((tail) => tail.hasRoomFor(values));
    if (known) return known.follow(values);
    if (this.#tails.length >= MAX_TAILS) return EMPTY;
    const tail = new LiveTail(this.#pool, this.#url, this.#filterFor, this.#options.gapFillBuffer);
    this.#tails.push(tail);
    return tail.follow(values);
  }
}
