import type { Filter } from "applesauce-core/helpers/filter";
import {
  combineLatest,
  defer,
  distinct,
  distinctUntilChanged,
  filter,
  map,
  mergeMap,
  Observable,
  shareReplay,
  startWith,
  tap,
  withLatestFrom,
} from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { RELAY_LIST_KIND, REPO_ANNOUNCEMENT_KIND, ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { listedTagValues, tagValue } from "@/events/tag-values";
import { normalizeRelayUrlList, sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { isGitItemThread } from "../model/notification-root-kind";

// Where what concerns a person is found, and how it comes into the event store.

/** Where others send it. */
export function watchNotificationInboxRelays(pubkey: string): Observable<readonly string[]> {
  const inboxes$ = eventStore
    .timeline({ kinds: [RELAY_LIST_KIND], authors: [pubkey] })
    .pipe(map(([relayList]) => (relayList ? readMailboxes(relayList).inboxes : [])));
  return combineLatest([inboxes$, extraRelaysSetting]).pipe(
    map((lists) => normalizeRelayUrlList(lists.flat())),
    distinctUntilChanged(sameStringList),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
}

/** The person's repositories as far as the store knows them, and the relays that these name. Both are sorted. */
export function watchOwnRepositories(pubkey: string): {
  coordinates$: Observable<readonly RepoCoordinate[]>;
  relays$: Observable<readonly string[]>;
} {
  const announcements$ = eventStore
    .timeline({ kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey] })
    .pipe(shareReplay({ bufferSize: 1, refCount: true }));
  return {
    coordinates$: announcements$.pipe(
      map((announcements) =>
        sortedUnique(
          announcements.flatMap((event) => {
            const identifier = tagValue(event, "d");
            return identifier === undefined ? [] : repoCoordinate(pubkey, identifier);
          }),
        ),
      ),
      distinctUntilChanged((before, now) => sameStringList(before, now)),
    ),
    relays$: combineLatest([announcements$, gitIndexRelaysSetting]).pipe(
      map(([announcements, indexRelays]) =>
        sortedRelayUrlSet([
          ...indexRelays,
          ...announcements.flatMap((event) => listedTagValues(event, "relays")),
        ]),
      ),
      distinctUntilChanged(sameStringList),
      shareReplay({ bufferSize: 1, refCount: true }),
    ),
  };
}

/** Follows the filters into the event store. Tells whether relays are still sending what they hold. */
export function discover(relays: Observable<readonly string[]>, filters: Filter[]): Observable<boolean> {
  return new Observable<boolean>((subscriber) => {
    const progress = new RelayProgress();
    const tell = () => subscriber.next([...progress.relays.values()].some(({ state }) => state === "asking"));
    subscriber.add(progress.changes$.subscribe(tell));
    subscriber.add(
      resilientSubscription(relayPool, relays, filters, {
        settle: false,
        retryCount: Number.POSITIVE_INFINITY,
        progress,
      }).subscribe((event) => event !== "EOSE" && eventStore.add(event)),
    );
    tell();
  }).pipe(distinctUntilChanged());
}

const LOOK_UPS_AT_ONCE = 20;

/**
 * Zaps that don't say what kind of event they are for. Each is in the set until that event is found to be an issue, a
 * patch or a pull request. The set stays the same object.
 */
export function watchUnconfirmedZaps(
  pubkey: string,
  inboxRelays$: Observable<readonly string[]>,
): Observable<ReadonlySet<string>> {
  return defer(() => {
    const unconfirmed = new Set<string>();
    return eventStore.filters({ kinds: [ZAP_RECEIPT_KIND], "#p": [pubkey] }).pipe(
      filter((zap) => tagValue(zap, "a") === undefined && tagValue(zap, "k") === undefined),
      distinct(({ id }) => id),
      tap(({ id }) => unconfirmed.add(id)),
      withLatestFrom(inboxRelays$),
      mergeMap(async ([zap, relays]) => {
        const isConfirmed = await isGitItemThread(zap, eventStore, relayPool, relays).catch(() => false);
        return isConfirmed && unconfirmed.delete(zap.id);
      }, LOOK_UPS_AT_ONCE),
      filter((hasChanged) => hasChanged),
      startWith(true),
      map(() => unconfirmed),
    );
  });
}
