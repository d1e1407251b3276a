import { useMemo, useSyncExternalStore } from "react";
import { forgetWithAccess } from "@/device/private-memory";
import type { ListSortOption } from "@/events/app-data/preferences-event";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { ItemStatus } from "@/events/threads/current-item-state";
import type { ItemFilters } from "./filter-items";

export type ItemListName = "issues" | "prs";

/** How somebody looks at a list, for as long as the page is open: it is as they left it when they come back. */
interface RepoListViewState extends ItemFilters {
  /** By account. */
  readonly sortByAccount: Readonly<Record<string, ListSortOption>>;
}

export const DEFAULT_STATUS_FILTERS: Record<ItemListName, readonly ItemStatus[]> = {
  issues: ["open"],
  prs: ["open", "draft"],
};

function defaultsOf(list: ItemListName): RepoListViewState {
  return {
    statusFilter: DEFAULT_STATUS_FILTERS[list],
    labelFilter: [],
    searchQuery: "",
    typeFilter: [],
    sortByAccount: {},
  };
}

const DEFAULTS: Record<ItemListName, RepoListViewState> = {
  issues: defaultsOf("issues"),
  prs: defaultsOf("prs"),
};

/** By list and coordinate of the repository; the same one for all its copies. */
const states = new Map<string, RepoListViewState>();
const listeners = new Set<() => void>();
forgetWithAccess(() => states.clear());

function change(keys: readonly string[], state: RepoListViewState | undefined): void {
  for (const key of keys) {
    if (state) states.set(key, state);
    else states.delete(key);
  }
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export interface RepoListView {
  readonly state: RepoListViewState;
  readonly update: (changes: Partial<RepoListViewState>) => void;
  readonly reset: () => void;
}

/**
 * All copies of one repository share their lists. Some of them may become known only while somebody is typing: that
 * changes nothing for the copy that is open.
 */
export function useRepoListState(
  repo: Pick<RepositoryView, "selectedCoordinate" | "confirmedMaintainerCoordinates">,
  list: ItemListName,
): RepoListView {
  const { selectedCoordinate, confirmedMaintainerCoordinates } = repo;
  const { read, update, reset } = useMemo(() => {
    const copies = [selectedCoordinate, ...confirmedMaintainerCoordinates];
    const keys = copies.map((coordinate) => `${list}:${coordinate}`);
    const read = () => keys.map((key) => states.get(key)).find(Boolean) ?? DEFAULTS[list];
    return {
      read,
      update: (changes: Partial<RepoListViewState>) => change(keys, { ...read(), ...changes }),
      reset: () => change(keys, undefined),
    };
  }, [selectedCoordinate, confirmedMaintainerCoordinates, list]);
  return { state: useSyncExternalStore(subscribe, read), update, reset };
}
