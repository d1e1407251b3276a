import type { NostrEvent } from "applesauce-core/helpers/event";
import { ChevronDown, CircleCheck, CircleX, Paperclip } from "lucide-react";
import { useId, useRef, useState } from "react";
import { first } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { actionRunner } from "@/identity/accounts/action-runner";
import { createAnonymousActionHub } from "@/identity/accounts/anonymous-action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserAvatar } from "@/identity/people/user-avatar";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { containsSecretKey } from "@/lib/identifier-patterns";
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
import { DraftSaveWarning } from "../drafts/draft-save-warning";
import { replyDraftScope } from "../drafts/draft-scopes";
import { draftKey, moveDraft } from "../drafts/draft-store";
import { useDraft } from "../drafts/use-draft";
import { type ComposerMode, ComposerModeTabs } from "./composer-mode-tabs";
import { MarkdownComposer, type MarkdownComposerHandle } from "./markdown-composer";
import {
  type CommentSubmission,
  type StatusChange,
  type SubmissionStep,
  submitComment,
} from "./submit-comment";

interface CommentComposerProps {
  /** The issue, patch or pull request. */
  rootEvent: NostrEvent;
  /** The comment that is answered, if it isn't the item itself. */
  parentEvent?: NostrEvent;
  onSubmitted?: () => void;
  /** The people whom "@" offers first. */
  priorityPubkeys?: readonly string[];
  /** For whoever may close the item along with a comment. */
  statusActions?: { variant: "issue" | "pr"; repoCoords: readonly string[] };
}

/** Where people answer an item, or a comment on it. */
export function CommentComposer({
  rootEvent,
  parentEvent = rootEvent,
  onSubmitted,
  priorityPubkeys,
  statusActions,
}: CommentComposerProps) {
  const pubkey = useActivePubkey();
  const scope = replyDraftScope(parentEvent.id);
  const { key, draft, update, clear, hasDraft, saved } = useDraft(scope);
  const { openAuthModal } = useAuthModal();
  const { toast } = useRecoveryToast();
  const composer = useRef<MarkdownComposerHandle>(null);
  const anonymousId = useId();
  const [mode, setMode] = useState<ComposerMode>("write");
  const [isAnonymous, setAnonymous] = useState(false);
  const [isFocused, setFocused] = useState(false);
  const [isUploading, setUploading] = useState(false);
  const [isSubmitting, setSubmitting] = useState(false);
  const isBusy = isUploading || isSubmitting;
  const isReady = !isBusy && draft.body.trim() !== "" && !containsSecretKey(draft.body);

  async function submit(submission: CommentSubmission, firstStep: SubmissionStep = "comment") {
    setSubmitting(true);
    const failure = await submitComment(submission, firstStep);
    setSubmitting(false);
    if (firstStep === "comment" && failure?.failedStep !== "comment") {
      setMode("write");
      onSubmitted?.();
    }
    if (!failure) {
      toast(successTexts(submission.change, statusActions?.variant));
      return;
    }
    const { failedStep, error } = failure;
    toast({
      title: failedStep === "comment" ? "Failed to post comment" : "Comment posted, but status unchanged",
      description: (error instanceof Error && error.message) || "Failed to post comment",
      variant: "destructive",
      recovery: { action: () => submit(submission, failedStep) },
    });
  }

  function send(status?: StatusChange["status"]) {
    if (!isReady) return;
    const submission = {
      runner: pubkey === undefined && isAnonymous ? createAnonymousActionHub() : actionRunner,
      root: rootEvent,
      parent: parentEvent,
      draft,
      change: status && statusActions && { status, repoCoords: statusActions.repoCoords },
    };
    if (pubkey !== undefined || isAnonymous) {
      void submit(submission);
      return;
    }
    // As soon as they are signed in, the text is theirs: it may still be refused.
    accounts.active$
      .pipe(first((account) => account !== undefined))
      .subscribe((account) => moveDraft(key, draftKey(account.pubkey, scope)));
    openAuthModal("landing", () => void submit(submission));
  }

  return (
    <div className="flex gap-3">
      <UserAvatar pubkey={pubkey} noHoverCard showFollowIndicator={false} className="max-sm:hidden" />
      <form
        className="flex min-w-0 flex-1 flex-col gap-2"
        onFocus={() => setFocused(true)}
        onBlur={({ currentTarget, relatedTarget }) => {
          if (!currentTarget.contains(relatedTarget)) setFocused(false);
        }}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          send();
        }}
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <MarkdownComposer
          key={key}
          ref={composer}
          label="Comment"
          placeholder="Leave a comment..."
          rows={4}
          value={draft.body}
          onChange={(text) => update("body", text)}
          disabled={isSubmitting}
          activeTab={mode}
          onTabChange={setMode}
          priorityPubkeys={priorityPubkeys}
          onUploadedTags={(tags) => update("uploadedTagGroups", (groups) => [...groups, tags])}
          onUploadingChange={setUploading}
        />
        <DraftSaveWarning saved={saved} />
        <div className="flex flex-wrap items-center gap-2">
          {(isFocused || mode === "preview" || draft.body.trim() !== "") && (
            <Button
              variant="ghost"
              size="icon"
              aria-label="Attach image or video (Blossom)"
              title="Attach image or video (Blossom)"
              disabled={isBusy}
              // The field keeps the focus: without it this button would be gone before it is clicked.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => composer.current?.triggerAttach()}
            >
              <Paperclip aria-hidden />
            </Button>
          )}
          <ComposerModeTabs value={draft.body} activeTab={mode} onTabChange={setMode} />
          <div className="ml-auto flex flex-wrap items-center justify-end gap-2">
            {pubkey === undefined && (
              <span className="flex items-center gap-2">
                <Checkbox
                  id={anonymousId}
                  checked={isAnonymous}
                  disabled={isSubmitting}
                  onCheckedChange={(checked) => setAnonymous(checked === true)}
                />
                <Label htmlFor={anonymousId}>Anonymous</Label>
              </span>
            )}
            {hasDraft && (
              <Button variant="ghost" disabled={isBusy} onClick={clear}>
                Discard
              </Button>
            )}
            <span className="flex">
              <Button
                type="submit"
                busy={isSubmitting}
                disabled={!isReady}
                className={statusActions && "rounded-r-none"}
              >
                {isSubmitting ? "Signing..." : "Comment"}
              </Button>
              {statusActions && (
                <StatusMenu variant={statusActions.variant} disabled={!isReady} onChoose={send} />
              )}
            </span>
          </div>
        </div>
      </form>
    </div>
  );
}

function StatusMenu({
  variant,
  disabled,
  onChoose,
}: {
  variant: "issue" | "pr";
  disabled: boolean;
  onChoose: (status: StatusChange["status"]) => void;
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

function successTexts(change: StatusChange | undefined, variant: "issue" | "pr" | undefined) {
  if (!change) return { title: "Comment posted", description: "Your comment has been published." };
  const item = variant === "pr" ? "pull request" : "issue";
  return {
    title: `Comment posted and ${change.status}`,
    description: `Your comment was published and the ${item} was ${change.status}.`,
  };
}
