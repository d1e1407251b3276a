import { isFromCache, type NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import {
  concat,
  concatMap,
  defer,
  EMPTY,
  finalize,
  ignoreElements,
  merge,
  mergeAll,
  mergeMap,
  Observable,
  of,
  Subject,
  share,
  tap,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { deletionsOf } from "@/events/discussion/deletion-request";
import { DELETION_KIND } from "@/events/event-kinds";
import { itemsOf, kindsWithLists } from "@/events/items/item-events";
import { gather } from "@/lib/gather";
import { handBackThread } from "@/lib/hand-back-thread";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { PATIENCE_MS, RelayProgress, watchReading } from "../subscriptions/relay-progress";
import { RelayReader } from "../subscriptions/relay-reader";
import { beginReadingItem, markItemsRead } from "./unread-items";
import { whatMayCount } from "./what-may-count";

const BATCH_SIZE = 200;
const ITEMS_GATHERED_MS = 100;
/** The device is asked for each item by itself, which takes a moment of the page's time. */
const READ_AT_ONCE = 50;
const DELETIONS_GATHERED_MS = 2000;

const essentialsOf = (ids: string[]): Filter[] => [{ "#e": ids, kinds: kindsWithLists("e") }];
const commentsOf = (ids: string[]): Filter[] => [{ "#E": ids, kinds: kindsWithLists("E") }];

const intoStore = mergeMap((event: NostrEvent) => {
  const held = eventStore.add(event);
  return held ? of(held) : EMPTY;
});

/** An earlier visit has seen the item, and with it what was said about it by then. */
function wasOnDevice(itemId: string): boolean {
  const item = eventStore.getEvent(itemId);
  return item !== undefined && isFromCache(item);
}

const running = new Map<string, ItemActivityFeed>();

/**
 * The feed of a repository. A page follows its items on several groups of relays, which overlap: with one feed for all of
 * them, nobody is asked twice. Each may begin with another member's coordinate, so the name that they share decides; what
 * is private shares nothing, and ends when its page does.
 */
export function activityFeedOf(coordinate: RepoCoordinate): ItemActivityFeed {
  const name = isPrivateCoordinate(coordinate) ? undefined : decodeRepoCoordinate(coordinate)?.identifier;
  const key = name ?? coordinate;
  const feed = running.get(key) ?? new ItemActivityFeed(() => running.delete(key));
  running.set(key, feed);
  return feed;
}

/**
 * The activity of all items of a repository, thousands of them, as one stream. Whoever needs one item's takes it from
 * the event store.
 */
export class ItemActivityFeed {
  #relays = new Map<string, RelayActivity>();
  #added$ = new Subject<Observable<NostrEvent>>();
  #items$ = new Subject<string>();
  /** On which relays to look for an item, once the device's copies are in; after that an item has none here. */
  #waiting = new Map<string, Set<string> | undefined>();
  /**
   * What is known about each item. A relay that has deleted some of it sends only the deletion, which names no item: so each
   * is asked about all that the device or another relay holds.
   */
  #held = new Map<string, Set<NostrEvent>>();

  /** Has to be followed before anything is loaded. */
  readonly events$: Observable<NostrEvent>;

  constructor(onEnd: () => void) {
    const fromDevice = this.#items$.pipe(
      gather(ITEMS_GATHERED_MS, READ_AT_ONCE),
      concatMap((ids) => {
        // Of new ones it has nothing to tell, and while it stores thousands each answer takes long.
        const known = ids.filter(wasOnDevice);
        return concat(
          known.length > 0 ? readDevice([...essentialsOf(known), ...commentsOf(known)]) : EMPTY,
          defer(() => {
            for (const id of ids) this.#askRelays(id);
            markItemsRead(known);
            setTimeout(() => markItemsRead(ids), PATIENCE_MS); // without the statuses that no relay has told by then
            return EMPTY;
          }),
        );
      }),
    );
    this.events$ = merge(this.#added$.pipe(mergeAll()), fromDevice).pipe(
      tap(this.#noteHeld),
      finalize(onEnd),
      share(),
    );
  }

  /** Loads what belongs to the item, once on each relay; their addresses are in normal form. */
  load(itemId: string, relays: Iterable<string>): void {
    if (!this.#waiting.has(itemId)) {
      this.#waiting.set(itemId, new Set(relays));
      beginReadingItem(itemId);
      this.#items$.next(itemId);
      return;
    }
    const waiting = this.#waiting.get(itemId);
    for (const relay of relays) waiting ? waiting.add(relay) : this.#loadOn(relay, itemId);
  }

  #noteHeld = (event: NostrEvent): void => {
    for (const id of itemsOf(event)) {
      const held = this.#held.get(id) ?? new Set();
      if (held.has(event)) continue;
      this.#held.set(id, held.add(event));
      for (const activity of this.#relays.values()) activity.lookForDeletion(event, id);
    }
  };

  /** What the device holds already needs no second check of its signature when the relays send it too. */
  #askRelays(itemId: string): void {
    const relays = this.#waiting.get(itemId) ?? [];
    this.#waiting.set(itemId, undefined);
    for (const relay of relays) this.#loadOn(relay, itemId);
  }

  #loadOn(relay: string, itemId: string): void {
    this.#activityOn(relay).load(itemId, this.#held.get(itemId) ?? []);
  }

  #activityOn(relay: string): RelayActivity {
    const known = this.#relays.get(relay);
    if (known) return known;
    const activity = new RelayActivity(relay);
    this.#relays.set(relay, activity);
    this.#added$.next(activity.events$);
    return activity;
  }
}

class RelayActivity {
  #asked = new Set<string>();
  #items$ = new Subject<string>();
  #found$ = new Subject<string>();
  readonly events$: Observable<NostrEvent>;

  constructor(url: string) {
    // Two hundred items have more statuses and comments than relays give for one request.
    const options = { paginate: "all", besideCrowd: whatMayCount } as const;
    const essentials = new RelayReader(relayPool, url, essentialsOf, options);
    const comments = new RelayReader(relayPool, url, commentsOf, options);
    const deletions = new RelayReader(relayPool, url, deletionsOf, { paginate: "all" });
    const ofItems = this.#items$.pipe(
      gather(ITEMS_GATHERED_MS, BATCH_SIZE),
      mergeMap((ids) => {
        const progress = new RelayProgress([url]);
        const found = essentials.read(ids, progress).pipe(intoStore);
        const reading = watchReading(progress).pipe(
          tap((reading) => reading === "read" && markItemsRead(ids)),
          ignoreElements(),
        );
        return merge(reading, found, comments.read(ids).pipe(intoStore));
      }),
    );
    const deletionsFound = this.#found$.pipe(
      gather(DELETIONS_GATHERED_MS, BATCH_SIZE),
      mergeMap((ids) => deletions.read(ids).pipe(intoStore)),
    );
    this.events$ = merge(deletionsFound, ofItems);
  }

  load(itemId: string, held: Iterable<NostrEvent>): void {
    if (this.#asked.has(itemId)) return;
    this.#asked.add(itemId);
    this.#items$.next(itemId);
    for (const event of held) this.lookForDeletion(event, itemId);
  }

  /** Of what belongs to an item that this relay is asked for. */
  lookForDeletion(event: NostrEvent, itemId: string): void {
    if (event.kind === DELETION_KIND || this.#asked.has(event.id) || !this.#asked.has(itemId)) return;
    this.#asked.add(event.id);
    this.#found$.next(event.id);
  }
}

/** Takes the device's copies into the store by and by: thousands at once would freeze the page. */
export function readDevice(filters: Filter[]): Observable<NostrEvent> {
  return new Observable((subscriber) => {
    void (async () => {
      const events = await localCacheRequest(filters).catch(() => []);
      for (const [i, event] of events.entries()) {
        if (subscriber.closed) return;
        if (i % 50 === 49) await handBackThread();
        const held = eventStore.add(event);
        if (held) subscriber.next(held);
      }
      subscriber.complete();
    })();
  });
}
