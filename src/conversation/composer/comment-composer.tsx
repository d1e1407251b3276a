import type { NostrEvent } from "applesauce-core/helpers/event";
import { ChevronDown, CircleCheck, CircleX } from "lucide-react";
import { useId, useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { accounts } from "@/identity/accounts/accounts";
import { type ActionRunner, runnerOf } from "@/identity/accounts/action-runner";
import { createAnonymousActionHub } from "@/identity/accounts/anonymous-action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Label } from "@/ui/controls/label";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";
import { replyDraftScope } from "../drafts/draft-scopes";
import { useDraft } from "../drafts/use-draft";
import { useDraftOutlivingComment } from "../drafts/use-draft-outliving-comment";
import { type CommentSubmission, type SubmissionStep, submitComment } from "./submit-comment";
import { useSending } from "./use-sending";
import { WritingForm } from "./writing-form";

interface CommentComposerProps {
  /** The issue, patch or pull request. */
  rootEvent: NostrEvent;
  /** Where everything goes that is done to it. */
  repoCoords: readonly RepoCoordinate[];
  /** The comment that is answered, if it isn't the item itself. */
  parentEvent?: NostrEvent;
  onSubmitted?: () => void;
  /** The people whom "@" offers first. */
  priorityPubkeys?: readonly string[];
  /** For whoever may close the item along with a comment. */
  statusActions?: "issue" | "pr" | undefined;
}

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
  const scope = replyDraftScope(parentEvent.id);
  const draft = useDraft(scope);
  useDraftOutlivingComment(parentEvent, rootEvent);
  const { isSending, sendOnce, signInToSend } = useSending(scope);
  const { toast } = useRecoveryToast();
  const anonymousId = useId();
  const [isAnonymous, setAnonymous] = useState(false);

  const submit = (submission: CommentSubmission, firstStep?: SubmissionStep) =>
    sendOnce(() => post(submission, firstStep));

  async function post(submission: CommentSubmission, firstStep: SubmissionStep = "comment") {
    const failure = await submitComment(submission, firstStep);
    if (firstStep === "comment" && failure?.failedStep !== "comment") onSubmitted?.();
    if (!failure) {
      const { newStatus } = submission;
      toast({ title: newStatus ? `Comment posted and ${newStatus}` : "Comment posted" });
      return;
    }
    const { failedStep, error } = failure;
    toast({
      title: failedStep === "comment" ? "Failed to post comment" : "Comment posted, but status unchanged",
      description: messageOf(error, "Failed to post comment"),
      variant: "destructive",
      recovery: { action: () => submit(submission, failedStep) },
    });
  }

  function send(newStatus?: CommentSubmission["newStatus"]) {
    const sendThrough = (runner: ActionRunner) =>
      submit({
        runner,
        root: rootEvent,
        repoCoords,
        parent: parentEvent,
        draft: draft.draft,
        newStatus,
      });
    const sendAsAccount = () => void sendThrough(runnerOf(accounts.active));
    if (pubkey !== undefined) sendAsAccount();
    else if (isAnonymous) void sendThrough(createAnonymousActionHub());
    else signInToSend(sendAsAccount);
  }

  return (
    <WritingForm
      label="Comment"
      placeholder="Leave a comment..."
      draft={draft}
      isSending={isSending}
      onSend={send}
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

function StatusMenu({
  variant,
  disabled,
  onChoose,
}: {
  variant: "issue" | "pr";
  disabled: boolean;
  onChoose: (newStatus: NonNullable<CommentSubmission["newStatus"]>) => void;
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
