/*
 * Decides in which order a list stands and saves the account's default. A choice made on this page
 * comes first, then the saved preference, then the built-in default. Saving and retrying both go
 * through start, which records its course in lastSave; pending and error are derived from that
 * record.
 */
import { useRef, useState } from "react";
import {
  AppPreferencesEvent,
  DEFAULT_LIST_SORT,
  type ListSortOption,
  PREFERENCES_D_TAG,
} from "@/events/app-data/preferences-event";
import { PREFERENCES_KIND } from "@/events/event-kinds";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import type { RepoListView } from "./list-view-state";
import { saveDefaultSort } from "./save-default-sort";

/** In which order a list stands, and the account's own default. */
export interface ListSorting {
  readonly sort: ListSortOption;
  readonly defaultSort: ListSortOption;
  readonly setSort: (sort: ListSortOption) => void;
  readonly makeDefault: () => void;
  /** Repeats the save that failed. */
  readonly retry: () => void;
  readonly pending: boolean;
  readonly error: string | undefined;
  readonly signedIn: boolean;
}

/**
 * Without an error the save is still running; success removes the whole record.
 */
interface Save {
  readonly pubkey: string;
  readonly sort: ListSortOption;
  readonly error?: string;
}

/**
 * An event that can't be read doesn't break the list: it gets the built-in order, and the message
 * is shown as the error.
 */
function readDefaultSort(event: ReturnType<typeof useReplaceableEvent>): {
  sort: ListSortOption;
  error?: string;
} {
  if (!event) return { sort: DEFAULT_LIST_SORT };
  try {
    return { sort: new AppPreferencesEvent(event).listSort };
  } catch (error) {
    const message = messageOf(error, "Could not read saved sorting.");
    return { sort: DEFAULT_LIST_SORT, error: message };
  }
}

export function useListSorting({ state, update }: RepoListView): ListSorting {
  const pubkey = useActivePubkey();
  const saved = readDefaultSort(useReplaceableEvent(PREFERENCES_KIND, pubkey, PREFERENCES_D_TAG));
  // Choices made while signed out have a key of their own and don't carry over to an account.
  const accountKey = pubkey ?? "guest";
  const sort = state.sortByAccount[accountKey] ?? saved.sort;
  const [lastSave, setLastSave] = useState<Save>();
  // A ref changes at once, while state keeps its old value until the next render; a quick second
  // click would slip through.
  const running = useRef<string>(undefined);
  // After a switch of accounts, the save of the other one is neither pending nor failed here.
  const save = lastSave?.pubkey === pubkey ? lastSave : undefined;

  const start = async (wanted: ListSortOption) => {
    const account = accounts.active;
    if (!account || running.current === account.pubkey) return;
    running.current = account.pubkey;
    setLastSave({ pubkey: account.pubkey, sort: wanted });
    try {
      await saveDefaultSort(account, wanted);
      setLastSave(undefined);
    } catch (failure) {
      const error = messageOf(failure, "Could not save sorting.");
      setLastSave({ pubkey: account.pubkey, sort: wanted, error });
    } finally {
      running.current = undefined;
    }
  };
  return {
    sort,
    defaultSort: saved.sort,
    // The record is copied because update merges the top level only; the choices of other accounts
    // would be lost.
    setSort: (option) => update({ sortByAccount: { ...state.sortByAccount, [accountKey]: option } }),
    makeDefault: () => void start(sort),
    // Repeats the order that failed, even if the list has been sorted differently since.
    retry: () => void start(save?.sort ?? saved.sort),
    pending: save !== undefined && save.error === undefined,
    error: save ? save.error : saved.error,
    signedIn: pubkey !== undefined,
  };
}
