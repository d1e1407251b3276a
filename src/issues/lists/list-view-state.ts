import { useCallback, useSyncExternalStore } from "react";
import type { ListSortOption } from "@/events/app-data/preferences-event";
import type { ItemStatus } from "@/events/threads/current-item-state";
import type { ItemFilters } from "./filter-items";

export type ItemListName = "issues" | "prs";

/** How somebody looks at a list, for as long as the page is open: it is as they left it when they come back. */
export interface RepoListViewState extends ItemFilters {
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

const states = new Map<string, RepoListViewState>();
const listeners = new Set<() => void>();

function change(key: string, state: RepoListViewState | undefined): void {
  if (state) states.set(key, state);
  else states.delete(key);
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

/** All copies of one repository share their lists. */
export function useRepoListState(componentId: string, list: ItemListName): RepoListView {
  const key = `${list}:${componentId}`;
  const state = useSyncExternalStore(subscribe, () => states.get(key) ?? DEFAULTS[list]);
  const update = useCallback(
    (changes: Partial<RepoListViewState>) =>
      change(key, { ...(states.get(key) ?? DEFAULTS[list]), ...changes }),
    [key, list],
  );
  const reset = useCallback(() => change(key, undefined), [key]);
  return { state, update, reset };
}
