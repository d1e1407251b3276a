import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  firstEventReference,
  type InlineCommentLocation,
  isInlineCodeComment,
  isResolutionComment,
  parseInlineCommentLocation,
} from "./inline-comment-event";

/** A line as a diff shows it: added and unchanged lines count as new ones, removed lines as old ones. */
export type DiffLineSide = "add" | "normal" | "del";

interface PlacedComment {
  event: NostrEvent;
  location: InlineCommentLocation;
}

/**
 * The inline comments of one item, ready to be found by line. Ranges stay ranges: a stranger may comment on lines
 * 1 to 9,999,999,999.
 */
export interface InlineCommentIndex {
  byFile: ReadonlyMap<string, readonly PlacedComment[]>;
  /** Those that call a thread resolved, oldest first, by the id of the thread's first comment. */
  resolutionsByThreadId: ReadonlyMap<string, readonly NostrEvent[]>;
  repliesByCommentId: ReadonlyMap<string, readonly NostrEvent[]>;
  /** All comments given, markers included. */
  total: number;
}

export function buildInlineCommentIndex(
  comments: readonly NostrEvent[],
  /** Of files that were renamed since, by the old ones. */
  newNames?: ReadonlyMap<string, string>,
): InlineCommentIndex {
  const byFile = new Map<string, PlacedComment[]>();
  const resolutionsByThreadId = new Map<string, NostrEvent[]>();
  const repliesByCommentId = new Map<string, NostrEvent[]>();
  const append = <Value>(lists: Map<string, Value[]>, key: string | undefined, value: Value) => {
    if (!key) return;
    const list = lists.get(key);
    if (list) list.push(value);
    else lists.set(key, [value]);
  };

  for (const event of comments) {
    if (isResolutionComment(event)) {
      append(resolutionsByThreadId, firstEventReference(event), event);
    } else if (isInlineCodeComment(event)) {
      const location = parseInlineCommentLocation(event);
      const { filePath = "" } = location;
      append(byFile, newNames?.get(filePath) ?? filePath, { event, location });
    } else {
      append(repliesByCommentId, firstEventReference(event), event);
    }
  }
  for (const resolutions of resolutionsByThreadId.values())
    resolutions.sort((a, b) => a.created_at - b.created_at);
  return { byFile, resolutionsByThreadId, repliesByCommentId, total: comments.length };
}

function commentsWhere(
  index: InlineCommentIndex,
  filePath: string,
  side: DiffLineSide,
  isThere: (first: number, last: number) => boolean,
): NostrEvent[] {
  return (index.byFile.get(filePath) ?? [])
    .filter(({ location: { lineRange, lineSide } }) => {
      if (!lineRange || (side === "del") !== (lineSide === "del")) return false;
      const [first, last] = lineRange;
      return first <= last && isThere(first, last);
    })
    .map(({ event }) => event);
}

/** The comments whose range covers the line. */
export function commentsAtLine(
  index: InlineCommentIndex,
  filePath: string,
  line: number,
  side: DiffLineSide = "normal",
): NostrEvent[] {
  return commentsWhere(index, filePath, side, (first, last) => first <= line && line <= last);
}

/** The comments whose range ends on the line, which is where their thread is shown. */
export function commentsEndingAtLine(
  index: InlineCommentIndex,
  filePath: string,
  line: number,
  side: DiffLineSide = "normal",
): NostrEvent[] {
  return commentsWhere(index, filePath, side, (_, last) => last === line);
}

/** The comments, each followed by all its replies, oldest first; each event once. */
export function flattenCommentThread(
  comments: readonly NostrEvent[],
  index: InlineCommentIndex,
): NostrEvent[] {
  const thread = new Map<string, NostrEvent>();
  const open = comments.toReversed();
  for (let next = open.pop(); next; next = open.pop()) {
    if (thread.has(next.id)) continue;
    thread.set(next.id, next);
    const replies = index.repliesByCommentId.get(next.id) ?? [];
    open.push(...replies.toSorted((a, b) => a.created_at - b.created_at).reverse());
  }
  return [...thread.values()];
}
