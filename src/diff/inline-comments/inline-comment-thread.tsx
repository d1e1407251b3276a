/*
 * Renders what was said about one range of lines as a collapsible thread, with a field for a new
 * comment or an answer below it. Visibility is worked out from the reader's toggle together with
 * saved drafts, so unfinished text keeps the thread unfolded. The cards and the Reply button set
 * `replyTo`, the composer takes its target from it, and `finish` resets it. A resolution that
 * comes in folds the thread unless an answer is under way. Those whose judgement counts also get a
 * button that resolves it.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { Check, ChevronRight, CircleCheck, MessageSquare, Reply, X } from "lucide-react";
import { Fragment, useMemo, useState } from "react";
import { markThreadResolvedAction } from "@/conversation/actions/comment-actions";
import { CommentCard } from "@/conversation/comments/comment-card";
import { CommentThreadContext } from "@/conversation/comments/comment-thread-context";
import { inlineDraftKey, replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { useHasAnyDraft } from "@/conversation/drafts/use-draft";
import { isInlineCodeComment, parseInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { unixNow } from "@/lib/newest-first";
import { countedText } from "@/lib/number-text";
import { useIsBuzzRepo } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { Name } from "@/ui/name";
import type { DiffComments, InlineCommentThreadProps } from "./diff-comments";
import { EarlierLines } from "./earlier-lines";
import { InlineCommentComposer } from "./inline-comment-composer";
import { InlineResolutionCard } from "./inline-resolution-card";

function placeText(line: string | undefined): string {
  if (!line) return "";
  return line.includes("-") ? ` on lines ${line}` : ` on line ${line}`;
}

/** What was said about some lines of a diff, below the last of them. */
export function InlineCommentThread(props: InlineCommentThreadProps) {
  const { discussion, comments, location, resolution, isWriting, onClose, onReopen } = props;
  const { thread, parentEvent } = discussion;
  const isBuzz = useIsBuzzRepo();
  // A proposal without authority leaves the thread open, though its card still shows below the
  // comments.
  const isResolved = resolution?.authorised === true;
  /** Null for a new comment on the same lines. */
  const [replyTo, setReplyTo] = useState<NostrEvent | null>();
  const newScope = inlineDraftKey(thread.rootEvent.id, parentEvent.id, location);
  // A saved new comment opens the field by itself only where nobody has commented yet. Below
  // existing comments it takes `isWriting` or a press on Reply.
  const hasNewDraft = useHasAnyDraft([newScope]) && comments.length === 0;
  const hasReplyDraft = useHasAnyDraft(comments.map(({ id }) => replyDraftScope(id)));
  const [isOpen, setOpen] = useState(!isResolved);
  const [wasResolved, setWasResolved] = useState(isResolved);
  // This adjusts state during rendering, so React renders again at once and the old folding never
  // reaches the screen. `wasResolved` has to be updated along with it, or the condition would hold
  // on every pass and the rendering would loop.
  if (wasResolved !== isResolved) {
    setWasResolved(isResolved);
    // Whoever is in the middle of an answer finishes it.
    const isAnswering = replyTo !== undefined && hasReplyDraft;
    // Only a newly resolved thread is folded or unfolded here. One whose resolution disappears
    // keeps the state it had.
    if (isResolved) setOpen(isAnswering);
    if (isResolved && !isAnswering) setReplyTo(undefined);
  }

  const isComposing = !isBuzz && (isWriting || replyTo !== undefined || hasNewDraft);
  // An open field or a draft outweighs the toggle, so text that wasn't sent can't be folded out of
  // sight.
  const isShown = isOpen || isWriting || hasNewDraft || hasReplyDraft;
  // While a new comment is being written it wins over any answer target. The composer is keyed by
  // this target's id, so another target mounts a fresh field, whereas "new" stays the same field
  // when comments arrive.
  const answered = isWriting || replyTo === null ? undefined : replyTo;
  // The memo keeps the context value stable between renders; a new object each time would render
  // all its consumers again. The entries after the spread replace those of the thread.
  const threadOfCards = useMemo(
    () => ({
      ...thread,
      canReply: false,
      hideInlineCommentBanner: true,
      activeReplyId: answered?.id,
      onReply: isBuzz
        ? undefined
        : (comment: NostrEvent) => {
            // In a resolved thread no answer target is set here; the thread merely unfolds.
            if (!isResolved) setReplyTo(comment);
            setOpen(true);
          },
    }),
    [thread, answered, isBuzz, isResolved],
  );
  // This return has to stay below the hooks, which React needs to run in the same order on each
  // render.
  if (comments.length === 0 && !isComposing) return null;

  // The thread has two levels only: comments that name code lines stand first, and whatever else
  // was said is indented below them in the given order, however deep the answers go.
  const firsts = comments.filter(isInlineCodeComment);
  const replies = comments.filter((comment) => !isInlineCodeComment(comment));
  const [head] = firsts;
  // The first comment's own line goes before the location's, which fills in when there is no such
  // comment or it names no line.
  const line = (head && parseInlineCommentLocation(head).line) ?? location.line;
  const count = comments.length;
  const title =
    count === 0
      ? `New comment${placeText(location.line)}`
      : `${countedText(count, "comment")}${placeText(line)}${isResolved ? " · resolved" : ""}`;
  // Cancelling an answer below two comments calls `finish(true)`: the field goes and the thread
  // stays. With no comments it is `finish(false)`, and the parent is asked to close the place.
  // That also happens whenever `isWriting` is set, because the parent holds that flag and the
  // field would otherwise stay.
  const finish = (keepsThread: boolean) => {
    setReplyTo(undefined);
    if (!keepsThread || isWriting) onClose?.();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys pressed here are not for the lines around it
    <div
      className={mergeClassNames(
        "overflow-clip rounded-md border bg-surface font-sans text-base leading-normal",
        isResolved ? "border-resolved/40" : "border-accent/40",
      )}
      onKeyDown={(event) => {
        // Stopped before the check for Escape, so that letters typed into the field don't reach
        // key handlers further up.
        event.stopPropagation();
        const isForPopup = event.defaultPrevented; // a list of suggestions, or a dialog
        if (event.key === "Escape" && !isForPopup) onClose?.();
      }}
    >
      <div className="flex items-center gap-1 bg-raised pr-1">
        <button
          type="button"
          aria-expanded={isShown}
          title={isShown ? "Collapse thread" : "Expand thread"}
          onClick={() => setOpen(!isShown)}
          className="flex min-h-8 min-w-0 flex-1 items-center gap-1.5 px-2 text-left focus-visible:-outline-offset-2 text-sm text-muted hover:text-ink"
        >
          <ChevronRight
            aria-hidden
            className={`size-4 shrink-0 transition-transform ${isShown ? "rotate-90" : ""}`}
          />
          {isResolved ? (
            <CircleCheck aria-hidden className="size-4 shrink-0 text-resolved" />
          ) : (
            <MessageSquare aria-hidden className="size-4 shrink-0" />
          )}
          <Name>{title}</Name>
        </button>
        {onClose && (
          <Button variant="ghost" size="icon" aria-label="Close thread" className="size-7" onClick={onClose}>
            <X aria-hidden />
          </Button>
        )}
      </div>
      {isShown && (
        <CommentThreadContext value={threadOfCards}>
          {firsts.map((comment) => (
            <Fragment key={comment.id}>
              <EarlierLines discussion={discussion} comment={comment} />
              <CommentCard event={comment} hideBanner />
            </Fragment>
          ))}
          {replies.length > 0 && (
            <div className="ml-4 border-l-2 border-accent/30">
              {replies.map((comment) => (
                <CommentCard key={comment.id} event={comment} hideBanner />
              ))}
            </div>
          )}
          {resolution && <InlineResolutionCard resolution={resolution} repoCoords={thread.repoCoords} />}
          {isComposing ? (
            <div className={count > 0 ? "border-t p-3" : "p-3"}>
              <InlineCommentComposer
                key={answered?.id ?? "new"}
                discussion={discussion}
                location={location}
                replyTo={answered}
                autoFocus={isWriting || replyTo !== undefined}
                onSubmitted={finish}
                onCancel={() => finish(count > 0)}
                onUndoDiscard={onReopen}
              />
            </div>
          ) : isBuzz || isResolved ? null : (
            <div className="flex items-center gap-2 border-t px-3 py-1.5">
              <Button variant="ghost" size="sm" onClick={() => setReplyTo(comments.at(-1) ?? null)}>
                <Reply aria-hidden />
                Reply
              </Button>
              {firsts.length > 0 && <ResolveButton discussion={discussion} heads={firsts} />}
            </div>
          )}
        </CommentThreadContext>
      )}
    </div>
  );
}

/** For those whose word closes the thread. */
function ResolveButton({ discussion, heads }: { discussion: DiffComments; heads: readonly NostrEvent[] }) {
  const { rootEvent, repoCoords, judge } = discussion.thread;
  const visitor = useActivePubkey();
  // The heads are resolved one after the other. If one fails, those before it are already marked,
  // the rest are not tried, and the success toast doesn't appear.
  const resolve = async () => {
    // Several people may have begun on the same lines, which makes one thread here and several elsewhere.
    for (const head of heads) await actionRunner.run(markThreadResolvedAction, rootEvent, head, repoCoords);
    toast({ title: "Thread resolved" });
  };
  const { busy, run } = useAction(resolve, { unexplained: "Unknown error" });
  // The visitor is judged as if they had spoken just now, by the same `judge` that the thread
  // carries. Without an active account there is nobody to judge.
  if (visitor === undefined || !judge({ pubkey: visitor, created_at: unixNow() }, rootEvent)) return null;
  return (
    <Button
      variant="ghost"
      size="sm"
      className="ml-auto"
      busy={busy}
      onClick={() => void run("Failed to resolve thread")}
    >
      <Check aria-hidden />
      Resolve
    </Button>
  );
}
