/*
 * Decides which items a list shows, in which order, and what there is to filter by. One table says
 * for each filter how an item passes it and when it counts as changed; filterItems and
 * hasActiveFilters both go through that table. filterItems filters and sorts, searches what is
 * left, puts items named by their id in front, and at last parts the result by repository. Nothing
 * here keeps state between calls.
 */
import type { ListSortOption } from "@/events/app-data/preferences-event";
import { listSortComparator } from "@/events/app-data/preferences-event";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { ItemStatus, ItemSummary, PatchPrSummary } from "@/events/threads/current-item-state";
import { sameStringSet, sortedUnique, unique } from "@/lib/sets";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { matchesEventReference } from "@/links/event-reference";
import { searchItems } from "./search-items";

/** What people chose to see; an empty list leaves out nothing. */
export interface ItemFilters {
  readonly statusFilter: readonly ItemStatus[];
  readonly labelFilter: readonly string[];
  readonly authorFilter?: string | undefined;
  readonly searchQuery: string;
  readonly typeFilter: readonly string[];
  /** Empty for what names no branch. */
  readonly targetBranchFilter?: string | undefined;
}

type Item = ItemSummary & Partial<Pick<PatchPrSummary, "itemType" | "targetBranch">>;

export interface ShownItems<Shown extends Item> {
  /** Sent to this repository. */
  readonly accepted: readonly Shown[];
  /** Sent to other maintainers' copies only. */
  readonly unconfirmed: readonly Shown[];
  /** How many are shown for their number though the filters leave them out. */
  readonly outsideFilters: number;
}

interface Filter {
  passes(item: Item, filters: ItemFilters): boolean;
  /** Whether somebody has chosen something other than what the list begins with. */
  isChanged(filters: ItemFilters, defaultStatuses: readonly ItemStatus[]): boolean;
}

/**
 * Keyed by every field of ItemFilters, so a new filter does not compile until it has an entry
 * here.
 */
const FILTERS: Readonly<Record<keyof ItemFilters, Filter>> = {
  statusFilter: {
    passes: ({ status }, { statusFilter }) => statusFilter.length === 0 || statusFilter.includes(status),
    // Measured against what the list begins with, not against empty: clearing the statuses is a
    // change too where the list begins with some.
    isChanged: ({ statusFilter }, defaultStatuses) => !sameStringSet(statusFilter, defaultStatuses),
  },
  typeFilter: {
    // An item without a type counts as an empty string, so it drops out as soon as types are
    // chosen that do not include that.
    passes: ({ itemType = "" }, { typeFilter }) => typeFilter.length === 0 || typeFilter.includes(itemType),
    isChanged: ({ typeFilter }) => typeFilter.length > 0,
  },
  labelFilter: {
    passes: ({ labels }, { labelFilter }) =>
      labelFilter.length === 0 || labels.some((label) => labelFilter.includes(label)),
    isChanged: ({ labelFilter }) => labelFilter.length > 0,
  },
  authorFilter: {
    // Without a chosen author the default is the item's own pubkey, which equals itself, so
    // everybody passes.
    passes: ({ pubkey }, { authorFilter = pubkey }) => pubkey === authorFilter,
    isChanged: ({ authorFilter }) => authorFilter !== undefined,
  },
  targetBranchFilter: {
    // Undefined lets each item pass, as its own branch becomes the default. An empty string is a
    // real choice and leaves only items without a branch.
    passes: ({ targetBranch = "" }, { targetBranchFilter = targetBranch }) =>
      targetBranch === targetBranchFilter,
    isChanged: ({ targetBranchFilter }) => targetBranchFilter !== undefined,
  },
  searchQuery: {
    passes: () => true, // the search itself finds them, and puts the best first
    isChanged: ({ searchQuery }) => searchQuery.trim() !== "",
  },
};

const passes = (item: Item, filters: ItemFilters) =>
  Object.values(FILTERS).every((filter) => filter.passes(item, filters));

export function hasActiveFilters(filters: ItemFilters, defaultStatuses: readonly ItemStatus[]): boolean {
  return Object.values(FILTERS).some((filter) => filter.isChanged(filters, defaultStatuses));
}

/** What the list shows. Who types an item's number finds it whatever the filters say. */
export function filterItems<Shown extends Item>(
  items: readonly Shown[],
  repo: RepositoryView,
  filters: ItemFilters,
  sort: ListSortOption,
): ShownItems<Shown> {
  const { searchQuery } = filters;
  const author = pubkeyFromIdentifier(searchQuery);
  const isReferred = matchesEventReference(searchQuery);
  // filter makes a new array, so sorting in place does not disturb the caller's items. The search
  // gets them already in the chosen order.
  const filtered = items.filter((item) => passes(item, filters)).sort(listSortComparator(sort));
  // A query that is somebody's identifier is not searched as text: it narrows the filtered items
  // to that author's and keeps their order.
  const found =
    author === undefined
      ? searchItems(filtered, searchQuery)
      : filtered.filter(({ pubkey }) => pubkey === author);
  // Taken from all items rather than the filtered ones, so a closed item turns up for its number
  // while only open ones are chosen. These stand in the order of the given items, not in the
  // chosen one.
  const referred = items.filter(({ id }) => isReferred(id));
  // Items named by the query are taken out of the search results, or one found both ways would be
  // listed twice.
  const shown = [...referred, ...found.filter(({ id }) => !isReferred(id))];
  // Each shown item lands in exactly one of the two lists, and both keep the order. The count
  // covers referred items of either list: for #cc3 with only open chosen, the closed cc3 is
  // accepted and makes 1 outside.
  return {
    accepted: shown.filter(({ repoCoords }) => coordinatesBelongToRepo(repoCoords, repo)),
    unconfirmed: shown.filter(({ repoCoords }) => !coordinatesBelongToRepo(repoCoords, repo)),
    outsideFilters: referred.filter((item) => !passes(item, filters)).length,
  };
}

/** Whether the results stand in the order of the search rather than in the chosen one. */
export function isTextSearch(searchQuery: string): boolean {
  return searchQuery.trim() !== "" && pubkeyFromIdentifier(searchQuery) === undefined;
}

export type StatusCounts = Readonly<Record<ItemStatus, number>>;

/** What there is to filter by. */
export interface FilterChoices {
  readonly counts: StatusCounts;
  readonly unconfirmedCounts: StatusCounts;
  readonly labels: readonly string[];
  readonly authors: readonly string[];
  readonly targetBranches: readonly string[];
}

export function filterChoicesOf(items: readonly Item[], repo: RepositoryView): FilterChoices {
  const none = { open: 0, draft: 0, resolved: 0, closed: 0, deleted: 0 };
  // Two copies, as the loop below counts in place; one shared object would mix both sums.
  const [counts, unconfirmedCounts] = [{ ...none }, { ...none }];
  // Each item is counted once, under its status, on the side where it would be shown. The filters
  // play no part in this.
  for (const { status, repoCoords } of items)
    (coordinatesBelongToRepo(repoCoords, repo) ? counts : unconfirmedCounts)[status]++;
  // A missing or empty branch becomes an empty array, which flatMap drops, so no blank branch is
  // offered.
  return {
    counts,
    unconfirmedCounts,
    labels: sortedUnique(items.flatMap(({ labels }) => labels)),
    authors: unique(items.map(({ pubkey }) => pubkey)),
    targetBranches: sortedUnique(items.flatMap(({ targetBranch }) => targetBranch || [])),
  };
}
