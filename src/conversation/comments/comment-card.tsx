import type { NostrEvent } from "applesauce-core/helpers/event";
import { Reply } from "lucide-react";
import { memo, useState } from "react";
import { CommentComposer } from "@/conversation/composer/comment-composer";
import { replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { useHasAnyDraft } from "@/conversation/drafts/use-draft";
import { ReactionsBar } from "@/conversation/reactions/reactions-bar";
import { AuthorLink } from "@/conversation/timeline/author-link";
import {
  ENTRY_ACTIONS_CLASSES,
  ENTRY_AUTHOR_CLASSES,
  ENTRY_HEADER_CLASSES,
  EventTime,
} from "@/conversation/timeline/timeline-row";
import { ZapSummary } from "@/conversation/zaps/zap-summary";
import { DeliveryStatusBadge } from "@/delivery/delivery-status-badge";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { firstRows } from "@/lib/excerpt";
import { eventAnchorId } from "@/links/event-reference";
import { CompactMarkdown } from "@/markdown/compact-markdown";
import { EventActionBar } from "@/repo/event-action-bar";
import { useIsBuzzRepo } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { FoldedText } from "@/ui/folded-text";
import { ListPart } from "@/ui/list-part";
import { useAddressedEntry, useAnchorHighlight } from "@/ui/use-anchor-highlight";
import { useFocusAfter } from "@/ui/use-focus-after";
import { type CommentThreadContextValue, useCommentThread } from "./comment-thread-context";
import { DeletionRequestDialog, type DeletionTexts } from "./deletion-dialog";
import { InlineCommentContext } from "./inline-comment-context";

const DELETION_TEXTS: DeletionTexts = {
  title: "Delete comment?",
  description:
    "This will send a deletion request (NIP-09). Not all relays honour deletion requests — the comment may remain visible on some clients.",
  placeholder: "Why are you deleting this comment?",
};

interface CommentCardProps {
  event: NostrEvent;
  /** Set where the lines that the comment is about are shown around it. */
  hideBanner?: boolean;
}

/** Several screens full. */
const MOST_ROWS = 100;
const LINE_HEIGHT = 22;
const HEIGHT_WITHOUT_TEXT = 56;
const LETTER_WIDTH = 6.8;
const WIDEST_TEXT = 872;
const BESIDE_TEXT = 58;

/** About what the comment will take, so that little moves when it is drawn. */
function estimateHeight(text: string): number {
  const lineLength = Math.min(WIDEST_TEXT, window.innerWidth - BESIDE_TEXT) / LETTER_WIDTH;
  let lines = 0;
  for (const line of firstRows(text, MOST_ROWS).split("\n"))
    lines += Math.ceil(line.length / lineLength) || 0.5;
  return Math.round(HEIGHT_WITHOUT_TEXT + lines * LINE_HEIGHT);
}

/** What somebody wrote, with what others may do about it. In a long discussion only those near the reader are drawn. */
export const CommentCard = memo(function CommentCard({ event, hideBanner = false }: CommentCardProps) {
  const { focused, unread } = useAddressedEntry(eventAnchorId(event.id));
  return (
    <ListPart
      wanted={focused}
      text={event.content}
      name={event.id}
      height={estimateHeight(event.content)}
      rowHeight={LINE_HEIGHT}
      className="px-3 whitespace-pre-wrap wrap-anywhere md:px-4"
      restsBeyond={unread ? Number.POSITIVE_INFINITY : 8000}
    >
      {() => <DrawnComment event={event} hideBanner={hideBanner} />}
    </ListPart>
  );
});

const HIGHLIGHTS = { strong: "bg-pink/20", subtle: "bg-pink/8", none: "" } as const;

function DrawnComment({ event, hideBanner }: Required<CommentCardProps>) {
  const thread = useCommentThread();
  const answerable = useIsBuzzRepo() || thread?.isReadOnly ? undefined : thread;
  const isOwn = useActivePubkey() === event.pubkey;
  const anchorId = eventAnchorId(event.id);
  const { ref, highlight } = useAnchorHighlight(anchorId);
  const reply = useReply(event, answerable);
  const replyButton = useFocusAfter(reply.isComposing);
  return (
    <article
      ref={ref}
      id={anchorId}
      className={mergeClassNames(
        "min-w-0 scroll-mt-20 px-3 pt-2 pb-2.5 transition-colors duration-700 md:px-4",
        HIGHLIGHTS[highlight],
      )}
    >
      {!hideBanner && <InlineCommentContext event={event} />}
      <header className={ENTRY_HEADER_CLASSES}>
        <span className={ENTRY_AUTHOR_CLASSES}>
          <AuthorLink pubkey={event.pubkey} avatarSize="md" nameClassName="font-medium" />
          <EventTime event={event} />
          <DeliveryStatusBadge event={event} />
        </span>
        <span className={ENTRY_ACTIONS_CLASSES}>
          {reply.press && (
            <Button
              ref={replyButton}
              variant="ghost"
              size="icon"
              title="Reply to comment"
              aria-label="Reply to comment"
              onClick={reply.press}
            >
              <Reply aria-hidden />
            </Button>
          )}
          {answerable && isOwn && (
            <DeletionRequestDialog
              event={event}
              repoCoords={answerable.repoCoords}
              label="comment"
              texts={DELETION_TEXTS}
            />
          )}
          <EventActionBar event={event} />
        </span>
      </header>
      <div className="space-y-1.5 md:pl-9.5">
        <FoldedText text={event.content} rows={MOST_ROWS}>
          {(shown) => <CompactMarkdown content={shown} />}
        </FoldedText>
        {answerable && (
          <div className="flex flex-wrap items-center gap-1.5 empty:hidden">
            <ReactionsBar event={event} repoCoords={answerable.repoCoords} />
            <ZapSummary event={event} />
          </div>
        )}
        {answerable && reply.isComposing && (
          <div ref={reply.takeFocus}>
            <CommentComposer
              rootEvent={answerable.rootEvent}
              repoCoords={answerable.repoCoords}
              parentEvent={event}
              priorityPubkeys={answerable.priorityPubkeys}
              onSubmitted={reply.finish}
            />
          </div>
        )}
      </div>
    </article>
  );
}

function focusField(composer: HTMLElement | null): void {
  composer?.querySelector("textarea")?.focus();
}

/** Answering a comment: below it, or wherever the thread has its composer. */
function useReply(event: NostrEvent, thread: CommentThreadContextValue | undefined) {
  const hasDraft = useHasAnyDraft([replyDraftScope(event.id)]);
  const [composer, setComposer] = useState<"closed" | "open" | "opened by press">("closed");
  const onReply = thread?.onReply;
  const mayReply = thread !== undefined && (thread.canReply !== false || onReply !== undefined);
  if (thread?.activeReplyId === event.id) {
    if (composer !== "closed") setComposer("closed"); // the thread's own has the draft
  } else if (hasDraft && mayReply && composer === "closed") {
    setComposer("open"); // and stays: whoever empties the field is about to write anew
  }
  const toggle = () => setComposer(composer === "closed" ? "opened by press" : "closed");
  return {
    press: mayReply ? () => (onReply ? onReply(event) : toggle()) : undefined,
    isComposing: composer !== "closed",
    takeFocus: composer === "opened by press" ? focusField : undefined,
    finish: () => setComposer("closed"),
  };
}
