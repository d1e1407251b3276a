/*
 * Turns one person's events, the relay settings and the private registry into live lists of
 * repositories and relays. A change in a source recomputes the lists built on it, and a result
 * equal to the last is held back. Both repository streams draw on one shared timeline of
 * announcements, and the combined list is built from the two relay streams.
 */
import { combineLatest, distinctUntilChanged, map, type Observable, shareReplay } from "rxjs";
import {
  getPrivateRelayEntry,
  getPrivateRelayUrls,
  privateRegistryVersion,
} from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { RELAY_LIST_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { listedTagValues, tagValue } from "@/events/tag-values";
import { normalizeRelayUrlList, sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";

/** Where what concerns a person is found, as far as the event store knows them. */
export interface NotificationPlaces {
  /** Where others send it: what happens in private repositories goes to their own relays only. */
  readonly inboxes$: Observable<readonly string[]>;
  /** The person's own, sorted. */
  readonly repositories$: Observable<readonly RepoCoordinate[]>;
  /** The relays that these name, and those on which all are announced. */
  readonly repositoryRelays$: Observable<readonly string[]>;
  /**
   * Inboxes and repository relays in one list; the history loader of a session reads from these.
   */
  readonly allRelays$: Observable<readonly string[]>;
}

/** Says each list at once, and again when it has become another. */
function followed<Item extends string>(lists: Observable<readonly Item[]>): Observable<readonly Item[]> {
  // Comparing comes before sharing, so one comparison serves all subscribers, and a late one gets
  // the latest list at once.
  return lists.pipe(
    distinctUntilChanged((before, now) => sameStringList(before, now)),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
}

export function watchNotificationPlaces(pubkey: string): NotificationPlaces {
  const relayList$ = eventStore.timeline({ kinds: [RELAY_LIST_KIND], authors: [pubkey] });
  // Read anew at each recomputation, since the registry is asked by plain calls; its version below
  // is a mere trigger, and its value is dropped.
  const ownPrivateRelays = () =>
    getPrivateRelayUrls().filter((url) => getPrivateRelayEntry(url)?.pubkey === pubkey);
  const inboxes$ = combineLatest([relayList$, extraRelaysSetting, privateRegistryVersion]).pipe(
    map(([[relayList], extraRelays]) => {
      // Without a relay list the extra and private relays still count.
      const mailboxes = relayList ? readMailboxes(relayList).inboxes : [];
      return normalizeRelayUrlList([...mailboxes, ...extraRelays, ...ownPrivateRelays()]);
    }),
    followed,
  );
  const announcements$ = eventStore
    .timeline({ kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey] })
    .pipe(shareReplay({ bufferSize: 1, refCount: true }));
  const repositories$ = announcements$.pipe(
    map((announcements) => {
      // An announcement without a "d" tag adds nothing here, but the relays it names still count
      // below.
      const identifiers = announcements.flatMap((event) => tagValue(event, "d") ?? []);
      return sortedUnique(identifiers.map((identifier) => repoCoordinate(pubkey, identifier)));
    }),
    followed,
  );
  const repositoryRelays$ = combineLatest([announcements$, gitIndexRelaysSetting]).pipe(
    map(([announcements, indexRelays]) => {
      const named = announcements.flatMap((event) => listedTagValues(event, "relays"));
      // Sorted, so that announcements arriving in another order don't look like a change.
      return sortedRelayUrlSet([...indexRelays, ...named]);
    }),
    followed,
  );
  const allRelays$ = combineLatest([inboxes$, repositoryRelays$]).pipe(
    map((lists) => normalizeRelayUrlList(lists.flat())),
    followed,
  );
  return { inboxes$, repositories$, repositoryRelays$, allRelays$ };
}
