import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { defer, finalize, Observable, Subject, share } from "rxjs";
import { unixNow } from "@/lib/newest-first";
import { oneRelayOptions, type ResilientSubscriptionOptions } from "./many-relays-subscription";
import { subscribeOneRelay } from "./one-relay-subscription";
import { RelayProgress } from "./relay-progress";

/** Relays refuse messages beyond some 128 KB, which is a few hundred ids more. */
const MAX_KEYS = 1500;
const GATHER_MS = 1000;

/**
 * Follows what has been read to the end on one relay, all through one request. When something joins, it is sent again
 * with all of it.
 */
export class LiveTail {
  /** How many follow each part of the query. */
  #followers = new Map<string, number>();
  #asked: ReadonlySet<string> = new Set();
  #isLive = () => false;
  #restart$ = new Subject<void>();
  #restartTimer: ReturnType<typeof setTimeout> | undefined;
  #events$: Observable<NostrEvent>;

  constructor(
    pool: RelayPool,
    url: string,
    filtersFor: (keys: string[]) => Filter[],
    { gapFillBuffer, retryDelay }: ResilientSubscriptionOptions,
  ) {
    const ask = () => {
      this.#asked = new Set(this.#followers.keys());
      return filtersFor([...this.#asked]);
    };
    this.#events$ = defer(() => {
      const progress = new RelayProgress([url]);
      this.#isLive = () => progress.isUpToDate(url);
      const following = progress.changes$.subscribe(() => {
        if (this.#isLive()) this.#askForNewcomersSoon();
      });
      return subscribeOneRelay(pool, url, ask, {
        // The relay has answered before, so it is worth any patience.
        ...oneRelayOptions({ gapFillBuffer, retryDelay, retryCount: Number.POSITIVE_INFINITY, progress }),
        readUntil: unixNow(),
        restart$: this.#restart$,
      }).pipe(
        finalize(() => {
          following.unsubscribe();
          clearTimeout(this.#restartTimer);
        }),
      );
    }).pipe(share());
  }

  hasRoomFor(keys: string[]): boolean {
    return this.#followers.size + keys.length <= MAX_KEYS;
  }

  /** All events of the tail, those of other followers among them. Without room for the keys, the earliest give way. */
  follow(keys: string[]): Observable<NostrEvent> {
    return new Observable((subscriber) => {
      for (const key of keys) this.#followers.set(key, (this.#followers.get(key) ?? 0) + 1);
      const surplus = Math.max(0, this.#followers.size - MAX_KEYS);
      for (const key of [...this.#followers.keys()].slice(0, surplus)) this.#followers.delete(key);
      subscriber.add(() => {
        for (const key of keys) {
          const left = (this.#followers.get(key) ?? 1) - 1;
          if (left > 0) this.#followers.set(key, left);
          else this.#followers.delete(key);
        }
      });
      subscriber.add(this.#events$.subscribe(subscriber));
      this.#askForNewcomersSoon();
    });
  }

  #askForNewcomersSoon(): void {
    clearTimeout(this.#restartTimer);
    this.#restartTimer = setTimeout(() => {
      // While the relay is away there is nothing to do: its next query asks for everyone anyway.
      const hasNewcomers = [...this.#followers.keys()].some((key) => !this.#asked.has(key));
      if (this.#isLive() && hasNewcomers) this.#restart$.next();
    }, GATHER_MS);
  }
}
