import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  BehaviorSubject,
  concat,
  defer,
  EMPTY,
  filter,
  merge,
  type Observable,
  Subscription,
  tap,
} from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { meetsRelayQuorum } from "@/nostr/read-before-write/relay-quorum";
import { type Crowd, SMALLEST_PAGE } from "@/nostr/subscriptions/older-pages";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { resilientSingleRelayRequest } from "@/nostr/subscriptions/relay-query";
import { readRestOfCrowd } from "@/nostr/subscriptions/rest-of-crowd";

// Older notifications, a block at a time from each relay. Relays give out the newest first, and fewer at a time than
// they are asked for.

interface Mark {
  filter: Filter;
  /** All that is younger has been read: everything, when this is 0. */
  until: number;
  /** How many are known of that very second: they come again with the next page. */
  known: number;
  /** Events of the block that is being read. */
  count: number;
  readonly seen: Set<string>;
}

/**
 * Those that may be asked for in one request. Of an event that two filters match, nobody could tell for which of them it
 * came, nor how far the other has been read.
 */
function askedTogether(marks: readonly Mark[]): Mark[][] {
  const requests: Mark[][] = [];
  for (const mark of marks) {
    const kinds = new Set(mark.filter.kinds);
    const request = requests.find((others) =>
      others.every((other) => !other.filter.kinds?.some((kind) => kinds.has(kind))),
    );
    if (request) request.push(mark);
    else requests.push([mark]);
  }
  return requests;
}

interface Block {
  /** How many events are wanted, by each filter. */
  size: number;
  /** Nothing older, nor of this very second (unix seconds). 0 where there is no such end. */
  after: number;
}

/** How far back one relay has been read. Each filter goes its own way: some bring a hundred times more than others. */
class RelayHistory {
  readonly #marks: Mark[];
  readonly #crowds = new Set<CrowdedSecond>();

  constructor(
    readonly url: string,
    filters: readonly Filter[],
  ) {
    this.#marks = filters.map(({ limit: _, ...wanted }) => ({
      filter: wanted,
      until: Number.POSITIVE_INFINITY,
      known: 0,
      count: 0,
      seen: new Set(),
    }));
  }

  /** Not of a relay that refuses to answer. */
  get hasMore(): boolean {
    return this.readSince > 0 && this.readSince < Number.POSITIVE_INFINITY;
  }

  hasMoreSince(time: number): boolean {
    return this.hasMore && this.readSince > time;
  }

  get hasEvents(): boolean {
    return this.#marks.some(({ seen }) => seen.size > 0);
  }

  /** Everything since this time (unix seconds) is known; nothing before the relay has answered. */
  get readSince(): number {
    return Math.max(
      ...this.#marks.map(({ until }) => until),
      ...[...this.#crowds].map(({ time }) => time + 1),
    );
  }

  /** Ends with the block, or when the relay doesn't answer. */
  loadBlock(pool: RelayPool, block: Block): Observable<NostrEvent> {
    for (const mark of this.#marks) mark.count = 0;
    return concat(
      merge(...askedTogether(this.#marks).map((marks) => this.#loadOn(pool, marks, block))),
      defer(() => merge(...[...this.#crowds].map((crowd) => this.#loadCrowd(pool, crowd)))),
    );
  }

  #loadOn(pool: RelayPool, asked: readonly Mark[], block: Block): Observable<NostrEvent> {
    const { size, after } = block;
    const marks = asked.filter(({ until, count }) => until > after && count < size);
    if (marks.length === 0) return EMPTY;
    const filters = marks.map(({ filter: wanted, until, known }) => ({
      ...wanted,
      limit: size + known,
      ...(until < Number.POSITIVE_INFINITY && { until }),
      ...(after > 0 && { since: after + 1 }),
    }));
    const received: NostrEvent[] = [];
    let hasAnswered = false;
    const page = resilientSingleRelayRequest(pool, this.url, filters).pipe(
      tap((message) => {
        if (message === "EOSE") hasAnswered = true;
        else received.push(message);
      }),
      filter((message) => message !== "EOSE"),
    );
    const next = defer(() => {
      if (!hasAnswered) return EMPTY;
      for (const mark of marks) {
        const crowd = crowdOf(mark, received);
        if (crowd) this.#crowds.add(crowd);
        turnPage(mark, received, after);
      }
      return this.#loadOn(pool, marks, block);
    });
    return concat(page, next);
  }

  /** Where the block ends before it does, the next one goes on with it. */
  #loadCrowd(pool: RelayPool, crowd: CrowdedSecond): Observable<NostrEvent> {
    return readRestOfCrowd(pool, this.url, crowd).pipe(
      tap({ next: (event) => crowd.known.push(event), complete: () => this.#crowds.delete(crowd) }),
    );
  }
}

/** A second in which a relay gives no more, though it may hold more. */
interface CrowdedSecond extends Crowd {
  readonly time: number;
  readonly known: NostrEvent[];
}

function crowdOf(
  { filter: wanted, until, seen }: Mark,
  page: readonly NostrEvent[],
): CrowdedSecond | undefined {
  const known = page.filter((event) => matchFilter(wanted, event));
  if (known.length < SMALLEST_PAGE || known.some(({ id }) => !seen.has(id))) return undefined;
  return { time: until, filter: { ...wanted, since: until, until }, known };
}

function turnPage(mark: Mark, page: readonly NostrEvent[], after: number): void {
  // The next page begins within the second in which this one ended.
  const matching = page.filter((event) => matchFilter(mark.filter, event));
  const news = matching.filter(({ id }) => !mark.seen.has(id));
  mark.count += news.length;
  if (news.length === 0) {
    // A relay that gives no more of one second may still have older ones.
    mark.until = matching.length < SMALLEST_PAGE ? after : Math.max(after, mark.until - 1);
    mark.known = 0;
  }
  for (const { id, created_at } of news) {
    mark.seen.add(id);
    if (created_at < mark.until) mark.known = 0;
    mark.until = Math.min(mark.until, created_at);
    if (created_at === mark.until) mark.known++;
  }
}

/** Every page counts what is unread; who was never here before may have thousands. */
const MOST_UNREAD_BLOCKS = 5;

/** What arrives together shows together. */
const SETTLE_MS = 200;

export interface NotificationHistoryLoader {
  readonly historyLoading$: BehaviorSubject<boolean>;
  readonly historyHasMore$: BehaviorSubject<boolean>;
  /** Everything older is archived, or there is nothing older. */
  readonly historyReachedArchive$: BehaviorSubject<boolean>;
  /** Brings what may be unread: every page counts that. */
  loadUnread(pageSize: number): void;
  /** Goes on to what is read, once somebody wants to see it. */
  open(pageSize: number): void;
  loadMore(pageSize: number): void;
  /** The archive begins elsewhere now. */
  recheckArchiveCutoff(): void;
  /** Whether nothing since that time (unix seconds) is missing, as far as the relays can tell. */
  isReadBackTo(time: number): boolean;
  /** The same, and nothing of private repositories either. */
  isAllKnownSince(time: number): boolean;
  /** Whether relays were still sending when the last block ended: they may have what is missing in between. */
  wasCutShort(): boolean;
  /** Whether enough relays have answered to believe them that there is nothing. */
  hasQuorum(): boolean;
  destroy(): void;
}

interface HistoryPlaces {
  store: EventStore;
  /** The time (unix seconds) up to which everything is read. */
  readBefore: () => number;
  /** The time (unix seconds) up to which everything is archived. */
  archivedBefore: () => number;
}

export function createNotificationHistoryLoader(
  pool: RelayPool,
  relays$: Observable<readonly string[]>,
  filters: readonly Filter[],
  { store, readBefore, archivedBefore }: HistoryPlaces,
): NotificationHistoryLoader {
  const historyLoading$ = new BehaviorSubject(false);
  const historyHasMore$ = new BehaviorSubject(false);
  const historyReachedArchive$ = new BehaviorSubject(false);
  const histories = new Map<string, RelayHistory>();
  const unasked = new Set<RelayHistory>();
  const running = new Subscription();
  let block = new Subscription();
  /** None until the first block is wanted. */
  let blockSize: number | undefined;
  let isOpen = false;
  let isCutShort = false;
  let unreadBlocks = 0;

  running.add(
    relays$.subscribe((relays) => {
      for (const url of uniqueWebSocketRelayUrls(relays)) {
        if (histories.has(url)) continue;
        const history = new RelayHistory(url, filters);
        histories.set(url, history);
        unasked.add(history);
      }
      catchUp();
    }),
  );

  /** Where a person is written to is often found out only while the first relays answer. */
  function catchUp(): void {
    if (blockSize === undefined || unasked.size === 0 || historyLoading$.value) return;
    historyReachedArchive$.next(false);
    loadBlock([...unasked], blockSize);
  }

  function loadBlock(asked: readonly RelayHistory[], size: number): void {
    const after = isOpen ? 0 : readBefore();
    historyLoading$.next(true);
    block = new Subscription();
    running.add(block);
    const tooLate = setTimeout(() => endBlock(false), PATIENCE_MS);
    block.add(() => clearTimeout(tooLate));
    let left = asked.length;
    const settle = () => {
      const settled = setTimeout(() => endBlock(true), SETTLE_MS);
      block.add(() => clearTimeout(settled));
    };
    if (left === 0) settle();
    for (const history of asked) {
      unasked.delete(history);
      block.add(
        history.loadBlock(pool, { size, after }).subscribe({
          next: (event) => store.add(event),
          complete: () => {
            if (--left === 0) settle();
          },
        }),
      );
    }
  }

  function checkArchive(): void {
    const cutoff = archivedBefore();
    const delivering = [...histories.values()].filter(({ hasEvents }) => hasEvents);
    if (cutoff <= 0 || delivering.length === 0) return;
    if (delivering.every(({ readSince }) => readSince <= cutoff)) historyReachedArchive$.next(true);
  }

  function endBlock(isWhole: boolean): void {
    block.unsubscribe();
    const relays = [...histories.values()];
    // Before it shows that loading has ended, or the page would offer what it can't yet know.
    isCutShort = !isWhole;
    historyHasMore$.next(!isWhole || relays.some(({ hasMore }) => hasMore));
    if (isWhole) checkArchive();
    const isUnreadLeft = !isOpen && relays.some((history) => history.hasMoreSince(readBefore()));
    historyLoading$.next(false);
    catchUp();
    if (isUnreadLeft && blockSize && !historyLoading$.value && ++unreadBlocks < MOST_UNREAD_BLOCKS)
      loadNext(blockSize);
  }

  function loadNext(pageSize: number): void {
    if (running.closed) return;
    blockSize = pageSize;
    loadBlock([...histories.values()], pageSize);
  }

  function loadMore(pageSize: number): void {
    if (isOpen && historyLoading$.value) return;
    block.unsubscribe(); // what is unread comes with the rest
    isOpen = true;
    loadNext(pageSize);
  }

  function isReadBackTo(time: number): boolean {
    const readBack = [...histories.values()].filter(({ readSince }) => readSince <= time);
    // One that is gone for good must not keep it from ever being true.
    return readBack.length > 0 && 3 * readBack.length >= 2 * histories.size;
  }

  return {
    historyLoading$,
    historyHasMore$,
    historyReachedArchive$,
    loadMore,

    loadUnread(pageSize) {
      unreadBlocks = 0;
      if (!historyLoading$.value) loadNext(pageSize);
    },

    open(pageSize) {
      if (!isOpen) loadMore(pageSize);
    },

    recheckArchiveCutoff() {
      historyReachedArchive$.next(false);
      if (!historyLoading$.value) checkArchive();
    },

    isReadBackTo,

    isAllKnownSince(time) {
      // No other relay has what a private one holds.
      const isMissing = ({ url, readSince }: RelayHistory) => readSince > time && isPrivateRelay(url);
      return isReadBackTo(time) && ![...histories.values()].some(isMissing);
    },

    wasCutShort: () => isCutShort,

    hasQuorum() {
      const answered = [...histories.values()].filter(
        ({ readSince }) => readSince < Number.POSITIVE_INFINITY,
      );
      return meetsRelayQuorum(answered.length, histories.size);
    },

    destroy() {
      running.unsubscribe();
      for (const stream of [historyLoading$, historyHasMore$, historyReachedArchive$]) stream.complete();
    },
  };
}
