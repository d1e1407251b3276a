import type { NostrEvent } from "applesauce-core/helpers/event";
import { useCallback, useEffect, useMemo, useSyncExternalStore } from "react";
import { from, pairwise, switchMap } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { accountsRestored } from "@/identity/accounts/saved-accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { discardWithUndo } from "./discard-with-undo";
import {
  clearDraft,
  type DraftRecord,
  draftKey,
  draftScopesAbout,
  isBlankDraft,
  moveDraft,
  readDraftEntry,
  subscribeDrafts,
  subscribeWrittenDraftKeys,
  writeDraft,
  writtenDraftKeys,
} from "./draft-store";

export interface Draft {
  /** Changes with the scope and the account: give it to the composer as its key. */
  key: string;
  draft: DraftRecord;
  update: <Field extends keyof DraftRecord>(
    field: Field,
    value: DraftRecord[Field] | ((current: DraftRecord[Field]) => DraftRecord[Field]),
  ) => void;
  /**
   * Removes the text that it came with, whoever is signed in by then: take it along when the text is sent. What was
   * written since stays.
   */
  clear: () => void;
  /** For people who don't want it any more. They can change their mind for a while: `onUndo` hears of that. */
  discard: (onUndo?: () => void) => void;
  /** Whether there are words in it. */
  hasDraft: boolean;
  /** Whether it outlives the page; see `DraftSaveWarning`. */
  saved: boolean;
}

/** What somebody wrote on the open page before they signed in is theirs, wherever they pressed to do so. */
function takeAlongAtSignIn(findScopes: () => readonly string[]): () => void {
  const signIns = from(accountsRestored).pipe(
    switchMap(() => accounts.active$),
    pairwise(),
  );
  const taking = signIns.subscribe(([before, account]) => {
    if (before || !account) return;
    for (const scope of findScopes()) moveDraft(draftKey(undefined, scope), draftKey(account.pubkey, scope));
  });
  return () => taking.unsubscribe();
}

/** For the page of an item: some of what was begun there has no field now, since a file or a thread is closed. */
export function useTextsTakenAlong(subject: string): void {
  useEffect(() => takeAlongAtSignIn(() => draftScopesAbout(undefined, subject)), [subject]);
}

/**
 * What the active account is writing in this place. Every change is kept at once. An answer remembers which comment on the
 * item it is about, since that may be gone when it is looked for. It does so from its first letter on: whichever window named
 * the comment later would bring back the text as it was then.
 */
export function useDraft(scope: string, comment?: NostrEvent, itemId?: string): Draft {
  const key = draftKey(useActivePubkey(), scope);
  useEffect(() => takeAlongAtSignIn(() => [scope]), [scope]);
  const entry = useSyncExternalStore(subscribeDrafts, () => readDraftEntry(key));
  const update: Draft["update"] = useCallback(
    (field, value) => {
      const { draft } = readDraftEntry(key); // several changes may come before the next picture
      const answered =
        comment && itemId !== undefined && comment.id !== itemId
          ? { id: comment.id, author: comment.pubkey, itemId }
          : draft.answered;
      const changed = typeof value === "function" ? value(draft[field]) : value;
      writeDraft(key, { ...draft, answered, [field]: changed });
    },
    [key, comment, itemId],
  );
  const { draft, saved } = entry;
  const clear = useCallback(() => clearDraft(draft), [draft]);
  const discard = useCallback((onUndo?: () => void) => discardWithUndo(key, onUndo), [key]);
  return { key, draft, update, clear, discard, hasDraft: !isBlankDraft(draft), saved };
}

/** The scopes beginning so in which the active account has left words, in text order. */
export function useDraftScopes(prefix: string | undefined): readonly string[] {
  const ownKeys = draftKey(useActivePubkey(), "");
  const list = useSyncExternalStore(subscribeWrittenDraftKeys, () =>
    prefix === undefined
      ? "[]"
      : JSON.stringify(
          [...writtenDraftKeys()]
            .filter((key) => key.startsWith(ownKeys + prefix))
            .map((key) => key.slice(ownKeys.length))
            .sort(),
        ),
  );
  return useMemo((): string[] => JSON.parse(list), [list]);
}

/** Whether the active account has left words in any of these places. */
export function useHasAnyDraft(scopes: readonly string[]): boolean {
  const pubkey = useActivePubkey();
  return useSyncExternalStore(subscribeWrittenDraftKeys, () => {
    const written = writtenDraftKeys();
    return written.size > 0 && scopes.some((scope) => written.has(draftKey(pubkey, scope)));
  });
}
