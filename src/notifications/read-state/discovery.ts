import type { Filter } from "applesauce-core/helpers/filter";
import {
  catchError,
  combineLatest,
  concat,
  concatMap,
  debounceTime,
  defer,
  distinct,
  distinctUntilChanged,
  EMPTY,
  filter,
  from,
  lastValueFrom,
  map,
  merge,
  mergeMap,
  Observable,
  of,
  startWith,
  switchMap,
  tap,
  withLatestFrom,
} from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND, ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { tagValue } from "@/events/tag-values";
import type { Dated } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { eventLoader } from "@/nostr/loaders/event-loaders";
import { watchListedOutboxes } from "@/nostr/loaders/find-mailboxes";
import { type MissingEvent, missingEvent } from "@/nostr/loaders/missing-event";
import { createTagValueLoader } from "@/nostr/loaders/tag-value-loader";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest, resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { loadCachedEvents } from "@/nostr/subscriptions/read-from-relays";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import {
  notificationFilters,
  notificationPollFilters,
  repoStarFilter,
  repoZapFilter,
} from "../model/notification-events";
import { unreadVisibleEventIds } from "../model/notification-items";
import { isGitItemThread } from "../model/notification-root-kind";
import type { Notifications } from "../model/notifications-model";
import type { NotificationPlaces } from "./notification-places";
import { eventsLeftBehind, type NotificationReadState } from "./read-state";

// How what concerns a person comes into the event store.

/** Follows the filters into the event store. Tells whether relays are still sending what they hold. */
function discover(relays: Observable<readonly string[]>, filters: Filter[]): Observable<boolean> {
  return new Observable<boolean>((subscriber) => {
    const progress = new RelayProgress();
    const tell = () => subscriber.next([...progress.relays.values()].some(({ state }) => state === "asking"));
    subscriber.add(progress.changes$.subscribe(tell));
    subscriber.add(
      resilientSubscription(relayPool, relays, filters, {
        retryCount: Number.POSITIVE_INFINITY,
        progress,
      }).subscribe((event) => eventStore.add(event)),
    );
    tell();
  }).pipe(distinctUntilChanged());
}

/** Relays and repositories become known in quick succession. */
const PLACES_SETTLE_MS = 500;

/** Follows what is newest. Tells whether relays are still sending what they hold. */
export function discoverNotifications(
  pubkey: string,
  { inboxes$, repositories$, repositoryRelays$, allRelays$ }: NotificationPlaces,
): Observable<boolean> {
  const settled$ = repositories$.pipe(debounceTime(PLACES_SETTLE_MS));
  const hasRepositories$ = settled$.pipe(
    map(({ length }) => length > 0),
    startWith(false),
    distinctUntilChanged(),
  );
  const areBusy = [
    // Some write only to the repository's relays.
    discover(
      hasRepositories$.pipe(switchMap((hasAny) => (hasAny ? allRelays$ : inboxes$))),
      notificationPollFilters(pubkey),
    ),
    discover(gitIndexRelaysSetting, [{ kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey] }]),
    settled$.pipe(
      switchMap((coordinates) =>
        coordinates.length > 0
          ? discover(repositoryRelays$, [repoStarFilter(coordinates), repoZapFilter(coordinates)])
          : of(false),
      ),
      startWith(false),
    ),
  ];
  return combineLatest(areBusy).pipe(map((busy) => busy.includes(true)));
}

/**
 * Relays are only asked for the newest, so what somebody took out of the archive again is looked up. Never by its id: it
 * may have happened in a private repository, of which only that one's own relays may hear.
 */
export function loadLeftBehind(
  pubkey: string,
  { allRelays$, repositories$ }: NotificationPlaces,
  readState$: Observable<NotificationReadState>,
): Observable<unknown> {
  const isMissing = ({ id }: Dated) => !eventStore.hasEvent(id);
  return combineLatest([allRelays$, repositories$]).pipe(
    debounceTime(PLACES_SETTLE_MS),
    switchMap(([relays, coordinates]) => {
      const wanted = notificationFilters(pubkey, coordinates);
      // Relays take ten filters at a time: one time makes six.
      const askAt = (time: number) => {
        const filters = wanted.map((each) => ({ ...each, since: time, until: time }));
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
            return from(times).pipe(concatMap(askAt));
          });
          return concat(loadCachedEvents([{ ids: missing.map(({ id }) => id) }], eventStore), fromRelays);
        }),
      );
    }),
    tap((event) => eventStore.add(event)),
  );
}

const deletionLoader = createTagValueLoader(relayPool, "e", {
  kinds: [DELETION_KIND],
  eventStore,
  bufferTime: 2000,
});

/**
 * Whoever takes back what they said tells those to whom they said it: nobody is to be called for that any more. What the
 * person deleted with another device lies where they write.
 */
export function loadDeletions(
  pubkey: string,
  inbox$: Observable<Notifications | undefined>,
  { inboxes$ }: NotificationPlaces,
): Observable<unknown> {
  return combineLatest([inboxes$, watchListedOutboxes(pubkey)]).pipe(
    debounceTime(PLACES_SETTLE_MS),
    switchMap(([inboxes, outboxes]) => {
      const asked = new Set<string>();
      return inbox$.pipe(
        mergeMap((inbox) => inbox?.items ?? []),
        mergeMap((item) => {
          const unread = unreadVisibleEventIds(item);
          const concerned = item.kind === "thread" && unread.length > 0 ? [item.rootId, ...unread] : unread;
          const ids = concerned.filter((id) => !asked.has(id));
          if (ids.length === 0) return EMPTY;
          for (const id of ids) asked.add(id);
          const { isPrivate, relays = [] } = missingEvent(item.rootId, item.events);
          const places = isPrivate ? relays : [...inboxes, ...outboxes];
          return merge(...ids.map((value) => deletionLoader({ value, relays: places })));
        }),
      );
    }),
  );
}

const LOOK_UPS_AT_ONCE = 20;

async function isBrought(event: MissingEvent): Promise<boolean> {
  if (!eventStore.hasEvent(event.id))
    await lastValueFrom(eventLoader(event), { defaultValue: undefined }).catch(() => {});
  return eventStore.hasEvent(event.id);
}

/**
 * Zaps that don't say what kind of event they are for. Each is in the set until that event is found to be an issue, a
 * patch or a pull request. The set stays the same object.
 */
export function watchUnconfirmedZaps(
  pubkey: string,
  { inboxes$ }: NotificationPlaces,
): Observable<ReadonlySet<string>> {
  return defer(() => {
    const unconfirmed = new Set<string>();
    return eventStore.filters({ kinds: [ZAP_RECEIPT_KIND], "#p": [pubkey] }).pipe(
      filter((zap) => tagValue(zap, "a") === undefined && tagValue(zap, "k") === undefined),
      distinct(({ id }) => id),
      tap(({ id }) => unconfirmed.add(id)),
      withLatestFrom(inboxes$),
      mergeMap(async ([zap, relays]) => {
        const [zapped] = itemsOf(zap);
        if (!zapped || !(await isBrought(missingEvent(zapped, [zap])))) return false;
        const isConfirmed = await isGitItemThread(zap, eventStore, relayPool, relays).catch(() => false);
        return isConfirmed && unconfirmed.delete(zap.id);
      }, LOOK_UPS_AT_ONCE),
      filter((hasChanged) => hasChanged),
      startWith(true),
      map(() => unconfirmed),
    );
  });
}
