import type { NostrEvent } from "applesauce-core/helpers/event";
import { useEffect } from "react";
import { merge } from "rxjs";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { deletionTombstones } from "@/nostr/event-store";
import { keysOnTheirWay } from "../composer/texts-on-their-way";
import { replyDraftScope } from "./draft-scopes";
import {
  draftKey,
  moveDraft,
  readDraftEntry,
  subscribeWrittenDraftKeys,
  writtenDraftKeys,
} from "./draft-store";
import type { Draft } from "./use-draft";

/** For the field of an answer: the draft remembers which comment it is about, which may be gone when it is looked for. */
export function useAnsweredComment(
  { hasDraft, draft, update }: Draft,
  comment: NostrEvent | undefined,
  itemId: string,
): void {
  const isNamed = draft.answered !== undefined;
  useEffect(() => {
    if (comment && comment.id !== itemId && hasDraft && !isNamed)
      update("answered", { id: comment.id, author: comment.pubkey, itemId });
  }, [comment, itemId, hasDraft, isNamed, update]);
}

/** What somebody was answering to a comment that is deleted goes on at the end of the discussion, where it is seen. */
export function useAnswersToDeleted(itemId: string): void {
  const pubkey = useActivePubkey();
  useEffect(() => {
    const move = () => {
      for (const key of writtenDraftKeys()) {
        const { answered } = readDraftEntry(key).draft;
        if (
          answered?.itemId === itemId &&
          key === draftKey(pubkey, replyDraftScope(answered.id)) &&
          !keysOnTheirWay.value.has(key) &&
          deletionTombstones.isDeletedByAuthor(answered.id, answered.author)
        )
          moveDraft(key, draftKey(pubkey, replyDraftScope(itemId)));
      }
    };
    const changes = merge(keysOnTheirWay, deletionTombstones.deleted$).subscribe(move);
    const stopListening = subscribeWrittenDraftKeys(move); // a discarded answer may be wanted after all
    return () => {
      changes.unsubscribe();
      stopListening();
    };
  }, [itemId, pubkey]);
}
