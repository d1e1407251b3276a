/*
 * Builds a person's inbox from the event store and rebuilds it whenever something it rests on
 * changes. Matching events are kept in live sets, which feed both the judging of statuses and the
 * joined inputs; each settled change of those inputs starts a new build of the whole list, done in
 * slices. The sets are changed in place and sent again as the same object, so a consumer can't
 * detect a change by comparing references. Nothing is built until every joined stream has emitted,
 * which is why several of them begin with a start value.
 */
import type { IEventStore, Model } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import {
  auditTime,
  combineLatest,
  concatMap,
  distinct,
  filter,
  map,
  mergeMap,
  Observable,
  of,
  ReplaySubject,
  scan,
  share,
  startWith,
  switchMap,
} from "rxjs";
import type { RepoCoordinate } from "@/events/coordinates";
import { itemsOf } from "@/events/items/item-events";
import { walletServicesRead$ } from "@/identity/wallet/zap-standing";
import { gather } from "@/lib/gather";
import { handBackThread, workInSlices } from "@/lib/hand-back-thread";
import { latestInTurn } from "@/lib/latest-in-turn";
import { needsRight, ValidStatusEventIdsModel } from "@/repo/items/item-models";
import { synchronous } from "@/repo/synchronous-store";
import type { NotificationReadState } from "../read-state/read-state";
import {
  type EventLookUp,
  notificationHistoryFilters,
  repoStarFilter,
  repoZapFilter,
} from "./notification-events";
import {
  buildRepoStarNotifications,
  buildRepoZapNotifications,
  buildThreadNotifications,
  byLatestActivity,
  type NotificationItem,
  readMarksOf,
  unreadVisibleEventIds,
} from "./notification-items";

export interface Notifications {
  /** All of them, archived ones too; most recently active first. */
  items: readonly NotificationItem[];
  /** How many items ask for attention. */
  unreadCount: number;
}

type Events = ReadonlySet<NostrEvent>;

/** Changes that come together are one. */
const CHANGES_GATHERED_MS = 100;
/**
 * Sent before any status is judged, so that the inbox needn't wait for the verdicts.
 */
const NO_IDS: ReadonlySet<string> = new Set();
const STATUSES_JUDGED_AT_ONCE = 50;

/**
 * The statuses, notes and new versions among the events that are by somebody who may. There may be thousands of items to look at: they
 * are taken up a few at a time.
 */
function validStatuses(
  store: Parameters<Model<unknown>>[0],
  events$: Observable<Events>,
  deletionEvidence$: Observable<NostrEvent[]>,
): Observable<ReadonlySet<string>> {
  const rootsOf = (events: Events) =>
    Array.from(events, (event) => (needsRight(event) ? itemsOf(event) : [])).flat();
  // The same growing set arrives each time, so every pass walks it whole, and distinct lets
  // through just the roots not seen before. No root is judged twice, yet its model stays
  // subscribed and can still change its verdict.
  const roots$ = events$.pipe(auditTime(CHANGES_GATHERED_MS), mergeMap(rootsOf), distinct());
  // The batch number given by mergeMap is the key in scan. When batch 0 emits again, its new
  // verdict replaces its old one and the union is made afresh, so an id that is no longer valid
  // drops out unless another batch has it.
  return roots$.pipe(
    gather(0, STATUSES_JUDGED_AT_ONCE),
    concatMap(async (roots) => {
      // concatMap waits here before it passes a batch on, so subscribing to many models isn't one
      // unbroken stretch of work.
      await handBackThread();
      return roots;
    }),
    mergeMap((roots, batch) =>
      store
        .model(ValidStatusEventIdsModel, roots, deletionEvidence$)
        .pipe(map((valid) => [batch, valid] as const)),
    ),
    scan((batches, [batch, valid]) => batches.set(batch, valid), new Map<number, ReadonlySet<string>>()),
    auditTime(CHANGES_GATHERED_MS),
    map((batches) => new Set([...batches.values()].flatMap((valid) => [...valid]))),
    startWith(NO_IDS),
  );
}

interface Inputs {
  addressed: Events;
  ofRepositories: { coordinates: readonly RepoCoordinate[]; stars: Events; zaps: Events };
  readState: NotificationReadState;
  unconfirmedZapIds: ReadonlySet<string>;
  validStatusEventIds: ReadonlySet<string>;
}

/**
 * A generator, so that the caller can pause between steps: yield* passes on the pauses of each
 * builder and then gives its finished items.
 */
function* buildNotifications(
  pubkey: string,
  { addressed, ofRepositories, readState, ...statusesAndZaps }: Inputs,
  lookUp: EventLookUp,
): Generator<void, Notifications> {
  const { coordinates, stars, zaps } = ofRepositories;
  const marks = readMarksOf(readState);
  const items = byLatestActivity<NotificationItem>([
    ...(yield* buildThreadNotifications(addressed, marks, pubkey, { lookUp, ...statusesAndZaps })),
    ...(yield* buildRepoStarNotifications(stars, coordinates, marks, pubkey)),
    ...(yield* buildRepoZapNotifications(zaps, coordinates, marks, pubkey)),
  ]);
  // Counts items, not events: a thread with three unread visible events adds 1.
  const unreadCount = items.filter((item) => unreadVisibleEventIds(item).length > 0).length;
  return { items, unreadCount };
}

/** The store's events that match, as one set that grows. The store's own timelines copy all of them for each new one. */
function eventsMatching(store: IEventStore, filters: Filter[]): Observable<Events> {
  return new Observable((subscriber) => {
    const matches = (event: NostrEvent) => matchFilters(filters, event);
    const matching = new Set<NostrEvent>();
    // Until the stored events are read, inserts and removals change the set silently; otherwise a
    // half-filled set would pass for the whole.
    let isRead = false;
    const tell = () => isRead && subscriber.next(matching);
    function* readStored() {
      for (const event of store.getByFilters({ kinds: filters.flatMap((each) => each.kinds ?? []) })) {
        // The reading may pause at each yield, and an event removed in a pause would come back
        // without the check that the store still has it.
        if (matches(event) && store.hasEvent(event.id)) matching.add(event);
        yield;
      }
      isRead = true;
      tell();
    }
    const end = new AbortController();
    subscriber.add(() => end.abort());
    void workInSlices(readStored(), end.signal).catch(() => {});
    // Set.add returns the set, which is truthy, so the chain goes on to tell. An event that is
    // also met while reading stays one entry.
    subscriber.add(store.insert$.subscribe((event) => matches(event) && matching.add(event) && tell()));
    // delete is true only for a member, so the removal of an unrelated event causes no rebuild.
    subscriber.add(store.remove$.subscribe((event) => matching.delete(event) && tell()));
  });
}

/**
 * The inbox of a person, made of what the event store holds. Every page shows its count, so with thousands of events it
 * must never hold a page up.
 */
export function NotificationsModel(
  pubkey: string,
  readState$: Observable<NotificationReadState>,
  repoCoords$: Observable<readonly RepoCoordinate[]>,
  unconfirmedZapIds$: Observable<ReadonlySet<string>>,
  deletionEvidence$: Observable<NostrEvent[]>,
): Model<Notifications> {
  return (anyStore) => {
    const store = synchronous(anyStore);
    // Ids that a build asked for in vain. When such an event is inserted, delete succeeds once and
    // triggers a rebuild; other inserts leave this stream quiet.
    const missing = new Set<string>();
    const lookUp = (id: string) => {
      const event = store.getEvent(id);
      if (!event) missing.add(id);
      return event;
    };
    const ancestorCame$ = store.insert$.pipe(
      filter(({ id }) => missing.delete(id)),
      startWith(undefined),
    );
    // Both the status check and the inbox subscribe. Sharing makes them use one set and one
    // reading of the store, and the replay hands the current set to whichever subscribes later.
    const addressed$ = eventsMatching(store, notificationHistoryFilters(pubkey)).pipe(
      share({ connector: () => new ReplaySubject(1) }),
    );
    // New coordinates replace both sets and end their subscriptions. Without repositories, empty
    // sets are sent at once, so the join isn't held up.
    const ofRepositories$ = repoCoords$.pipe(
      switchMap((coordinates) => {
        const matching = (filterOf: typeof repoStarFilter) =>
          coordinates.length > 0 ? eventsMatching(store, [filterOf(coordinates)]) : of(new Set<NostrEvent>());
        return combineLatest({
          coordinates: of(coordinates),
          stars: matching(repoStarFilter),
          zaps: matching(repoZapFilter),
        });
      }),
    );
    // walletServicesRead, ancestorCame and deletions aren't in Inputs; a new value of theirs
    // serves to start another build. Changes at 0, 30 and 90 ms lead to one build, at 100 ms.
    return combineLatest({
      validStatusEventIds: validStatuses(store, addressed$, deletionEvidence$),
      ofRepositories: ofRepositories$,
      readState: readState$,
      unconfirmedZapIds: unconfirmedZapIds$,
      walletServicesRead: walletServicesRead$,
      ancestorCame: ancestorCame$,
      addressed: addressed$,
      deletions: deletionEvidence$.pipe(startWith([])), // what is said of a deleted item goes with it
    }).pipe(
      auditTime(CHANGES_GATHERED_MS),
      latestInTurn((inputs, signal) => workInSlices(buildNotifications(pubkey, inputs, lookUp), signal)),
    );
  };
}

/** All who pass the same read state read the same inbox. */
const sessionNumbers = new WeakMap<Observable<NotificationReadState>, number>();
let sessions = 0;
// An observable can't be written into a string key, so each gets a number when first seen: the
// first gives "<pubkey> 1", the next "<pubkey> 2", and the first again still 1. The other streams
// have no part in the key.
NotificationsModel.getKey = (pubkey: string, readState$: Observable<NotificationReadState>): string => {
  const number = sessionNumbers.get(readState$) ?? ++sessions;
  sessionNumbers.set(readState$, number);
  return `${pubkey} ${number}`;
};
