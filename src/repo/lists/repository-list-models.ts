import type { IEventStore, Model } from "applesauce-core/event-store";
import type { IFuseOptions } from "fuse.js";
import {
  combineLatest,
  debounceTime,
  distinctUntilChanged,
  filter,
  map,
  merge,
  Observable,
  of,
  Subject,
  skipWhile,
  startWith,
  switchMap,
  take,
} from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { calmly } from "@/lib/calmly";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { deletionEvidenceStream } from "@/nostr/event-store";
import { RepositoryModel } from "../finding/repository-model";
import { synchronous } from "../synchronous-store";
import { searchAnnouncements } from "./announcement-searches";

/** Finds repositories by what somebody typed, as names are remembered. */
export const REPOSITORY_FUZZY_SEARCH_OPTIONS: IFuseOptions<RepositoryView> = {
  keys: [
    { name: "name", weight: 3 },
    { name: "identifier", weight: 2 },
    { name: "description", weight: 1 },
  ],
  threshold: 0.35,
  ignoreDiacritics: true,
  useTokenSearch: true,
  tokenMatch: "all",
};

/** A repository once relays have told all its announcements, or had their time. */
function searchedRepositoryModel(pubkey: string, identifier: string): Model<RepositoryView | undefined> {
  return (store) => {
    const repository$ = store.model(RepositoryModel, pubkey, identifier, deletionEvidenceStream);
    const reading$ = repository$.pipe(
      take(1),
      switchMap((repository) =>
        searchAnnouncements({ pubkey, identifier, relays: repository?.relays ?? [] }),
      ),
    );
    return combineLatest([repository$, reading$]).pipe(
      filter(([, reading]) => reading !== "loading"),
      map(([repository]) => repository),
    );
  };
}

interface RepositoryListOptions {
  /** Only repositories of which this person is a confirmed member. */
  readonly member?: string | undefined;
  /** Leaves out repositories until relays have told all their announcements; so it is unless this is false. */
  readonly settledOnly?: boolean | undefined;
}

/** The repositories of the coordinates, in their order, each once: several people may announce the same. */
export function repositoriesFromCoordinatesModel(
  coordinates: readonly RepoCoordinate[],
  options: RepositoryListOptions = {},
): Model<RepositoryView[]> {
  return (store) => listRepositories(synchronous(store), of(coordinates), options);
}
repositoriesFromCoordinatesModel.getKey = (
  coordinates: readonly RepoCoordinate[],
  { member, settledOnly }: RepositoryListOptions = {},
): string => JSON.stringify([coordinates, member, settledOnly]);

/** The repositories that somebody announces and is a member of, or all that the store knows; newest first. */
export function repositoriesByAuthorModel(author?: string, settledOnly = true): Model<RepositoryView[]> {
  return (anyStore) => {
    const store = synchronous(anyStore);
    const coordinates$ = merge(store.insert$, store.remove$).pipe(
      filter((event) => event.kind === REPO_ANNOUNCEMENT_KIND && (!author || event.pubkey === author)),
      debounceTime(ANNOUNCEMENTS_REST_MS),
      startWith(undefined),
      map(() => announcedCoordinates(store, author)),
      distinctUntilChanged((before, now) => sameStringList(before, now)),
    );
    return listRepositories(store, coordinates$, { member: author, settledOnly }).pipe(
      map((repositories) => repositories.sort(newestFirst)),
    );
  };
}

const ANNOUNCEMENTS_REST_MS = 150;

function announcedCoordinates(store: IEventStore, author: string | undefined): RepoCoordinate[] {
  const announcements = store.getByFilters({
    kinds: [REPO_ANNOUNCEMENT_KIND],
    ...(author && { authors: [author] }),
  });
  return sortedUnique(
    announcements.flatMap((event) => {
      const identifier = tagValue(event, "d");
      return identifier ? repoCoordinate(event.pubkey, identifier) : [];
    }),
  );
}

/** The most recently updated first, then in the order of their ids. */
export function newestFirst(a: RepositoryView, b: RepositoryView): number {
  return b.updatedAt - a.updatedAt || a.componentId.localeCompare(b.componentId);
}

/** While hundreds of announcements arrive, the list is put together anew this often. */
const CHANGES_GATHERED_MS = 50;

/** What is known of some repositories, by the coordinates they were asked for by. */
export interface WatchedRepositories {
  /** Something is known of each, if only that there is none. */
  readonly isComplete: boolean;
  readonly views: ReadonlyMap<RepoCoordinate, RepositoryView>;
}

interface Entry {
  isKnown: boolean;
  view?: RepositoryView | undefined;
  stop: () => void;
}

/** Follows the repositories of a changing list of coordinates, in its order; those that stay on it are read once. */
export function watchRepositories(
  store: IEventStore,
  coordinates$: Observable<readonly RepoCoordinate[]>,
  settledOnly: boolean,
): Observable<WatchedRepositories> {
  return new Observable((subscriber) => {
    const entries = new Map<RepoCoordinate, Entry>();
    let isUpdating = false;
    const changed$ = new Subject<void>();

    function follow(pubkey: string, identifier: string): Entry {
      const entry: Entry = { isKnown: false, stop: () => {} };
      const repository$ = settledOnly
        ? store.model(searchedRepositoryModel, pubkey, identifier)
        : store.model(RepositoryModel, pubkey, identifier, deletionEvidenceStream);
      const reading = repository$.subscribe((view) => {
        entry.isKnown = true;
        entry.view = view;
        if (!isUpdating) changed$.next();
      });
      entry.stop = () => reading.unsubscribe();
      return entry;
    }

    function update(coordinates: readonly RepoCoordinate[]) {
      isUpdating = true;
      const listed = new Map<RepoCoordinate, Entry>();
      for (const coordinate of coordinates) {
        const repository = decodeRepoCoordinate(coordinate);
        if (!repository || listed.has(coordinate)) continue;
        listed.set(coordinate, entries.get(coordinate) ?? follow(repository.pubkey, repository.identifier));
      }
      for (const [coordinate, entry] of entries) if (!listed.has(coordinate)) entry.stop();
      entries.clear();
      for (const [coordinate, entry] of listed) entries.set(coordinate, entry);
      isUpdating = false;
      changed$.next();
    }

    subscriber.add(
      changed$.pipe(calmly(CHANGES_GATHERED_MS)).subscribe(() => {
        const views = new Map<RepoCoordinate, RepositoryView>();
        for (const [coordinate, { view }] of entries) if (view) views.set(coordinate, view);
        subscriber.next({ isComplete: [...entries.values()].every(({ isKnown }) => isKnown), views });
      }),
    );
    subscriber.add(coordinates$.subscribe(update));
    subscriber.add(() => {
      for (const { stop } of entries.values()) stop();
    });
  });
}

/**
 * Puts a list together from the repositories of many coordinates. The first one comes when something is known of each;
 * coordinates that join later don't hold up what is there.
 */
function listRepositories(
  store: IEventStore,
  coordinates$: Observable<readonly RepoCoordinate[]>,
  { member, settledOnly = true }: RepositoryListOptions,
): Observable<RepositoryView[]> {
  return watchRepositories(store, coordinates$, settledOnly).pipe(
    skipWhile(({ isComplete }) => !isComplete),
    map(({ views }) => {
      const repositories = new Map<string, RepositoryView>();
      for (const view of views.values()) {
        if (view.coordinateStatus === "deleted" || repositories.has(view.componentId)) continue;
        if (member === undefined || view.confirmedMembers.includes(member))
          repositories.set(view.componentId, view);
      }
      return [...repositories.values()];
    }),
  );
}
