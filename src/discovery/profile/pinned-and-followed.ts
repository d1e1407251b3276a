/*
 * Hooks that read somebody's lists of Git authors and of pinned, followed and starred
 * repositories. Each takes its entries from events in the store and, while there is nothing to
 * take them from, reports how far the user's data has been read. For repositories the coordinates
 * then go through a second step, which looks up their announcements and turns them into views.
 * Results are therefore either a list or a word for the state of reading, and callers have to tell
 * the two apart.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { combineLatest, concat, map, type Observable, of, startWith } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import {
  FOLLOWED_REPOSITORIES_KIND,
  GIT_AUTHORS_LIST_KIND,
  PINNED_REPOSITORIES_KIND,
  REPO_ANNOUNCEMENT_KIND,
} from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { listedRepositories } from "@/events/lists/repository-list-edits";
import { tagValues } from "@/events/tag-values";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { sortedUnique, unique } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { loadCachedEvents, readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import {
  knownItems,
  type ListReading,
  type Reading,
  whatIsKnown,
} from "@/nostr/subscriptions/relay-progress";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import { repositoriesFromCoordinatesModel } from "@/repo/lists/repository-list-models";
import { starredRepositoriesFilter, useUserDataLoader } from "./use-user-data-loader";

const NOTHING: readonly never[] = [];

/** What somebody's list holds. */
function useList<Entry extends string>(
  kind: number,
  pubkey: string | undefined,
  entriesOf: (list: NostrEvent) => Entry[],
): ListReading<Entry> {
  const state = useUserDataLoader(pubkey);
  const list = useReplaceableEvent(kind, pubkey);
  // Keeps the same array while the event stays the same. For this entriesOf must be a stable
  // function, as those defined outside components are.
  const entries = useMemo(() => list && entriesOf(list), [list, entriesOf]);
  // A list without entries is an empty array, not undefined, so it counts as known. Only without a
  // list event does the loader's state decide.
  return entries ?? whatIsKnown(NOTHING, state);
}

/**
 * Drops tags that don't hold 64 lowercase hex digits, and repeated people.
 */
const peopleOn = (list: NostrEvent) =>
  unique(tagValues(list, "p").filter((pubkey) => LOWER_HEX64_PATTERN.test(pubkey)));

export function useGitAuthorsList(pubkey: string | undefined): ListReading<string> {
  return useList(GIT_AUTHORS_LIST_KIND, pubkey, peopleOn);
}

/** In the order chosen, also those whose announcements aren't known. */
export function usePinnedRepositoryCoordinates(pubkey: string | undefined): ListReading<RepoCoordinate> {
  return useList(PINNED_REPOSITORIES_KIND, pubkey, listedRepositories);
}

export function usePinnedRepositories(pubkey: string | undefined): ListReading<RepositoryView> {
  return useRepositoriesAt(usePinnedRepositoryCoordinates(pubkey), pubkey);
}

export function useFollowedRepositories(pubkey: string | undefined): ListReading<RepositoryView> {
  return useRepositoriesAt(useList(FOLLOWED_REPOSITORIES_KIND, pubkey, listedRepositories), pubkey);
}

export function useStarredRepositories(pubkey: string | undefined): ListReading<RepositoryView> {
  const state = useUserDataLoader(pubkey);
  const reactions = use$(
    () => (pubkey === undefined ? undefined : eventStore.timeline(starredRepositoriesFilter(pubkey))),
    [pubkey],
  );
  const starred = useMemo(() => {
    // Only "+" counts as a star; other reactions that the filter lets through are ignored.
    const stars = reactions?.filter(({ content }) => content === "+") ?? [];
    return unique(stars.flatMap(repositoriesOf));
  }, [reactions]);
  return useRepositoriesAt(whatIsKnown(starred, state), pubkey);
}

/**
 * With 250 coordinates this makes three filters, for 100, 100 and 50.
 */
const ASKED_FOR_AT_ONCE = 100;

/** Looks for the announcements on the device and on the index relays, many at a time. */
function readAnnouncements(coordinates: readonly RepoCoordinate[]): Observable<Reading> {
  // Coordinates that can't be decoded are left out here. If none remain, reading counts as
  // finished without asking a relay.
  const wanted = coordinates.flatMap((coordinate) => decodeRepoCoordinate(coordinate) ?? []);
  if (wanted.length === 0) return of("read");
  // Authors and identifiers match independently: asking for A's x and B's y also finds A's y. Such
  // extras may reach the store, but the model is given the exact coordinates.
  const filters = slicesOf(wanted, ASKED_FOR_AT_ONCE).map((group) => ({
    kinds: [REPO_ANNOUNCEMENT_KIND],
    authors: sortedUnique(group.map(({ pubkey }) => pubkey)),
    "#d": sortedUnique(group.map(({ identifier }) => identifier)),
  }));
  // The relays are asked only after the cache has finished. Starting with "loading" matters to
  // combineLatest, which emits nothing until both of its sources have.
  return concat(
    loadCachedEvents(filters, eventStore),
    readFromRelays(relayPool, gitIndexRelaysSetting.value, filters, eventStore),
  ).pipe(startWith<Reading>("loading"));
}

/** The repositories that somebody's list names, in its order. Those of the last version stay until the next is read. */
function useRepositoriesAt(
  coordinates: ListReading<RepoCoordinate>,
  owner: string | undefined,
): ListReading<RepositoryView> {
  const known = knownItems(coordinates);
  // The joined text stands for the array among the dependencies, so a new array with the same
  // coordinates in the same order doesn't start another read.
  const found = use$(() => {
    if (!known) return undefined;
    const repositories$ = eventStore.model(repositoriesFromCoordinatesModel, known, {
      settledOnly: false,
    });
    const reading$ = readAnnouncements(known);
    return combineLatest([repositories$, reading$]).pipe(
      map(([repositories, reading]) => ({ owner, list: whatIsKnown(repositories, reading) })),
    );
  }, [known?.join("\n"), owner]);
  if (typeof coordinates === "string") return coordinates;
  // The result carries its owner, so that on moving to another profile the previous person's
  // repositories aren't shown as the new one's.
  return found?.owner === owner ? (found?.list ?? "loading") : "loading";
}
