import type { IEventStore, Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import {
  combineLatest,
  distinctUntilChanged,
  filter,
  first,
  map,
  merge,
  Observable,
  of,
  startWith,
  switchMap,
} from "rxjs";
import { referencesAnyRepo } from "@/events/authority/repository-coordinates";
import { type RoleHistory, roleHistoryKey } from "@/events/authority/role-history";
import { judgeOf, judgeOfCode } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import {
  COVER_NOTE_KIND,
  DELETION_KIND,
  ISSUE_KIND,
  PATCH_PR_KINDS,
  PR_UPDATE_KIND,
  STATUS_KINDS,
} from "@/events/event-kinds";
import { type ItemEventLists, isItem, itemsOf } from "@/events/items/item-events";
import {
  type ItemSummary,
  type PatchPrSummary,
  summarizeItem,
  summarizeItems,
  summarizePatchPrItems,
} from "@/events/threads/current-item-state";
import { workInSlices } from "@/lib/hand-back-thread";
import { sameStringList } from "@/lib/sets";
import { missingEvent } from "@/nostr/loaders/missing-event";
import { isItemUnread, itemsRead$ } from "@/nostr/loaders/unread-items";
import { deletionsBy } from "../finding/deletions-by-author";
import { synchronous } from "../synchronous-store";
import { itemEventIndex, storedItemEvents } from "./item-event-index";
import { repositoryOfItem } from "./item-repository";

// The event store never holds what its author deleted, so the lists need no deletions.

const CHANGES_GATHERED_MS = 100;
const SUMMARIZED_AT_ONCE = 50;

/** What is known of the items of a repository. */
export interface ListedItems<Summary> {
  readonly items: readonly Summary[];
  /** There are more, whose statuses aren't known yet. */
  readonly isGrowing: boolean;
}

/**
 * The items of a repository, most recently active first. Thousands of them may be loading at once: only those that
 * changed are summarised again, a few at a time so that the page stays responsive.
 */
function watchItems<Summary extends ItemSummary>(
  coordinates: readonly RepoCoordinate[],
  kinds: readonly number[],
  summarize: (roots: readonly NostrEvent[], related: ItemEventLists) => Summary[],
): Model<ListedItems<Summary>> {
  return (anyStore) =>
    new Observable((subscriber) => {
      const store = synchronous(anyStore);
      const wanted = new Set(coordinates);
      const roots = new Map<string, NostrEvent>();
      const summaries = new Map<string, Summary>();
      const outdated = new Set<string>();
      let latest: ListedItems<Summary> = { items: [], isGrowing: true };
      let nextRun: ReturnType<typeof setTimeout> | undefined;
      let isRunning = false;

      const belongs = (event: NostrEvent) =>
        kinds.includes(event.kind) && isItem(event) && referencesAnyRepo(event, wanted);
      function update(id: string) {
        outdated.add(id);
        if (!isRunning) nextRun ??= setTimeout(run, CHANGES_GATHERED_MS);
      }

      function* summarizeOutdated() {
        const ids = [...outdated];
        outdated.clear();
        while (ids.length > 0 && !subscriber.closed) {
          const batch = ids.splice(-SUMMARIZED_AT_ONCE);
          for (const id of batch) if (!roots.has(id)) summaries.delete(id);
          const readable = batch.filter((id) => summaries.has(id) || !isItemUnread(id));
          const present = readable.flatMap((id) => roots.get(id) ?? []);
          for (const summary of summarize(
            present,
            storedItemEvents(
              store,
              present.map(({ id }) => id),
            ),
          ))
            if (roots.has(summary.id)) summaries.set(summary.id, summary);
          yield;
        }
      }

      async function run() {
        nextRun = undefined;
        isRunning = true;
        await workInSlices(summarizeOutdated());
        isRunning = false;
        if (subscriber.closed) return;
        const items = [...summaries.values()].sort((a, b) => b.lastActivityAt - a.lastActivityAt);
        latest = { items, isGrowing: [...roots.keys()].some((id) => !summaries.has(id)) };
        subscriber.next(latest);
        if (outdated.size > 0) nextRun = setTimeout(run, CHANGES_GATHERED_MS);
      }

      for (const event of store.getByFilters({ kinds: [...kinds] })) {
        if (!belongs(event)) continue;
        roots.set(event.id, event);
        outdated.add(event.id);
      }
      subscriber.add(
        store.insert$.subscribe((event) => {
          if (!belongs(event)) return;
          roots.set(event.id, event);
          update(event.id);
          if (latest.isGrowing || summaries.has(event.id)) return;
          // At once: relays that have told all must never seem to have told of nothing.
          latest = { ...latest, isGrowing: true };
          subscriber.next(latest);
        }),
      );
      subscriber.add(store.remove$.subscribe(({ id }) => roots.delete(id) && update(id)));
      const changed$ = merge(itemEventIndex(store).changed$, itemsRead$);
      subscriber.add(changed$.subscribe((id) => roots.has(id) && update(id)));
      subscriber.add(() => clearTimeout(nextRun));
      void run();
    });
}

/** The issues of a repository, which has one coordinate for each of its members. */
export function IssueListModel(
  coordinates: readonly RepoCoordinate[],
  roleHistory?: RoleHistory,
): Model<ListedItems<ItemSummary>> {
  const judge = judgeOf({ roleHistory });
  return watchItems(coordinates, [ISSUE_KIND], (roots, { essentials, comments, zaps }) =>
    summarizeItems(roots, essentials, comments, zaps, judge),
  );
}

/** Its pull requests and patches. */
export function PrListModel(
  coordinates: readonly RepoCoordinate[],
  roleHistory?: RoleHistory,
): Model<ListedItems<PatchPrSummary>> {
  const judge = judgeOf({ roleHistory });
  return watchItems(coordinates, PATCH_PR_KINDS, (roots, related) => {
    const { essentials, comments, zaps, prUpdateEvents } = related;
    return summarizePatchPrItems(roots, essentials, comments, zaps, judge, prUpdateEvents);
  });
}

function listKey(coordinates: readonly RepoCoordinate[], roleHistory?: RoleHistory): string {
  return `${coordinates.join()} ${roleHistoryKey(roleHistory)}`;
}
IssueListModel.getKey = listKey;
PrListModel.getKey = listKey;

/**
 * The status of one item, wherever it shows. Until its repository is known, what the item's author says of it counts.
 * The item may have been deleted, and be known only to the caller.
 */
export function ItemStatusModel(
  item: NostrEvent,
  deletionEvidence: Observable<readonly NostrEvent[]> = of([]),
): Model<ItemSummary> {
  return (store) => {
    const repo$ = repositoryOfItem(synchronous(store), item, undefined, deletionEvidence);
    const changed$ = itemEventIndex(synchronous(store)).changed$.pipe(
      filter((id) => id === item.id),
      startWith(item.id),
    );
    const deletions$ = deletionEvidence.pipe(
      map((evidence) => deletionsBy([item.pubkey], evidence).filter((event) => namesEvent(event, item.id))),
      distinctUntilChanged((a, b) => a.length === b.length),
    );
    return combineLatest([repo$, changed$, deletions$]).pipe(
      map(([repo, , deletions]) => {
        const { essentials } = storedItemEvents(synchronous(store), [item.id]);
        return summarizeItem(item, [...essentials, ...deletions], [], [], judgeOf(repo));
      }),
    );
  };
}
ItemStatusModel.getKey = (item: NostrEvent, deletionEvidence?: Observable<readonly NostrEvent[]>): string =>
  `${item.id} ${deletionEvidence ? "with deletions" : ""}`;

function namesEvent(deletion: NostrEvent, id: string): boolean {
  return deletion.kind === DELETION_KIND && deletion.tags.some((tag) => tag[0] === "e" && tag[1] === id);
}

const NO_IDS: ReadonlySet<string> = new Set();

/** What only counts when somebody says it who may, and by whose word. */
const JUDGES = new Map([
  ...STATUS_KINDS.map((kind) => [kind, judgeOf] as const),
  [COVER_NOTE_KIND, judgeOf],
  [PR_UPDATE_KIND, judgeOfCode],
]);

export function needsRight({ kind }: Pick<NostrEvent, "kind">): boolean {
  return JUDGES.has(kind);
}

/** Those statuses, notes and new versions of an item that are by somebody who may. */
function validChangesOf(
  item: NostrEvent,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Model<string[]> {
  return (store) => {
    const index = itemEventIndex(synchronous(store));
    const changed$ = index.changed$.pipe(
      filter((id) => id === item.id),
      startWith(item.id),
    );
    const repository$ = repositoryOfItem(synchronous(store), item, undefined, deletionEvidence);
    return combineLatest([repository$, changed$]).pipe(
      map(([repository]) =>
        Array.from(index.of(item.id)).flatMap((event) =>
          // A stranger's may name an item of their own besides: that one doesn't vouch for it.
          itemsOf(event)[0] === item.id && JUDGES.get(event.kind)?.(repository)(event, item) ? event.id : [],
        ),
      ),
    );
  };
}

/**
 * Those who speak of an item tell where it may lie, and whether it is private: no relay may be asked for it before. A page may
 * hear of their event sooner than the index does.
 */
function whoNames(id: string, store: IEventStore): Observable<NostrEvent[]> {
  const index = itemEventIndex(store);
  return index.changed$.pipe(
    filter((changed) => changed === id),
    startWith(id),
    map(() => [...index.of(id)]),
    first((events) => events.length > 0),
  );
}

/** The same of several items, which are looked for where they aren't at hand. */
export function ValidStatusEventIdsModel(
  itemIds: readonly string[],
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Model<ReadonlySet<string>> {
  return (store) => {
    if (itemIds.length === 0) return of(NO_IDS);
    const idsOfEach = itemIds.map((id) =>
      whoNames(id, synchronous(store)).pipe(
        switchMap((events) => store.event(missingEvent(id, events))),
        switchMap((item) => (item && isItem(item) ? validChangesOf(item, deletionEvidence)(store) : of([]))),
        startWith([]),
        distinctUntilChanged(sameStringList),
      ),
    );
    return combineLatest(idsOfEach).pipe(map((ids) => new Set(ids.flat())));
  };
}
ValidStatusEventIdsModel.getKey = (
  itemIds: readonly string[],
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): string => `${itemIds.join()} ${deletionEvidence ? "with deletions" : ""}`;
