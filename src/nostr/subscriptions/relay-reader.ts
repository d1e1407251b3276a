import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { concat, defer, EMPTY, type Observable } from "rxjs";
import { LiveTail } from "./live-tail";
import { oneRelayOptions, type ResilientSubscriptionOptions } from "./many-relays-subscription";
import { subscribeOneRelay } from "./one-relay-subscription";
import { inTurn } from "./read-turns";
import { NO_SETTLE_TRACKER, type SettleTracker } from "./settle-tracker";

/**
 * Relays allow about twenty requests on a connection. Thousands of items in, the last of these forgets what joined it
 * first: news of that come with the next visit.
 */
const MAX_TAILS = 2;

/**
 * Reads one relay for a query that grows: what joins it is read with requests that end, and all of it is then followed
 * through one that stays open. Each part of the query has a key, such as the tag value it looks for.
 */
export class RelayReader {
  #pool: RelayPool;
  #url: string;
  #filtersFor: (keys: string[], onlyPaged?: boolean) => Filter[];
  #options: ResilientSubscriptionOptions;
  #hasAnswered = false;
  /** What has been read to the end; it is asked for no older pages again. */
  #finished = new Set<string>();
  #tails: LiveTail[] = [];

  constructor(
    pool: RelayPool,
    url: string,
    /** Is asked for a second time for the part of the query that older pages are wanted of. */
    filtersFor: (keys: string[], onlyPaged?: boolean) => Filter[],
    options: ResilientSubscriptionOptions,
  ) {
    this.#pool = pool;
    this.#url = url;
    this.#filtersFor = filtersFor;
    this.#options = options;
  }

  read(keys: string[], tracker: SettleTracker = NO_SETTLE_TRACKER): Observable<NostrEvent> {
    return defer(() => {
      const { paginate, manualPaginate$, retryCount, onRelayEose } = this.#options;
      const isKnown = keys.every((key) => this.#finished.has(key));
      if (isKnown) tracker.settle(this.#url);
      let answered = false;
      const options = oneRelayOptions(
        {
          ...this.#options,
          autoClose: manualPaginate$ === undefined,
          paginate: !isKnown && paginate,
          retryCount: this.#hasAnswered ? Number.POSITIVE_INFINITY : retryCount,
          onRelayEose: (relay) => {
            answered = true;
            this.#hasAnswered = true;
            onRelayEose?.(relay);
          },
        },
        {
          ...tracker,
          settle: (relay) => {
            if (answered) for (const key of keys) this.#finished.add(key);
            tracker.settle(relay);
          },
        },
      );
      const stored = subscribeOneRelay(this.#pool, this.#url, () => this.#filtersFor(keys), {
        ...options,
        pagedFilters: () => this.#filtersFor(keys, true),
      });
      const news = defer(() => (answered ? this.#tailFor(keys).follow(keys) : EMPTY)); // otherwise the relay was given up
      return concat(inTurn(this.#url, stored), news);
    });
  }

  #tailFor(keys: string[]): LiveTail {
    const withRoom = this.#tails.find((tail) => tail.hasRoomFor(keys));
    const last = this.#tails.at(-1);
    if (withRoom) return withRoom;
    if (last && this.#tails.length >= MAX_TAILS) return last;
    const tail = new LiveTail(this.#pool, this.#url, this.#filtersFor, this.#options);
    this.#tails.push(tail);
    return tail;
  }
}
