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
