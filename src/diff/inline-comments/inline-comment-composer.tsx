import type { NostrEvent } from "applesauce-core/helpers/event";
import { useState } from "react";
import { first } from "rxjs";
import { postCommentAction, postInlineReviewCommentAction } from "@/conversation/actions/comment-actions";
import { WritingForm } from "@/conversation/composer/writing-form";
import {
  type InlineDraftLocation,
  inlineDraftKey,
  replyDraftScope,
} from "@/conversation/drafts/draft-scopes";
import { clearDraft, type DraftRecord, draftKey, moveDraft } from "@/conversation/drafts/draft-store";
import { useDraft } from "@/conversation/drafts/use-draft";
import { accounts } from "@/identity/accounts/accounts";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { Button } from "@/ui/controls/button";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";
import type { DiffComments } from "./diff-comments";

interface InlineCommentComposerProps {
  discussion: DiffComments;
  location: InlineDraftLocation;
  /** The comment that is answered; without it the text begins a thread, or adds to it. */
  replyTo: NostrEvent | undefined;
  autoFocus: boolean;
  onSubmitted: (wasReply: boolean) => void;
  onCancel: () => void;
}

export function InlineCommentComposer(props: InlineCommentComposerProps) {
  const { discussion, location, replyTo, autoFocus, onSubmitted, onCancel } = props;
  const { parentEvent, relayHint } = discussion;
  const { rootEvent, repoCoords, priorityPubkeys } = discussion.thread;
  const pubkey = useActivePubkey();
  const scope = replyTo
    ? replyDraftScope(replyTo.id)
    : inlineDraftKey(rootEvent.id, parentEvent.id, location);
  const draft = useDraft(scope);
  const { openAuthModal } = useAuthModal();
  const { toast } = useRecoveryToast();
  const [isPosting, setPosting] = useState(false);

  const post = async (sent: DraftRecord) => {
    setPosting(true);
    const text = sent.body.trim();
    try {
      await (replyTo
        ? actionRunner.run(postCommentAction, replyTo, text, rootEvent)
        : actionRunner.run(postInlineReviewCommentAction, rootEvent, parentEvent, text, {
            ...location,
            repoCoords,
            relayHint,
          }));
      clearDraft(sent);
      toast({ title: "Comment posted" });
      onSubmitted(replyTo !== undefined);
    } catch (error) {
      toast({
        title: "Failed to post comment",
        description: (error instanceof Error && error.message) || "Unknown error",
        variant: "destructive",
        recovery: { action: () => post(sent) },
      });
    } finally {
      setPosting(false);
    }
  };
  const send = () => {
    if (pubkey !== undefined) return void post(draft.draft);
    // As soon as they are signed in, the text is theirs: it may still be refused.
    accounts.active$
      .pipe(first((account) => account !== undefined))
      .subscribe((account) => moveDraft(draft.key, draftKey(account.pubkey, scope)));
    openAuthModal("landing", () => void post(draft.draft));
  };
  return (
    <WritingForm
      label="Comment on these lines"
      placeholder="Leave a comment..."
      draft={draft}
      autoFocus={autoFocus}
      isSending={isPosting}
      onSend={send}
      priorityPubkeys={priorityPubkeys}
      buttons={({ isReady, isBusy }) => (
        <>
          <Button
            variant="ghost"
            disabled={isBusy}
            onClick={() => {
              draft.clear();
              onCancel();
            }}
          >
            {draft.hasDraft ? "Discard" : "Cancel"}
          </Button>
          <Button type="submit" busy={isPosting} disabled={!isReady}>
            {isPosting ? "Posting…" : "Comment"}
          </Button>
        </>
      )}
    />
  );
}
