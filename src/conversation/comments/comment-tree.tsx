/*
 * Draws a comment with its answers, and folds the whole thread once it is resolved. `CommentTree`
 * splits the resolution markers from the direct replies and passes the rest to `RepliesList`,
 * which draws a `CommentTree` for each reply, one level deeper each time, until the deepest level
 * lays all remaining answers in one flat list. There are two independent folds: the tree's depends
 * on the resolution, drafts, the address and the reader's choice, while each list simply remembers
 * whether it was collapsed. Lists are drawn in growing portions so that long threads don't hold up
 * the page.
 */
import { Minus, TriangleAlert } from "lucide-react";
import { memo, useMemo, useState } from "react";
import { replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { useHasAnyDraft } from "@/conversation/drafts/use-draft";
import { ThreadResolutionItem } from "@/conversation/timeline/thread-resolution-item";
import { isInlineCodeComment, isResolutionComment } from "@/events/discussion/inline-comment-event";
import { countThreadReplies, type ReplyTreeNode } from "@/events/threads/reply-tree";
import { countedText } from "@/lib/number-text";
import { without } from "@/lib/sets";
import { eventAnchorId } from "@/links/event-reference";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useAddressedAnchors } from "@/ui/use-anchor-highlight";
import { useGrowingCount } from "@/ui/use-growing-count";
import { CommentCard } from "./comment-card";
import { useCommentThread } from "./comment-thread-context";
import { InlineCommentBanner } from "./inline-comment-context";
import { findThreadResolution } from "./thread-resolution";

/** A comment with everything that answers it, within the `CommentThreadContext` of its page. */
export const CommentTree = memo(function CommentTree({
  node,
  depth = 0,
}: {
  /** The same object as long as nothing in the thread has changed. */
  node: ReplyTreeNode;
  depth?: number;
}) {
  // Undefined outside a provider. Then no resolution is looked for and the thread stays open.
  const context = useCommentThread();
  const { event, children, missingParent } = node;
  const isInline = isInlineCodeComment(event);
  // Only direct answers count here. A marker further down is handled by the tree of the comment
  // that it answers.
  const markers = children.filter((child) => isResolutionComment(child.event));
  // With no markers the node's own array is passed on unchanged, so the memo over `nodes` in
  // `RepliesList` holds between renders.
  const replies = markers.length > 0 ? without(children, markers) : children;
  const resolution =
    context &&
    findThreadResolution(
      markers.map((marker) => marker.event),
      context,
    );

  // Whoever is writing in a thread keeps it before their eyes, and a link to a comment leads there.
  const foldedIds = useMemo(
    () => (markers.length > 0 ? withAnswers([node]).map(({ event }) => event.id) : NO_IDS),
    [node, markers.length],
  );
  // The ids cover this comment and everything below it, so a draft deep in the thread counts.
  // Without markers the list is empty, which spares ordinary threads the walk and the lookup.
  const hasDraft = useHasAnyDraft(useMemo(() => foldedIds.map(replyDraftScope), [foldedIds]));
  const { focused } = useAddressedAnchors();
  const isAddressed = foldedIds.some((id) => focused.includes(eventAnchorId(id)));
  // The choice is tied to the resolution it was made for. When another resolution takes over, the
  // ids differ and the default applies again.
  const [choice, setChoice] = useState<{ resolutionId: string; isOpen: boolean }>();
  // The order matters: without a resolution the thread is open, and a draft keeps it open even
  // against the reader's choice. Next comes that choice, and last the default: an authorised
  // resolution folds the thread unless the address points into it, while a mere proposal leaves it
  // open.
  const isOpen =
    resolution === undefined ||
    hasDraft ||
    (choice?.resolutionId === resolution.event.id ? choice.isOpen : isAddressed || !resolution.authorised);

  const thread = (
    <>
      {missingParent && (
        <p className="flex items-center gap-1.5 px-4 pt-2 text-xs text-warning">
          <TriangleAlert className="size-3.5 shrink-0" aria-hidden />
          missing parent note
        </p>
      )}
      <CommentCard event={event} hideBanner={isInline} />
      {replies.length > 0 && (
        <RepliesList nodes={replies} isMissingParentContext={missingParent} depth={depth + 1} />
      )}
    </>
  );
  // The comments keep their places in the page when a resolution arrives, and with them what is being typed there.
  return (
    <div
      className={mergeClassNames(
        depth === 0 && "rounded-lg border bg-surface",
        resolution && "border-l-2 border-l-info/50",
      )}
    >
      {isOpen &&
        (isInline ? (
          <InlineCommentBanner event={event} isResolved={resolution !== undefined}>
            {thread}
          </InlineCommentBanner>
        ) : (
          thread
        ))}
      {resolution && (
        <ThreadResolutionItem
          event={resolution.event}
          rootCommentEvent={event}
          authorised={resolution.authorised}
          repoCoords={context?.repoCoords}
          isOpen={isOpen}
          onToggle={() => setChoice({ resolutionId: resolution.event.id, isOpen: !isOpen })}
        />
      )}
    </div>
  );
});

/**
 * One shared array, so that the memos depending on it see the same value at every render.
 */
const NO_IDS: readonly string[] = [];

/** Each node followed by all its answers. */
function withAnswers(nodes: readonly ReplyTreeNode[]): ReplyTreeNode[] {
  // Works with a stack of its own, since recursion could exhaust the call stack on a very long
  // chain. Pushing the children in reverse keeps the reading order: for A with answers B and C,
  // and D below B, the result is A, B, D, C.
  const all: ReplyTreeNode[] = [];
  const open = nodes.toReversed();
  for (let next = open.pop(); next; next = open.pop()) {
    all.push(next);
    open.push(...next.children.toReversed());
  }
  return all;
}

/** From here on answers follow one another: no browser bears thousands of boxes in boxes. */
const DEEPEST_LEVEL = 30;
/** Lists within lists add up: what hangs deep in a thread comes a moment later. */
const REPLIES_AT_A_TIME = { first: 5, step: 20 };
/**
 * Starting at none, a list from depth 3 on adds nothing to the first drawing, so nested lists
 * don't multiply each other's first portions.
 */
const DEEP_REPLIES_AT_A_TIME = { first: 0, step: 20 };

/** Less and less to the side, or nothing would be left of a phone's width. */
const INDENTS = ["", "ml-2.5 pl-1 md:ml-5", "pl-[3px] md:ml-4 md:pl-1", "pl-0.5 md:ml-4 md:pl-1"];
/**
 * For depth 4 and beyond. `INDENTS` is indexed by depth, and as lists start at 1, its empty first
 * entry just keeps the places aligned.
 */
const DEEPER_INDENT = "pl-px md:pl-1";

function RepliesList({
  nodes,
  isMissingParentContext = false,
  depth,
}: {
  nodes: readonly ReplyTreeNode[];
  isMissingParentContext?: boolean | undefined;
  depth: number;
}) {
  const [isOpen, setOpen] = useState(true);
  // At the deepest level the answers become copies without children, so their trees draw no
  // further lists. The nodes themselves must stay untouched, as they are shared and compared by
  // identity.
  const shown = useMemo(
    () => (depth < DEEPEST_LEVEL ? nodes : withAnswers(nodes).map((node) => ({ ...node, children: [] }))),
    [nodes, depth],
  );
  const drawn = useGrowingCount(
    isOpen ? shown.length : 0,
    isOpen,
    depth < 3 ? REPLIES_AT_A_TIME : DEEP_REPLIES_AT_A_TIME,
  );
  if (!isOpen) {
    // Each reply counts itself and what hangs below it: one reply without answers and one with
    // three give 1 + 4 = 5.
    const hidden = nodes.reduce((count, node) => count + 1 + countThreadReplies(node), 0);
    return (
      <Button
        variant="ghost"
        size="sm"
        aria-label="Expand replies"
        className="w-full justify-start rounded-none px-4 text-muted"
        onClick={() => setOpen(true)}
      >
        show {countedText(hidden, "hidden reply", "hidden replies")}
      </Button>
    );
  }
  // The line at the side fades with depth: 0.5 at depth 1, 0.4 at depth 2, 0.2 at depth 4, and
  // 0.15 from depth 5 on. Below a comment whose parent is missing it is 0.4 at any depth.
  const strength = isMissingParentContext ? 0.4 : Math.max(0.15, 0.5 - (depth - 1) * 0.1);
  return (
    <div
      className={`relative border-l-2 ${INDENTS[depth] ?? DEEPER_INDENT}`}
      style={{ borderColor: `color-mix(in srgb, var(--info) ${strength * 100}%, transparent)` }}
    >
      <Button
        variant="ghost"
        size="icon"
        title="Collapse replies"
        aria-label="Collapse replies"
        className="touch-target absolute top-1 -left-2.5 size-4 rounded-full border-line bg-surface text-muted max-md:size-5 [&_svg]:size-2.5"
        onClick={() => setOpen(false)}
      >
        <Minus aria-hidden />
      </Button>
      {shown.slice(0, drawn).map((reply) => (
        <CommentTree key={reply.event.id} node={reply} depth={depth} />
      ))}
    </div>
  );
}
