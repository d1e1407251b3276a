import type { Filter } from "applesauce-core/helpers/filter";
import {
  auditTime,
  BehaviorSubject,
  catchError,
  combineLatest,
  concat,
  concatMap,
  debounceTime,
  defer,
  distinctUntilChanged,
  EMPTY,
  from,
  map,
  type Observable,
  of,
  pairwise,
  Subscription,
  skip,
  startWith,
  switchMap,
  tap,
} from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import type { Dated } from "@/lib/newest-first";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringList, unique } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { loadCachedEvents } from "@/nostr/subscriptions/relay-settlement";
import {
  notificationFilters,
  notificationHistoryFilters,
  notificationPollFilters,
  repoStarFilter,
  repoZapFilter,
} from "../model/notification-events";
import { RepoSelectionSync } from "../repository-ordering/selection-sync";
import { recordNotificationSnapshot } from "../versions/version-history";
import { compactReadState } from "./compact-read-state";
import {
  discover,
  watchNotificationInboxRelays,
  watchOwnRepositories,
  watchUnconfirmedZaps,
} from "./discovery";
import { eventsOfOthers } from "./events-of-others";
import { createNotificationHistoryLoader, type NotificationHistoryLoader } from "./history-pager";
import type { NotificationChange } from "./local-read-state";
import type { TimeOf } from "./marks";
import { NotificationSync } from "./notification-sync";
import { eventsLeftBehind, type NotificationReadState } from "./read-state";
import {
  readLocalNotificationState,
  saveNotificationTimestamps,
  writeLocalNotificationState,
} from "./read-state-storage";
import { thisDevice } from "./sync-device";

/** What the inbox of one person needs for as long as any screen shows something of it. */
export interface NotificationSession {
  readonly pubkey: string;
  /** What the screens show: changes made here count at once. */
  readonly readState$: BehaviorSubject<NotificationReadState>;
  /** The person's repositories, sorted. */
  readonly repoCoords$: BehaviorSubject<readonly RepoCoordinate[]>;
  /** Zaps of which it isn't known whether they are about an issue, patch or pull request. */
  readonly unconfirmedZapIds$: BehaviorSubject<ReadonlySet<string>>;
  /** There once somebody wants to see more than the newest. */
  historyLoader?: NotificationHistoryLoader;
  readonly historyRelays$: Observable<readonly string[]>;
  /** Whether relays are still sending what they hold. */
  readonly discoveryLoading$: BehaviorSubject<boolean>;
  readonly historyLoading$: BehaviorSubject<boolean>;
  readonly notificationSync: NotificationSync;
  refCount: number;
  /** All that runs for the session. */
  readonly running: Subscription;
}

const notificationSessions = new Map<string, NotificationSession>();

/** The person's one session, which whoever acquires it has to release. */
export function acquireNotificationSession(pubkey: string): NotificationSession {
  const session = notificationSessions.get(pubkey) ?? startSession(pubkey);
  notificationSessions.set(pubkey, session);
  session.refCount++;
  return session;
}

export function releaseNotificationSession(pubkey: string): void {
  const session = notificationSessions.get(pubkey);
  if (!session) return;
  session.refCount--;
  // On the way from one page to the next nobody holds it for a moment.
  setTimeout(() => {
    if (session.refCount > 0 || notificationSessions.get(pubkey) !== session) return;
    notificationSessions.delete(pubkey);
    session.running.unsubscribe();
  });
}

function startSession(pubkey: string): NotificationSession {
  const inboxRelays$ = watchNotificationInboxRelays(pubkey);
  const repositories = watchOwnRepositories(pubkey);
  const running = new Subscription();
  const readState$ = new BehaviorSubject(readLocalNotificationState(pubkey));
  void recordNotificationSnapshot(pubkey, readState$.value, "Loaded local cache");
  let times = keepOnDevice(pubkey, readState$.value);
  const timeOf = (id: string) => eventStore.getEvent(id)?.created_at ?? times.get(id);
  const device = thisDevice();
  const session: NotificationSession = {
    pubkey,
    readState$,
    repoCoords$: new BehaviorSubject<readonly RepoCoordinate[]>([]),
    unconfirmedZapIds$: new BehaviorSubject<ReadonlySet<string>>(new Set()),
    historyRelays$: combineLatest([inboxRelays$, repositories.relays$]).pipe(
      map((lists) => normalizeRelayUrlList(lists.flat())),
      distinctUntilChanged(sameStringList),
    ),
    discoveryLoading$: new BehaviorSubject(true),
    historyLoading$: new BehaviorSubject(false),
    notificationSync: new NotificationSync(
      pubkey,
      readState$,
      { timeOf, compact: (state) => compactIfKnown(session, state, timeOf) },
      device,
      (requestRun) => new RepoSelectionSync(pubkey, device, requestRun),
    ),
    refCount: 0,
    running,
  };
  const { repoCoords$, unconfirmedZapIds$, discoveryLoading$, historyLoading$ } = session;

  running.add(
    // Not within the click that marks thousands: until it is published, the change itself lies in the storage as well.
    readState$.pipe(skip(1), auditTime(0)).subscribe((state) => {
      times = keepOnDevice(pubkey, state);
    }),
  );
  running.add(loadLeftBehind(session).subscribe());
  running.add(
    readState$.pipe(pairwise()).subscribe(([before, { ab }]) => {
      if (ab < before.ab) session.historyLoader?.recheckArchiveCutoff();
    }),
  );

  const busy = [
    discover(inboxRelays$, notificationPollFilters(pubkey)),
    discover(gitIndexRelaysSetting, [{ kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey] }]),
    discoverRepositoryActivity(session, inboxRelays$, repositories.relays$).pipe(startWith(false)),
    historyLoading$,
  ];
  running.add(repositories.coordinates$.subscribe((coordinates) => repoCoords$.next(coordinates)));
  running.add(watchUnconfirmedZaps(pubkey, inboxRelays$).subscribe((ids) => unconfirmedZapIds$.next(ids)));
  running.add(
    combineLatest(busy)
      .pipe(
        map((areBusy) => areBusy.includes(true)),
        distinctUntilChanged(),
      )
      .subscribe((isLoading) => discoveryLoading$.next(isLoading)),
  );
  running.add(() => {
    session.notificationSync.stop();
    session.historyLoader?.destroy();
    for (const stream of [discoveryLoading$, historyLoading$, repoCoords$, unconfirmedZapIds$])
      stream.complete();
  });
  return session;
}

/** Gives the times of the events that the state names. */
function keepOnDevice(pubkey: string, state: NotificationReadState): ReadonlyMap<string, number> {
  writeLocalNotificationState(pubkey, state);
  void recordNotificationSnapshot(pubkey, state, "Local projection");
  const named = [...state.ri, ...state.ai].flatMap((id) => eventStore.getEvent(id) ?? []);
  return saveNotificationTimestamps(pubkey, state, named);
}

/** While relays are still sending, what they haven't sent yet would count as read and archived. */
function compactIfKnown(
  { pubkey, repoCoords$, discoveryLoading$, historyLoader }: NotificationSession,
  state: NotificationReadState,
  timeOf: TimeOf,
): NotificationReadState {
  if (discoveryLoading$.value || !historyLoader) return state;
  const events = eventsOfOthers(pubkey, repoCoords$.value);
  return compactReadState(events, state, pubkey, timeOf, historyLoader.isReadBackTo);
}

/** Relays and repositories become known in quick succession. */
const PLACES_SETTLE_MS = 500;
/** Each makes some five filters, and relays take ten at a time. */
const TIMES_AT_ONCE = 2;

/**
 * Relays are only asked for the newest, so what somebody took out of the archive again is looked up. Never by its id: it
 * may have happened in a private repository, of which only that one's own relays may hear.
 */
function loadLeftBehind({
  pubkey,
  readState$,
  repoCoords$,
  historyRelays$,
}: NotificationSession): Observable<unknown> {
  const isMissing = ({ id }: Dated) => !eventStore.hasEvent(id);
  return combineLatest([historyRelays$, repoCoords$]).pipe(
    debounceTime(PLACES_SETTLE_MS),
    switchMap(([relays, coordinates]) => {
      const wanted = notificationFilters(pubkey, coordinates);
      const askAt = (times: readonly number[]) => {
        const filters = times.flatMap((time) =>
          wanted.map((each) => ({ ...each, since: time, until: time })),
        );
        return resilientRequest(relayPool, relays, filters).pipe(catchError(() => EMPTY));
      };
      const asked = new Set<string>();
      return readState$.pipe(
        concatMap((state) => {
          const missing = eventsLeftBehind(state).filter((event) => !asked.has(event.id) && isMissing(event));
          if (missing.length === 0) return EMPTY;
          for (const { id } of missing) asked.add(id);
          const fromRelays = defer(() => {
            const times = unique(missing.filter(isMissing).map(({ created_at }) => created_at));
            return from(slicesOf(times, TIMES_AT_ONCE)).pipe(concatMap(askAt));
          });
          return concat(loadCachedEvents([{ ids: missing.map(({ id }) => id) }], eventStore), fromRelays);
        }),
      );
    }),
    tap((event) => event !== "EOSE" && eventStore.add(event)),
  );
}

/** Stars and zaps of the person's repositories, and what only the relays of these know of. */
function discoverRepositoryActivity(
  { pubkey, repoCoords$ }: NotificationSession,
  inboxRelays$: Observable<readonly string[]>,
  repositoryRelays$: Observable<readonly string[]>,
): Observable<boolean> {
  return combineLatest([
    repoCoords$.pipe(debounceTime(PLACES_SETTLE_MS)),
    repositoryRelays$,
    inboxRelays$,
  ]).pipe(
    switchMap(([coordinates, relays, inboxes]) => {
      if (coordinates.length === 0 || relays.length === 0) return of(false);
      const ofRepositories: Filter[] = [repoStarFilter(coordinates), repoZapFilter(coordinates)];
      const others = relays.filter((relay) => !inboxes.includes(relay));
      return combineLatest([
        discover(of(relays), ofRepositories),
        others.length > 0 ? discover(of(others), notificationPollFilters(pubkey)) : of(false),
      ]).pipe(map((areBusy) => areBusy.includes(true)));
    }),
  );
}

/** How many older events each relay is asked for at a time, by each filter. */
export const HISTORY_PAGE_LIMIT = 200;

/** Goes back beyond the newest from now on; nothing for somebody without a session. */
export function activateFullHistory(pubkey: string): NotificationHistoryLoader | undefined {
  const session = notificationSessions.get(pubkey);
  if (!session || session.historyLoader) return session?.historyLoader;
  const loader = createNotificationHistoryLoader(
    relayPool,
    session.historyRelays$,
    notificationHistoryFilters(pubkey),
    { store: eventStore, archivedBefore: () => session.readState$.value.ab },
  );
  session.historyLoader = loader;
  session.running.add(
    loader.historyLoading$.subscribe((isLoading) => session.historyLoading$.next(isLoading)),
  );
  session.running.add(loadWhatLongListsName(session, loader).subscribe());
  // Not on every page: it takes a tenth of a second where thousands of notifications lie on the device.
  session.running.add(loadCachedEvents(notificationHistoryFilters(pubkey), eventStore).subscribe());
  loader.loadMore(HISTORY_PAGE_LIMIT);
  return loader;
}

/** Single ids can be left out of the state once everything since its times is known: for long lists it is worth it. */
function loadWhatLongListsName(
  { readState$ }: NotificationSession,
  loader: NotificationHistoryLoader,
): Observable<unknown> {
  const LONG = 300;
  return combineLatest([readState$, loader.historyLoading$]).pipe(
    tap(([{ rb, ri, ab, ai }, isLoading]) => {
      const isLong =
        (ri.length > LONG && !loader.isReadBackTo(rb)) || (ai.length > LONG && !loader.isReadBackTo(ab));
      if (isLong && !isLoading && loader.historyHasMore$.value) loader.loadMore(HISTORY_PAGE_LIMIT);
    }),
  );
}

/** Says whether the change could be made. One that replaces the state sets it as a whole, on all devices. */
export function applyNotificationChange(
  { notificationSync }: NotificationSession,
  change: NotificationChange,
  replace = false,
): boolean {
  return notificationSync.enqueue(change, replace);
}
