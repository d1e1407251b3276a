import {
  auditTime,
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  map,
  type Observable,
  pairwise,
  Subscription,
  skip,
  tap,
} from "rxjs";
import type { RepoCoordinate } from "@/events/coordinates";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { loadCachedEvents } from "@/nostr/subscriptions/read-from-relays";
import { notificationHistoryFilters } from "../model/notification-events";
import { type Notifications, NotificationsModel } from "../model/notifications-model";
import { RepoSelectionSync } from "../repository-ordering/selection-sync";
import { recordNotificationSnapshot } from "../versions/version-history";
import { compactReadState } from "./compact-read-state";
import { discoverNotifications, loadDeletions, loadLeftBehind, watchUnconfirmedZaps } from "./discovery";
import { eventsOfOthers } from "./events-of-others";
import { createNotificationHistoryLoader, type NotificationHistoryLoader } from "./history-pager";
import type { NotificationChange } from "./local-read-state";
import type { TimeOf } from "./marks";
import { type NotificationPlaces, watchNotificationPlaces } from "./notification-places";
import { NotificationSync } from "./notification-sync";
import type { NotificationReadState } from "./read-state";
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
  /** What the screens show; undefined until it has first been put together. */
  readonly inbox$: BehaviorSubject<Notifications | undefined>;
  /** Goes back beyond the newest. The bell counts all that is unread: wherever people are, the number has to be the same. */
  readonly historyLoader: NotificationHistoryLoader;
  readonly places: NotificationPlaces;
  /** Whether relays are still sending what they hold. */
  readonly discoveryLoading$: BehaviorSubject<boolean>;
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
  const places = watchNotificationPlaces(pubkey);
  const running = new Subscription();
  const readState$ = new BehaviorSubject(readLocalNotificationState(pubkey));
  void recordNotificationSnapshot(pubkey, readState$.value, "Loaded local cache");
  let times = keepOnDevice(pubkey, readState$.value);
  const timeOf = (id: string) => eventStore.getEvent(id)?.created_at ?? times.get(id);
  const device = thisDevice();
  const historyLoader = createNotificationHistoryLoader(
    relayPool,
    places.allRelays$,
    notificationHistoryFilters(pubkey),
    {
      store: eventStore,
      readBefore: () => readState$.value.rb,
      archivedBefore: () => readState$.value.ab,
    },
  );
  const session: NotificationSession = {
    pubkey,
    readState$,
    repoCoords$: new BehaviorSubject<readonly RepoCoordinate[]>([]),
    unconfirmedZapIds$: new BehaviorSubject<ReadonlySet<string>>(new Set()),
    inbox$: new BehaviorSubject<Notifications | undefined>(undefined),
    historyLoader,
    places,
    discoveryLoading$: new BehaviorSubject(true),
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
  const { repoCoords$, unconfirmedZapIds$, discoveryLoading$, inbox$ } = session;

  running.add(
    // Not within the click that marks thousands: until it is published, the change itself lies in the storage as well.
    readState$.pipe(skip(1), auditTime(0)).subscribe((state) => {
      times = keepOnDevice(pubkey, state);
    }),
  );
  running.add(loadLeftBehind(pubkey, places, readState$).subscribe());
  running.add(
    readState$.pipe(pairwise()).subscribe(([before, { rb, ab }]) => {
      if (rb < before.rb) historyLoader.loadUnread(HISTORY_PAGE_LIMIT);
      if (ab < before.ab) historyLoader.recheckArchiveCutoff();
    }),
  );

  running.add(
    eventStore
      .model(NotificationsModel, pubkey, readState$, repoCoords$, unconfirmedZapIds$, deletionEvidenceStream)
      .subscribe((inbox) => inbox$.next(inbox)),
  );
  running.add(loadDeletions(pubkey, inbox$, places).subscribe());
  running.add(places.repositories$.subscribe((coordinates) => repoCoords$.next(coordinates)));
  running.add(watchUnconfirmedZaps(pubkey, places).subscribe((ids) => unconfirmedZapIds$.next(ids)));
  running.add(
    combineLatest([discoverNotifications(pubkey, places), historyLoader.historyLoading$])
      .pipe(
        map((areBusy) => areBusy.includes(true)),
        distinctUntilChanged(),
      )
      .subscribe((isLoading) => discoveryLoading$.next(isLoading)),
  );
  running.add(() => {
    session.notificationSync.stop();
    historyLoader.destroy();
    for (const stream of [discoveryLoading$, repoCoords$, unconfirmedZapIds$, inbox$]) stream.complete();
  });
  running.add(loadWhatLongListsName(session).subscribe());
  running.add(loadCachedEvents(notificationHistoryFilters(pubkey), eventStore).subscribe());
  historyLoader.loadUnread(HISTORY_PAGE_LIMIT);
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
  if (discoveryLoading$.value) return state;
  const events = eventsOfOthers(pubkey, repoCoords$.value);
  return compactReadState(events, state, pubkey, timeOf, historyLoader.isAllKnownSince);
}

/** How many older events each relay is asked for at a time, by each filter. */
export const HISTORY_PAGE_LIMIT = 200;

/** Single ids can be left out of the state once everything since its times is known: for long lists it is worth it. */
function loadWhatLongListsName({
  readState$,
  historyLoader: loader,
}: NotificationSession): Observable<unknown> {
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
