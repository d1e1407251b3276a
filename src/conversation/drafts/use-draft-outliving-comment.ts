import type { NostrEvent } from "applesauce-core/helpers/event";
import { useEffect } from "react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { deletionTombstones } from "@/nostr/event-store";
import { replyDraftScope } from "./draft-scopes";
import { draftKey, moveDraft } from "./draft-store";

/**
 * For the field of an answer. When the comment is taken back while somebody answers it, and the field goes with it, what
 * they wrote goes on at the end of the discussion.
 */
export function useDraftOutlivingComment(comment: NostrEvent | undefined, root: NostrEvent): void {
  const pubkey = useActivePubkey();
  useEffect(() => {
    const keyOf = ({ id }: NostrEvent) => draftKey(pubkey, replyDraftScope(id));
    return () => {
      if (comment && deletionTombstones.check(comment)) moveDraft(keyOf(comment), keyOf(root));
    };
  }, [comment, root, pubkey]);
}
