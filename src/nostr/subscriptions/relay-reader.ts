import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { concat, defer, EMPTY, type Observable } from "rxjs";
import { LiveTail } from "./live-tail";
import { oneRelayOptions, type ResilientSubscriptionOptions } from "./many-relays-subscription";
import { subscribeOneRelay } from "./one-relay-subscription";
import { inTurn } from "./read-turns";
import { RelayProgress } from "./relay-progress";

/**
 * Relays allow about twenty requests on a connection. Thousands of items in, the last of these forgets what joined it
 * first: news of that come with the next visit.
 */
const MAX_TAILS = 2;

export type RelayReaderOptions = Pick<
  ResilientSubscriptionOptions,
  "limit" | "paginate" | "besideCrowd" | "retryCount" | "retryDelay" | "gapFillBuffer"
>;

/**
 * Reads one relay for a query that grows: what joins it is read with requests that end, and all of it is then followed
 * through one that stays open. Each part of the query has a key, such as the tag value it looks for.
 */
export class RelayReader {
  #pool: RelayPool;
  #url: string;
  #filtersFor: (keys: string[], onlyPaged?: boolean) => Filter[];
  #options: RelayReaderOptions;
  #hasAnswered = false;
  /** What has been read to the end; it is asked for no older pages again. */
  #finished = new Set<string>();
  #tails: LiveTail[] = [];

  constructor(
    pool: RelayPool,
    url: string,
    /** Is asked for a second time for the part of the query that older pages are wanted of. */
    filtersFor: (keys: string[], onlyPaged?: boolean) => Filter[],
    options: RelayReaderOptions,
  ) {
    this.#pool = pool;
    this.#url = url;
    this.#filtersFor = filtersFor;
    this.#options = options;
  }

  /** The progress is about what is stored. */
  read(keys: string[], progress = new RelayProgress([this.#url])): Observable<NostrEvent> {
    return defer(() => {
      const { paginate, retryCount } = this.#options;
      const isKnown = keys.every((key) => this.#finished.has(key));
      const options = oneRelayOptions({
        ...this.#options,
        autoClose: true,
        paginate: !isKnown && paginate,
        retryCount: this.#hasAnswered ? Number.POSITIVE_INFINITY : retryCount,
        progress,
      });
      const stored = subscribeOneRelay(this.#pool, this.#url, () => this.#filtersFor(keys), {
        ...options,
        pagedFilters: () => this.#filtersFor(keys, true),
      });
      const news = defer(() => {
        const relay = progress.get(this.#url);
        if (!relay || relay.told === "nothing") return EMPTY; // it was given up
        this.#hasAnswered = true;
        if (relay.state === "told") for (const key of keys) this.#finished.add(key);
        return this.#tailFor(keys).follow(keys);
      });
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
