/*
 * Lets people write a comment on an item or answer another comment, and may change the item's
 * status in the same go. The text lives in a draft kept per answered event, which `WritingForm`
 * edits. `send` picks who signs: the active account, an anonymous runner, or whoever signs in
 * first. `post` then takes the draft from `sendOnce`, publishes it, clears it and only afterwards
 * starts `changeStatus`. The two are separate actions, so each fails and is retried on its own.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { ChevronDown, CircleCheck, CircleX } from "lucide-react";
import { useId, useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { imetaTagsForContent } from "@/events/discussion/content-tags";
import { accounts } from "@/identity/accounts/accounts";
import { type ActionRunner, runnerOf } from "@/identity/accounts/action-runner";
import { createAnonymousActionHub } from "@/identity/accounts/anonymous-action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Label } from "@/ui/controls/label";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { postCommentAction } from "../actions/comment-actions";
import { setItemStatusAction } from "../actions/item-actions";
import { replyDraftScope } from "../drafts/draft-scopes";
import { clearDraft } from "../drafts/draft-store";
import { useDraft } from "../drafts/use-draft";
import { textToSend } from "./text-to-send";
import { useSending } from "./use-sending";
import { WritingForm } from "./writing-form";

interface CommentComposerProps {
  /** The issue, patch or pull request. */
  rootEvent: NostrEvent;
  /** Where everything goes that is done to it. */
  repoCoords: readonly RepoCoordinate[];
  /** The comment that is answered, if it isn't the item itself. */
  parentEvent?: NostrEvent;
  /**
   * Called once the comment is posted, before a status change is tried, so it says nothing about
   * whether that succeeds.
   */
  onSubmitted?: () => void;
  /** The people whom "@" offers first. */
  priorityPubkeys?: readonly string[];
  /** For whoever may close the item along with a comment. */
  statusActions?: "issue" | "pr" | undefined;
}

/** What an item may become along with a comment. */
type NewStatus = "resolved" | "closed";

/** Where people answer an item, or a comment on it. */
export function CommentComposer({
  rootEvent,
  repoCoords,
  parentEvent = rootEvent,
  onSubmitted,
  priorityPubkeys,
  statusActions,
}: CommentComposerProps) {
  const pubkey = useActivePubkey();
  // The scope comes from the answered event, not from the root, so replies to two comments of one
  // issue keep separate drafts.
  const scope = replyDraftScope(parentEvent.id);
  const draft = useDraft(scope, parentEvent, rootEvent.id);
  const { isSending, sendOnce, isShown, signInToSend } = useSending(scope);
  // Ties the label to its own checkbox even when several composers stand on one page.
  const anonymousId = useId();
  const [isAnonymous, setAnonymous] = useState(false);

  // Kept apart from `post` so that retrying a refused status doesn't post the comment again.
  const changeStatus = useAction(async (runner: ActionRunner, newStatus: NewStatus) => {
    await runner.run(setItemStatusAction, rootEvent, repoCoords, newStatus, true);
    toast({ title: `Comment posted and ${newStatus}` });
  });
  // Only the runner and the status are fixed when the button is pressed. The text comes from the
  // draft that `sendOnce` hands over for each attempt: if "A" is refused and the field is changed
  // to "B", the retry sends "B".
  const post = useAction((runner: ActionRunner, newStatus?: NewStatus) =>
    sendOnce(async (sent, sentKey) => {
      const text = textToSend(sent.body);
      // The tags are picked for the text that is sent, so they have to be worked out after
      // `textToSend`.
      const extraTags = imetaTagsForContent(sent.uploadedTagGroups, text);
      await runner.run(postCommentAction, parentEvent, text, rootEvent, repoCoords, { extraTags });
      // Reached only when posting succeeded. A refusal throws on the line before, and the draft
      // stays for another attempt.
      clearDraft(sent);
      if (isShown(sentKey)) onSubmitted?.();
      // The comment is out by now, hence a title of its own. With a new status, the toast about
      // success is left to `changeStatus`.
      if (newStatus) await changeStatus.run("Comment posted, but status unchanged", runner, newStatus);
      else toast({ title: "Comment posted" });
    }),
  );

  function send(newStatus?: NewStatus) {
    const sendBy = (runner: ActionRunner) => void post.run("Failed to post comment", runner, newStatus);
    // The active account is read when this runs, not when the button is pressed, because after
    // `signInToSend` it is another one than before.
    const sendAsAccount = () => sendBy(runnerOf(accounts.active));
    // An account takes precedence over the checkbox: whoever ticked "Anonymous" and then signed in
    // sends under their account, as the checkbox is no longer shown.
    if (pubkey !== undefined) sendAsAccount();
    else if (isAnonymous) sendBy(createAnonymousActionHub());
    else signInToSend(sendAsAccount);
  }

  return (
    <WritingForm
      label="Comment"
      placeholder="Leave a comment..."
      draft={draft}
      isSending={isSending}
      onSend={() => send()}
      priorityPubkeys={priorityPubkeys}
      buttons={({ isReady, isBusy }) => (
        <>
          {pubkey === undefined && (
            <span className="flex items-center gap-2">
              <Checkbox
                id={anonymousId}
                checked={isAnonymous}
                disabled={isSending}
                onCheckedChange={(checked) => setAnonymous(checked === true)}
              />
              <Label htmlFor={anonymousId}>Anonymous</Label>
            </span>
          )}
          {draft.hasDraft && (
            <Button variant="ghost" disabled={isBusy} onClick={() => draft.discard()}>
              Discard
            </Button>
          )}
          <span className="flex">
            <Button
              type="submit"
              busy={isSending}
              disabled={!isReady}
              className={statusActions && "rounded-r-none"}
            >
              {isSending ? "Signing..." : "Comment"}
            </Button>
            {statusActions && <StatusMenu variant={statusActions} disabled={!isReady} onChoose={send} />}
          </span>
        </>
      )}
    />
  );
}

/**
 * The narrow half joined to the right of the submit button. An issue can be resolved or closed,
 * while "pr" offers closing only. The choice goes straight to `send`, so it takes the same path as
 * the plain button.
 */
function StatusMenu({
  variant,
  disabled,
  onChoose,
}: {
  variant: "issue" | "pr";
  disabled: boolean;
  onChoose: (newStatus: NewStatus) => void;
}) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          size="icon"
          aria-label="More comment actions"
          disabled={disabled}
          className="rounded-l-none border-l-on-accent/30"
        >
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {variant === "issue" && (
          <DropdownMenuItem onSelect={() => onChoose("resolved")}>
            <CircleCheck className="text-resolved" aria-hidden />
            Comment and resolve
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={() => onChoose("closed")}>
          <CircleX className="text-closed" aria-hidden />
          Comment and close
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
