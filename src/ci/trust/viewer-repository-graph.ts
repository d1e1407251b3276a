/*
 * Fills the store with the viewer's follow lists, the announcements of the people on them, and
 * other people's announcements of the same repositories. Each stage takes its input from what the
 * stage before put into the store, and reports only a reading; the events themselves are picked up
 * through the store. New lists or announcements change the watched people or names and so start
 * the later queries again. The whole is shared per viewer and starts after the page is drawn.
 */
import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import {
  asyncScheduler,
  combineLatest,
  distinctUntilChanged,
  filter,
  from,
  map,
  merge,
  type Observable,
  of,
  shareReplay,
  startWith,
  switchMap,
  throttleTime,
} from "rxjs";
import { listedMemberPubkeys } from "@/events/authority/announcement-roles";
import { decodeRepoCoordinate, type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { FOLLOW_LIST_KIND, GIT_AUTHORS_LIST_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue, tagValues } from "@/events/tag-values";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { pageDrawn } from "@/lib/page-drawn";
import { sameStringList, sortedUnique, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { getSharedQuery } from "@/nostr/subscriptions/shared-query";
import { storedPeople } from "@/repo/finding/stored-announcements";
import { queryWithLongList, watchIndexRelays, watchLookupAndIndexRelays } from "../ci-relay-queries";

const FOLLOW_KINDS = [FOLLOW_LIST_KIND, GIT_AUTHORS_LIST_KIND];

/** How completely the viewer's network has been read. */
interface ViewerRepositoryGraph {
  /** Whom they follow. */
  readonly contacts: Reading;
  /** What these announce. */
  readonly repositories: Reading;
  /** What others announce of the same repositories. */
  readonly graph: Reading;
}

/** Those on the viewer's follow list and list of git authors, as far as the store holds them. */
export function watchFollowedPeople(viewer: string): Observable<readonly string[]> {
  // The start value comes after the filter, so the store is read once on subscription even if no
  // list ever arrives.
  return merge(eventStore.insert$, eventStore.remove$).pipe(
    filter(({ kind, pubkey }) => pubkey === viewer && FOLLOW_KINDS.includes(kind)),
    startWith(undefined),
    map(() => {
      // Both lists are read anew at each change, so a person taken off one list stays if the other
      // still names them. A list that isn't stored adds nobody.
      const lists = FOLLOW_KINDS.map((kind) => eventStore.getReplaceable(kind, viewer));
      const people = lists.flatMap((list) => (list ? tagValues(list, "p") : []));
      // Relays refuse a request for good in which one of a thousand keys is none.
      return sortedUnique(people.filter((person) => LOWER_HEX64_PATTERN.test(person)));
    }),
    distinctUntilChanged(sameStringList),
  );
}

/** What all repositories that these people announce tell. */
function watchAnnounced(
  people: readonly string[],
  read: (announcement: NostrEvent) => readonly string[],
): Observable<readonly string[]> {
  // Announcements arrive in bursts, and each read goes through all stored ones of these people.
  // The throttle allows one read per 500 ms, at the end of the interval so that the last arrival
  // is included. The first read isn't delayed, since the start value comes after it.
  return merge(eventStore.insert$, eventStore.remove$).pipe(
    filter(({ kind }) => kind === REPO_ANNOUNCEMENT_KIND),
    throttleTime(500, asyncScheduler, { leading: false, trailing: true }),
    startWith(undefined),
    map(() => {
      const announcements = eventStore.getByFilters({
        kinds: [REPO_ANNOUNCEMENT_KIND],
        authors: [...people],
      });
      // Sorted and without duplicates, so that the comparison below sees equal lists as equal and
      // an unchanged result doesn't restart relay queries.
      return sortedUnique([...announcements].flatMap(read));
    }),
    distinctUntilChanged(sameStringList),
  );
}

function identifiersIn(announcement: NostrEvent): string[] {
  // An announcement without an identifier names no repository to look for and is left out.
  const identifier = tagValue(announcement, "d");
  return identifier ? [identifier] : [];
}

/** The copies that belong to an announced repository, where it has a team. */
function copiesIn(announcement: NostrEvent): RepoCoordinate[] {
  const identifier = tagValue(announcement, "d");
  // With fewer than two listed members there are no team copies to fetch, and the search by name
  // covers the repository.
  if (!identifier || listedMemberPubkeys(announcement).length < 2) return [];
  const people = storedPeople(eventStore, announcement.pubkey, identifier);
  return Array.from(people, (pubkey) => repoCoordinate(pubkey, identifier));
}

/**
 * Authors and identifiers are matched in any combination. For the coordinates of A's x and B's y,
 * the filter also admits A's y and B's x: it may bring more than was asked, but leaves out none of
 * the decoded ones. Coordinates that can't be decoded are dropped.
 */
function filterForCopies(coordinates: readonly string[]): Filter {
  const copies = coordinates.flatMap((coordinate) => decodeRepoCoordinate(coordinate) ?? []);
  return {
    kinds: [REPO_ANNOUNCEMENT_KIND],
    authors: unique(copies.map(({ pubkey }) => pubkey)),
    "#d": unique(copies.map(({ identifier }) => identifier)),
  };
}

/**
 * One graph per pubkey, so several components that ask about the same viewer share its relay
 * queries.
 */
const graphs = new Map<string, Observable<ViewerRepositoryGraph>>();

/**
 * Brings into the store whom the viewer follows, the repositories of these people and everybody's announcements of
 * them. It waits until the page stands.
 */
export function loadViewerRepositoryGraph(pubkey: string): Observable<ViewerRepositoryGraph> {
  return getSharedQuery(graphs, pubkey, () => from(pageDrawn()).pipe(switchMap(() => readGraph(pubkey))));
}

function readGraph(viewer: string): Observable<ViewerRepositoryGraph> {
  // Both the final result and the repositories stage subscribe to this, and sharing keeps it to
  // one request. A late subscriber gets the latest reading at once.
  const contacts$ = watchLookupAndIndexRelays().pipe(
    switchMap((relays) =>
      readFromRelays(relayPool, relays, [{ kinds: FOLLOW_KINDS, authors: [viewer] }], eventStore),
    ),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  // The viewer is included even if they follow nobody, so their own repositories are loaded in
  // that case too.
  const circle$ = watchFollowedPeople(viewer).pipe(
    map((followed) => sortedUnique([viewer, ...followed])),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  const indexRelays$ = watchIndexRelays();
  // While the lists are loading, the circle holds just what the store had before. Waiting avoids a
  // long query for people that would be replaced as soon as the lists arrive.
  const repositories$ = combineLatest([contacts$, circle$, indexRelays$]).pipe(
    switchMap(([contacts, circle, relays]) =>
      contacts === "loading"
        ? of(contacts)
        : queryWithLongList(relays, circle, (authors) => ({ kinds: [REPO_ANNOUNCEMENT_KIND], authors })),
    ),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  // Names and teams are read from stored announcements, so this stage waits for the announcements
  // of the circle. It then keeps watching, and a newly stored one can widen both queries.
  const graph$ = combineLatest([repositories$, circle$, indexRelays$]).pipe(
    switchMap(([repositories, circle, relays]) => {
      if (repositories === "loading") return of(repositories);
      const ofNames$ = watchAnnounced(circle, identifiersIn).pipe(
        switchMap((identifiers) =>
          queryWithLongList(relays, identifiers, (part) => ({ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": part })),
        ),
      );
      // Anybody can announce more repositories of the same name than relays give.
      const ofTeams$ = watchAnnounced(circle, copiesIn).pipe(
        switchMap((coordinates) => queryWithLongList(relays, coordinates, filterForCopies)),
      );
      // The stage is as far as both searches together: the one by name finds copies by anybody,
      // the one by team asks for known people directly.
      return combineLatest([ofNames$, ofTeams$]).pipe(map(combineReadings));
    }),
  );
  // Later stages pass "loading" on instead of staying silent, because this combination gives
  // nothing until each of the three has given a value.
  return combineLatest({ contacts: contacts$, repositories: repositories$, graph: graph$ });
}
