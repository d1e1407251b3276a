import type { NostrEvent } from "applesauce-core/helpers/event";
import { MessageSquare } from "lucide-react";
import { useRef, useState } from "react";
import { findThreadResolution } from "@/conversation/comments/thread-resolution";
import { parseInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import { flattenCommentThread } from "@/events/discussion/inline-comment-index";
import { countedText } from "@/lib/number-text";
import { without } from "@/lib/sets";
import type { ChosenLines } from "./commented-lines";
import { useDiffComments } from "./diff-comments";

interface CommentsBelowLineProps {
  /** The id of the line's row. */
  lineId: string;
  filePath: string;
  /** Those whose last line it is. */
  comments: readonly NostrEvent[];
  /** Set while the reader writes below this line. */
  composing: ChosenLines | undefined;
  /** Begins another comment on this line. */
  onAdd: () => void;
  onClose: () => void;
  /** The reader wants back what they discarded. */
  onReopen: (lines: ChosenLines) => void;
}

/** What was said about the lines that end here, and what is being written. */
export function CommentsBelowLine({
  lineId,
  filePath,
  comments,
  composing,
  onAdd,
  onClose,
  onReopen,
}: CommentsBelowLineProps) {
  const discussion = useDiffComments();
  /** The lines on which the reader began a thread. */
  const [begun, setBegun] = useState<ChosenLines>();
  const box = useRef<HTMLDivElement>(null);
  if (!discussion) return null;
  const { index, thread, commitId, Thread } = discussion;
  const count = flattenCommentThread(comments, index).length;
  const resolutionOf = (comment: NostrEvent) =>
    findThreadResolution(index.resolutionsByThreadId.get(comment.id) ?? [], thread);
  // What is said after a thread was closed begins another one.
  const closed = comments.filter((comment) => resolutionOf(comment)?.authorised);
  const open = without(comments, closed);
  const threads = [...closed.map((comment) => [comment]), open];
  const openLine = open[0] && parseInlineCommentLocation(open[0]).line;
  const isOnOpenThread = composing !== undefined && composing.line === openLine;
  // They go on in the same field when somebody else is faster.
  if (composing && !isOnOpenThread && composing !== begun) setBegun(composing);
  const addsToThread = isOnOpenThread && composing !== begun;
  const close = () => {
    const { activeElement, body } = document;
    // Arrow keys go on from the line, unless its author is busy elsewhere by now.
    if (activeElement === body || box.current?.contains(activeElement))
      document.getElementById(lineId)?.focus({ preventScroll: true });
    onClose();
  };
  const reopen = composing && (() => onReopen(composing));
  return (
    // Stays in view while long lines are moved aside.
    <div
      ref={box}
      className="sticky left-0 flex w-[100cqw] flex-col gap-2 px-3 py-2 *:max-w-4xl md:pl-[calc(var(--gutter-width)+0.5rem)]"
    >
      {count > 0 && (
        <button
          type="button"
          title={countedText(count, "comment")}
          className="touch-target absolute right-2 bottom-full flex h-[1.375rem] items-center gap-1 rounded-full bg-accent-soft px-2 font-sans text-xs text-accent tabular-nums"
          onClick={onAdd}
        >
          <MessageSquare className="size-3" aria-hidden />
          {count}
        </button>
      )}
      {threads.map((heads) => {
        const [head] = heads;
        if (!head) return null;
        const { line, lineSide } = parseInlineCommentLocation(head);
        const isWriting = heads === open && addsToThread;
        return (
          <Thread
            key={head.id}
            discussion={discussion}
            comments={flattenCommentThread(heads, index)}
            location={{ filePath, commitId, line, lineSide }}
            resolution={resolutionOf(head)}
            isWriting={isWriting}
            onClose={isWriting ? close : undefined}
            onReopen={isWriting ? reopen : undefined}
          />
        );
      })}
      {composing && !addsToThread && (
        <Thread
          key={composing.line}
          discussion={discussion}
          comments={[]}
          location={{ filePath, commitId, line: composing.line, lineSide: composing.lineSide }}
          isWriting
          onClose={close}
          onReopen={reopen}
        />
      )}
    </div>
  );
}
