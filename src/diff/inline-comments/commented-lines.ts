import type { NostrEvent } from "applesauce-core/helpers/event";
import type { NewInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import {
  commentsAtLine,
  commentsEndingAtLine,
  type InlineCommentIndex,
} from "@/events/discussion/inline-comment-index";
import type { DiffLineChange } from "../file-diff";
import { type DiffLineKey, diffLineKey } from "../selection/diff-selection";

/** What was said about the lines of one file's diff. */
export interface CommentedLines {
  /** The comments whose last line it is. */
  readonly ending: ReadonlyMap<DiffLineKey, readonly NostrEvent[]>;
  /** The lines that some comment is about. */
  readonly covered: ReadonlySet<DiffLineKey>;
}

const NONE: CommentedLines = { ending: new Map(), covered: new Set() };

const splitKey = (key: DiffLineKey) => {
  const [type, line] = key.split(":");
  return { side: type === "add" || type === "del" ? type : ("normal" as const), line: Number(line) };
};

export function commentedLines(
  index: InlineCommentIndex,
  /** The file's own, and the one that it had before: comments name what it was called when they were written. */
  paths: readonly string[],
  lineOrder: readonly DiffLineKey[],
): CommentedLines {
  if (!paths.some((path) => index.byFile.has(path))) return NONE;
  const ending = new Map<DiffLineKey, readonly NostrEvent[]>();
  const covered = new Set<DiffLineKey>();
  for (const key of lineOrder) {
    const { side, line } = splitKey(key);
    if (paths.every((path) => commentsAtLine(index, path, line, side).length === 0)) continue;
    covered.add(key);
    const comments = paths.flatMap((path) => commentsEndingAtLine(index, path, line, side));
    if (comments.length > 0) ending.set(key, comments);
  }
  return { ending, covered };
}

/** The lines that a new comment is about, and the one below which it is written. */
export interface ChosenLines extends Pick<NewInlineCommentLocation, "lineSide"> {
  readonly below: DiffLineKey;
  /** "12", or "12-15" */
  readonly line: string;
}

/** Where a comment is written within the diff of a file. */
export interface LineComposer {
  readonly openOn: (key: DiffLineKey) => void;
  /** Opens it once more where it was. */
  readonly reopen: (lines: ChosenLines) => void;
  readonly close: () => void;
}

/**
 * What a comment on the selected lines is about. A range counts in one of the two texts: with deleted lines among them
 * it is the old one, and reaches from the first deleted line to the last, where its thread will stand.
 */
export function chosenLines(selected: readonly DiffLineChange[]): ChosenLines | undefined {
  const deleted = selected.flatMap((line) => (line.type === "del" ? [line.ln] : []));
  const numbers =
    deleted.length > 0
      ? deleted
      : selected.flatMap((line) =>
          line.type === "normal" ? [line.ln2] : line.type === "add" ? [line.ln] : [],
        );
  const [first, last] = [numbers[0], numbers.at(-1)];
  if (first === undefined || last === undefined) return undefined;
  const line = first === last ? `${first}` : `${first}-${last}`;
  if (deleted.length > 0) return { below: diffLineKey("del", last), line, lineSide: "del" };
  return { below: diffLineKey(selected.at(-1)?.type === "add" ? "add" : "normal", last), line };
}
