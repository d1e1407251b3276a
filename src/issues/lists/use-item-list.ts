import { useDeferredValue, useEffect, useMemo } from "react";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { knownItems, type ListReading } from "@/nostr/subscriptions/relay-progress";
import { useRepoContext } from "@/repo/repo-context";
import {
  type FilterChoices,
  filterChoicesOf,
  filterItems,
  hasActiveFilters,
  type ShownItems,
} from "./filter-items";
import {
  DEFAULT_STATUS_FILTERS,
  type ItemListName,
  type RepoListView,
  useRepoListState,
} from "./list-view-state";
import { prepareSearch } from "./search-items";
import { type ListSorting, useListSorting } from "./use-list-sorting";

interface ItemList<Item extends ItemSummary> {
  readonly view: RepoListView;
  readonly sorting: ListSorting;
  readonly choices: FilterChoices;
  /** Undefined as long as nothing is known. */
  readonly shown: ShownItems<Item> | undefined;
  readonly isFiltered: boolean;
}

const NOTHING: readonly never[] = [];

/** A list of the repository as the person wants to see it. Letters show as they are typed; the list follows. */
export function useItemList<Item extends ItemSummary>(
  list: ItemListName,
  known: ListReading<Item>,
): ItemList<Item> {
  const items = knownItems(known);
  const { repo } = useRepoContext();
  const view = useRepoListState(repo, list);
  const sorting = useListSorting(view);
  const filters = useDeferredValue(view.state);
  const { sort } = sorting;
  useEffect(() => {
    const leaving = new AbortController();
    prepareSearch(items ?? NOTHING, leaving.signal).catch(() => {}); // then the first letter takes a little longer
    return () => leaving.abort();
  }, [items]);
  const choices = useMemo(() => filterChoicesOf(items ?? NOTHING, repo), [items, repo]);
  const shown = useMemo(() => items && filterItems(items, repo, filters, sort), [items, repo, filters, sort]);
  return {
    view,
    sorting,
    choices,
    shown,
    isFiltered: hasActiveFilters(filters, DEFAULT_STATUS_FILTERS[list]),
  };
}
