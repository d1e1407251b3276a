import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { defer, finalize, Observable, Subject, share } from "rxjs";
import { unixNow } from "@/lib/newest-first";
import { oneRelayOptions } from "../subscriptions/many-relays-subscription";
import { subscribeOneRelay } from "../subscriptions/one-relay-subscription";
import { NO_SETTLE_TRACKER } from "../subscriptions/settle-tracker";

/** Relays refuse messages beyond some 128 KB, which is a few hundred ids more. */
const MAX_VALUES = 1500;
const GATHER_MS = 250;

/**
 * Follows what many look-ups have read to the end on one relay, all through one request. When values join, it is sent
 * again with all of them, and asks only for what is new.
 */
export class LiveTail {
  /** How many look-ups follow each value. */
  #followers = new Map<string, number>();
  #asked: ReadonlySet<string> = new Set();
  #isLive = false;
  #restart$ = new Subject<number>();
  #restartTimer: ReturnType<typeof setTimeout> | undefined;
  #events$: Observable<NostrEvent>;

  constructor(pool: RelayPool, url: string, filterFor: (values: string[]) => Filter, gapFillBuffer = 600) {
    const options = oneRelayOptions({ gapFillBuffer }, NO_SETTLE_TRACKER);
    this.#events$ = defer(() => {
      const start = unixNow() - gapFillBuffer;
      const nextQuery = (since = start) => {
        this.#asked = new Set(this.#followers.keys());
        return { filters: [{ ...filterFor([...this.#asked]), since }] };
      };
      return subscribeOneRelay(pool, url, nextQuery, {
        ...options,
        restart$: this.#restart$,
        onRelayLifecycle: ({ phase }) => {
          this.#isLive = phase === "covered";
          if (this.#isLive) this.#askForNewcomersSoon();
        },
      });
    }).pipe(
      finalize(() => clearTimeout(this.#restartTimer)),
      share(),
    );
  }

  hasRoomFor(values: string[]): boolean {
    return this.#followers.size + values.length <= MAX_VALUES;
  }

  /** All events of the tail, those of other followers among them. */
  follow(values: string[]): Observable<NostrEvent> {
    return new Observable((subscriber) => {
      for (const value of values) this.#followers.set(value, (this.#followers.get(value) ?? 0) + 1);
      subscriber.add(() => {
        for (const value of values) {
          const left = (this.#followers.get(value) ?? 1) - 1;
          if (left > 0) this.#followers.set(value, left);
          else this.#followers.delete(value);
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
      const hasNewcomers = [...this.#followers.keys()].some((value) => !this.#asked.has(value));
      if (this.#isLive && hasNewcomers) this.#restart$.next(unixNow());
    }, GATHER_MS);
  }
}
