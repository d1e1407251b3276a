import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  auditTime,
  concat,
  connect,
  defer,
  distinctUntilChanged,
  EMPTY,
  filter,
  ignoreElements,
  map,
  merge,
  mergeMap,
  type Observable,
  Subject,
  shareReplay,
  switchMap,
  take,
  tap,
} from "rxjs";
import { relayCurationModeSetting } from "@/device/settings";
import { referencesAnyRepo } from "@/events/authority/repository-coordinates";
import { type RoleHistory, roleHistoryKey } from "@/events/authority/role-history";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import { type RepoCoordinate, repoCoordinatesIn, repositoryOwners } from "@/events/coordinates";
import {
  CI_RUN_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GIT_ROOT_KINDS,
  PR_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  SOFTWARE_APPLICATION_KIND,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { getPrMergeBases, prUpdatesByMergeBaseFilter } from "@/events/threads/pull-request-stacks";
import { sameStringSet, sortedUnique } from "@/lib/sets";
import { eventStore } from "./event-store";
import { findMailboxes } from "./loaders/find-mailboxes";
import { activityFeedOf, type ItemActivityFeed, readDevice } from "./loaders/item-activity-feed";
import { whatMayCount } from "./loaders/what-may-count";
import { relayPool } from "./relay-pool";
import { type LiveRelayGroup, observeRelayGroupUrls } from "./repository-relay-group";
import type { AdditiveFilterChunk } from "./subscriptions/filter-chunks";
import { resilientAdditiveSubscription } from "./subscriptions/growing-subscription";
import type { RelayProgress } from "./subscriptions/relay-progress";

/** The issues, patches and pull requests of a repository. */
function itemRootsChunk(coordinate: RepoCoordinate): AdditiveFilterChunk {
  return {
    key: `item:${coordinate}`,
    filters: [{ kinds: GIT_ROOT_KINDS, "#a": [coordinate] }],
    deltaSafe: true,
    allPages: true,
  };
}

const REPO_META_KINDS = [REACTION_KIND, FOLLOWED_REPOSITORIES_KIND, ZAP_RECEIPT_KIND, CI_RUN_KIND];

/** Its stars, followers, zaps and CI runs. */
function repoMetaChunk(coordinate: RepoCoordinate): AdditiveFilterChunk {
  const filters = [{ kinds: REPO_META_KINDS, "#a": [coordinate] }];
  return { key: `meta:${coordinate}`, filters, deltaSafe: true };
}

/** The applications that its people publish for it. */
function repoAppChunks(coordinates: readonly RepoCoordinate[]): AdditiveFilterChunk[] {
  const owners = repositoryOwners(coordinates).sort();
  return owners.flatMap((pubkey) =>
    coordinates.map((coordinate) => ({
      key: `app:${pubkey}:${coordinate}`,
      filters: [{ kinds: [SOFTWARE_APPLICATION_KIND], authors: [pubkey], "#a": [coordinate] }],
      deltaSafe: true,
    })),
  );
}

const AUTHOR_INBOX_RELAYS_PER_ROOT = 3;
/** Browsers open some 250 sockets in all. Beyond this many for authors, only relays already connected are asked. */
const MAX_AUTHOR_RELAYS = 50;

/**
 * Follows what happens to the items of repositories: on the relays of the group and, unless only those are wanted, where
 * the author of each item reads. The items themselves go into the event store, as all else that is found: also the
 * applications, which the relays of a repository that has moved may lack.
 */
export function subscribeRepoItems(
  coordinates$: Observable<readonly RepoCoordinate[]>,
  group: LiveRelayGroup,
): Observable<NostrEvent> {
  const chunks$ = coordinates$.pipe(
    mergeMap((coordinates) => [...coordinates.toSorted().map(itemRootsChunk), ...repoAppChunks(coordinates)]),
  );
  return followItems(group, chunks$, GIT_ROOT_KINDS, relayCurationModeSetting.value === "outbox");
}

export interface RepoActivityInput {
  /** The repository as each of its maintainers announces it. */
  coords: readonly RepoCoordinate[];
  roleHistory?: RoleHistory;
}

/**
 * The same for all that repository pages show: stars, zaps, applications and CI runs come along unless `skipMeta` is
 * set, and the pull requests that others are stacked on. The progress is about which items there are.
 */
export function subscribeRepoActivity(
  input$: Observable<RepoActivityInput>,
  group: LiveRelayGroup,
  skipMeta = false,
  progress?: RelayProgress,
): Observable<NostrEvent> {
  const queries = mergeMap(({ coords }: RepoActivityInput) => {
    const items = coords.toSorted().map(itemRootsChunk);
    if (skipMeta) return items;
    return [...items, ...coords.map(repoMetaChunk), ...repoAppChunks(coords)];
  });
  const chunks$ = input$.pipe(
    connect((inputs$) => merge(inputs$.pipe(queries), inputs$.pipe(stackParentQueries))),
  );
  const asksAuthors = !skipMeta && relayCurationModeSetting.value === "outbox";
  const kinds = skipMeta ? GIT_ROOT_KINDS : [...GIT_ROOT_KINDS, ...REPO_META_KINDS];
  return followItems(group, chunks$, kinds, asksAuthors, progress);
}

/** Pull requests come in bursts, and each may bring another commit to look for. */
const STACKS_GATHERED_MS = 250;

/** Asks for the pull requests whose tip is a commit that another one branched off at. */
function stackParentQueries(inputs$: Observable<RepoActivityInput>): Observable<AdditiveFilterChunk> {
  return inputs$.pipe(
    distinctUntilChanged(
      (a, b) =>
        sameStringSet(a.coords, b.coords) && roleHistoryKey(a.roleHistory) === roleHistoryKey(b.roleHistory),
    ),
    switchMap(({ coords, roleHistory }) => {
      if (coords.length === 0) return EMPTY;
      const judge = judgeOfCode({ roleHistory });
      return eventStore.timeline({ kinds: [PR_KIND, PR_UPDATE_KIND], "#a": [...coords] }).pipe(
        auditTime(STACKS_GATHERED_MS),
        mergeMap((events) => {
          const mergeBases = sortedUnique(getPrMergeBases(events, coords, judge).values());
          return mergeBases.flatMap((base) =>
            coords.flatMap((coordinate) => stackParentChunk(coordinate, base)),
          );
        }),
      );
    }),
  );
}

function stackParentChunk(coordinate: RepoCoordinate, mergeBase: string): AdditiveFilterChunk[] {
  const parents = prUpdatesByMergeBaseFilter([coordinate], [mergeBase]);
  return parents ? [{ key: `${coordinate}|${mergeBase}`, filters: [parents], deltaSafe: true }] : [];
}

/**
 * Sends the chunks to the relays of the group, and loads the activity of every item they find. What the device holds
 * of these kinds comes first.
 */
function followItems(
  group: LiveRelayGroup,
  chunks$: Observable<AdditiveFilterChunk>,
  kinds: number[],
  asksAuthors: boolean,
  progress?: RelayProgress,
): Observable<NostrEvent> {
  return defer(() => {
    const feed$ = new Subject<ItemActivityFeed>();
    let feed: ItemActivityFeed | undefined;
    const coordinates = new Set<RepoCoordinate>();
    const items = new Set<string>();
    const relays = new Set<string>();

    const relayUrls = observeRelayGroupUrls(group).pipe(
      tap((urls) => {
        const joining = urls.filter((url) => !relays.has(url));
        for (const url of joining) relays.add(url);
        for (const item of items) feed?.load(item, joining);
      }),
    );
    const additions$ = new Subject<AdditiveFilterChunk>();
    let deviceReads = 0;
    // What else there is to ask waits for the items: a relay that answered before would seem to have none.
    const afterItems: AdditiveFilterChunk[] = [];
    const sendAfterItems = () => {
      if (deviceReads > 0) return;
      for (const chunk of afterItems.splice(0)) additions$.next(chunk);
    };
    // The device's copies come first: they show at once, and the relays' need no second check of their signatures.
    const fromDevice = chunks$.pipe(
      mergeMap((chunk) => {
        const joining = repoCoordinatesIn(chunk.filters.flatMap((filter) => filter["#a"] ?? [])).filter(
          (coordinate) => !coordinates.has(coordinate),
        );
        for (const coordinate of joining) coordinates.add(coordinate);
        if (!feed && joining[0]) {
          feed = activityFeedOf(joining[0]);
          feed$.next(feed);
        }
        if (joining.length === 0) {
          afterItems.push(chunk);
          sendAfterItems();
          return EMPTY;
        }
        deviceReads += 1;
        return concat(
          readDevice(joining.map((coordinate) => ({ kinds, "#a": [coordinate] }))),
          defer(() => {
            deviceReads -= 1;
            additions$.next(chunk);
            sendAfterItems();
            return EMPTY;
          }),
        );
      }),
    );
    const fromRelays = resilientAdditiveSubscription(
      relayPool,
      additions$.pipe(
        take(1), // before that, relays would have nothing to answer
        switchMap(() => relayUrls),
      ),
      { initial: [], additions$ },
      {
        progress,
        retryCount: Number.POSITIVE_INFINITY,
        besideCrowd: whatMayCount,
      },
    );
    const newItems = merge(fromRelays, fromDevice).pipe(
      filter((event) => {
        const isItem = GIT_ROOT_KINDS.includes(event.kind);
        // A mention of the repository doesn't make it one of its items.
        if (isItem && !referencesAnyRepo(event, coordinates)) return false;
        return eventStore.add(event) !== null && isItem && !items.has(event.id);
      }),
      tap(({ id }) => {
        items.add(id);
        feed?.load(id, relays);
      }),
    );

    const authorRelays = new Set<string>();
    const inboxes = new Map<string, Observable<string[]>>();
    function inboxesOf(author: string): Observable<string[]> {
      const known = inboxes.get(author);
      if (known) return known;
      const isConnected = (url: string) => relayPool.relays.get(url)?.connected ?? false;
      const found = findMailboxes(author).pipe(
        map((mailboxes) => {
          const chosen = mailboxes.inboxes
            .sort((a, b) => Number(isConnected(b)) - Number(isConnected(a)))
            .slice(0, AUTHOR_INBOX_RELAYS_PER_ROOT)
            .filter(
              (url) => isConnected(url) || authorRelays.has(url) || authorRelays.size < MAX_AUTHOR_RELAYS,
            );
          for (const url of chosen) authorRelays.add(url);
          return chosen;
        }),
        shareReplay({ bufferSize: 1, refCount: true }),
      );
      inboxes.set(author, found);
      return found;
    }
    const loading = newItems.pipe(
      mergeMap(({ id, pubkey }) =>
        asksAuthors ? inboxesOf(pubkey).pipe(tap((urls) => feed?.load(id, urls))) : EMPTY,
      ),
      ignoreElements(),
    );
    return merge(feed$.pipe(switchMap(({ events$ }) => events$)), loading);
  });
}
