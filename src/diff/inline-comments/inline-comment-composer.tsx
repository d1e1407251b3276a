/*
 * Lets the reader write one comment on diff lines and posts it, either as an answer to `replyTo`
 * or as a new inline comment at `location`. That choice settles both the scope the draft is kept
 * under and the action that publishes it. Posting runs through `sendOnce`; once the action has
 * succeeded the draft is cleared and the parent is told. If no account is active, the send is
 * handed to the sign-in step instead.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { postCommentAction, postInlineReviewCommentAction } from "@/conversation/actions/comment-actions";
import { textToSend } from "@/conversation/composer/text-to-send";
import { useSending } from "@/conversation/composer/use-sending";
import { WritingForm } from "@/conversation/composer/writing-form";
import {
  type InlineDraftLocation,
  inlineDraftKey,
  replyDraftScope,
} from "@/conversation/drafts/draft-scopes";
import { clearDraft } from "@/conversation/drafts/draft-store";
import { useDraft } from "@/conversation/drafts/use-draft";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import type { DiffComments } from "./diff-comments";

interface InlineCommentComposerProps {
  discussion: DiffComments;
  location: InlineDraftLocation;
  /** The comment that is answered; without it the text begins a thread, or adds to it. */
  replyTo: NostrEvent | undefined;
  autoFocus: boolean;
  /**
   * The thread takes this flag as its reason to stay: true after an answer, false after a new
   * comment, which closes the place it was written in.
   */
  onSubmitted: (wasReply: boolean) => void;
  onCancel: () => void;
  onUndoDiscard: (() => void) | undefined;
}

export function InlineCommentComposer(props: InlineCommentComposerProps) {
  const { discussion, location, replyTo, autoFocus, onSubmitted, onCancel, onUndoDiscard } = props;
  const { parentEvent, relayHint } = discussion;
  const { rootEvent, repoCoords, priorityPubkeys } = discussion.thread;
  const pubkey = useActivePubkey();
  // An answer's draft hangs on the answered comment alone, a new one's on root, parent and
  // location, so the two never share a text.
  const scope = replyTo
    ? replyDraftScope(replyTo.id)
    : inlineDraftKey(rootEvent.id, parentEvent.id, location);
  const draft = useDraft(scope, replyTo, rootEvent.id);
  const { isSending, sendOnce, isShown, signInToSend } = useSending(scope);

  const post = () =>
    sendOnce(async (sent, sentKey) => {
      const text = textToSend(sent.body);
      // A rejected action leaves the function here, before `clearDraft`, so the text is still
      // there for another attempt.
      await (replyTo
        ? actionRunner.run(postCommentAction, replyTo, text, rootEvent, repoCoords)
        : actionRunner.run(postInlineReviewCommentAction, rootEvent, parentEvent, text, {
            ...location,
            repoCoords,
            relayHint,
          }));
      clearDraft(sent);
      toast({ title: "Comment posted" });
      // While the post was on its way the field may have moved on to another draft, for example
      // after a change of account. Closing it then would take away what is being written now.
      if (isShown(sentKey)) onSubmitted(replyTo !== undefined);
    });
  const { run } = useAction(post, { unexplained: "Unknown error" });
  const sendAsAccount = () => void run("Failed to post comment");
  const send = () => (pubkey !== undefined ? sendAsAccount() : signInToSend(sendAsAccount));
  return (
    <WritingForm
      label="Comment on these lines"
      placeholder="Leave a comment..."
      draft={draft}
      autoFocus={autoFocus}
      isSending={isSending}
      onSend={send}
      priorityPubkeys={priorityPubkeys}
      buttons={({ isReady, isBusy }) => (
        <>
          <Button
            variant="ghost"
            disabled={isBusy}
            onClick={() => {
              // The draft goes before `onCancel`: the thread keeps its field open as long as a new
              // draft exists. `onUndoDiscard` lets an undo bring the field back along with the
              // text.
              if (draft.hasDraft) draft.discard(onUndoDiscard);
              onCancel();
            }}
          >
            {draft.hasDraft ? "Discard" : "Cancel"}
          </Button>
          <Button type="submit" busy={isSending} disabled={!isReady}>
            {isSending ? "Posting…" : "Comment"}
          </Button>
        </>
      )}
    />
  );
}
