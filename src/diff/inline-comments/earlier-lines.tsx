/*
 * Shows, above an inline comment, the code it was written about once those lines read differently
 * in the displayed commit. An effect reads the commented range from both commits and compares the
 * texts; the component renders nothing until a difference is certain. The discussion's thread is
 * passed on as context, for the snippet that is drawn under the notice.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { useEffect, useState } from "react";
import {
  CommentThreadContext,
  type InlineCommentDiffSnippet,
} from "@/conversation/comments/comment-thread-context";
import { InlineCommentContext } from "@/conversation/comments/inline-comment-context";
import { parseInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import type { DiffComments } from "./diff-comments";

interface EarlierLinesProps {
  discussion: DiffComments;
  comment: NostrEvent;
}

/**
 * The lines that a comment was written about, where they read differently by now: it stands at their old numbers, below
 * code that its author may never have seen.
 */
export function EarlierLines({ discussion, comment }: EarlierLinesProps) {
  if (!useHaveLinesChanged(discussion, comment)) return null;
  return (
    <CommentThreadContext value={discussion.thread}>
      <div className="space-y-1 px-3 pt-2 md:px-4">
        <p className="text-xs text-muted">These lines have changed since. The comment is about:</p>
        <InlineCommentContext event={comment} />
      </div>
    </CommentThreadContext>
  );
}

function useHaveLinesChanged({ thread, commitId, newNames }: DiffComments, comment: NostrEvent): boolean {
  const { getDiffSnippet } = thread;
  const [hasChanged, setHasChanged] = useState(false);
  useEffect(() => {
    // Without this reset, the notice found for the previous comment or commit would stay up while
    // the new texts load.
    setHasChanged(false);
    const { filePath, lineRange, lineSide, commitId: commentedId } = parseInlineCommentLocation(comment);
    if (!getDiffSnippet || !filePath || !lineRange || !commentedId || !commitId || commentedId === commitId)
      return;
    let leaving = false;
    const read = (path: string, id: string) => getDiffSnippet(path, lineRange, lineSide, id);
    // The path may have changed between the commits, so the second read uses the new name where
    // there is one. The line numbers stay the same for both: code inserted above the range
    // therefore counts as a change too.
    Promise.all([read(filePath, commentedId), read(newNames.get(filePath) ?? filePath, commitId)]).then(
      ([before, now]) => {
        // Undefined on either side means that the lines couldn't be shown there, which proves no
        // difference.
        if (!leaving)
          setHasChanged(before !== undefined && now !== undefined && textOf(before) !== textOf(now));
      },
      () => {}, // then nobody knows
    );
    return () => {
      leaving = true;
    };
  }, [getDiffSnippet, commitId, newNames, comment]);
  return hasChanged;
}

/**
 * Context lines around the range are left out, so a change next to the commented lines doesn't
 * count.
 */
function textOf(snippet: InlineCommentDiffSnippet): string {
  return snippet.flatMap(({ isInRange, content }) => (isInRange ? content : [])).join("\n");
}
