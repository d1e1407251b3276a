import type {
  InlineCommentDiffSnippet,
  InlineSnippetLine,
} from "@/conversation/comments/comment-thread-context";
import type { DiffLineSide } from "@/events/discussion/inline-comment-index";
import { type FileDiff, filePath } from "./file-diff";

const INLINE_SNIPPET_CONTEXT_LINES = 1;
/** Anybody may comment on lines 1 to 9,999,999,999: of so many the last ones show. */
const MOST_LINES = 100;

const PREFIXES = { add: "+", del: "-", normal: " " } as const;

/** Undefined when the diff doesn't show the lines. */
export function cutInlineSnippet(
  files: readonly FileDiff[],
  path: string,
  [first, last]: readonly [first: number, last: number],
  side: DiffLineSide = "normal",
): InlineCommentDiffSnippet | undefined {
  const file = files.find((file) => filePath(file) === path || file.before?.path === path);
  if (!file || !("hunks" in file)) return undefined;
  const lines = file.hunks.flatMap(({ oldStart, newStart, changes }) => {
    // Lines that the commented text lacks stand at the number of the line that follows them there.
    let next = side === "del" ? oldStart : newStart;
    const missing = side === "del" ? "add" : "del";
    return changes.map(({ type, text }): InlineSnippetLine => {
      const lineNum = type === missing ? next : next++;
      const isInRange = first <= lineNum && lineNum <= last;
      return { prefix: PREFIXES[type], content: text, lineNum, isInRange };
    });
  });
  const start = lines.findIndex(({ isInRange }) => isInRange);
  if (start < 0) return undefined;
  const end = lines.findLastIndex(({ isInRange }) => isInRange);
  return lines.slice(
    Math.max(0, start - INLINE_SNIPPET_CONTEXT_LINES, end + 1 - MOST_LINES),
    end + 1 + INLINE_SNIPPET_CONTEXT_LINES,
  );
}
