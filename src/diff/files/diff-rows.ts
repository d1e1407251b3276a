import { LONG_LINE_THRESHOLD, textColumns } from "@/ui/source-text/source-lines";
import type { DiffHunk, DiffLineChange, TextDifference } from "../file-diff";
import { type DiffLineKey, diffLineKey } from "../selection/diff-selection";

/** Lines that are drawn and coloured together, so that a change touches few of them. */
export interface DiffBlock {
  /** The hunk that begins with the block. */
  hunk?: DiffHunk;
  lines: readonly DiffLineChange[];
  keys: readonly DiffLineKey[];
  /** What is found in the lines while they aren't drawn: their text, without most of the very long ones. */
  text: string;
  /** How many columns each line takes. */
  widths: readonly number[];
}

export interface DiffRows {
  blocks: readonly DiffBlock[];
  lineOrder: readonly DiffLineKey[];
  hasLongLines: boolean;
  widest: number;
  lastNumber: number;
  /** Some of the changed lines end as on Windows and others don't, which must be seen. */
  mixesLineEnds: boolean;
}

export const NO_ROWS: DiffRows = {
  blocks: [],
  lineOrder: [],
  hasLongLines: false,
  widest: 0,
  lastNumber: 0,
  mixesLineEnds: false,
};

/** In the new text, or else in the old one. */
const lineNumber = (line: DiffLineChange) => (line.type === "normal" ? line.ln2 : line.ln);

export const keyOfLine = (line: DiffLineChange) => diffLineKey(line.type, lineNumber(line));

const LONGEST_BARE_LINE = 1_000;
const BLOCK_LINES = 50;
const LONGEST_BLOCK = 100;

/** Blocks end between changes where they can: what was removed is compared with what came in its place. */
function* blocksOf(hunk: DiffHunk): Generator<DiffBlock> {
  let start = 0;
  for (let end = 1; end <= hunk.changes.length; end++) {
    const length = end - start;
    const betweenChanges = hunk.changes[end]?.type === "normal";
    const full = length >= BLOCK_LINES && (betweenChanges || length >= LONGEST_BLOCK);
    if (!full && end < hunk.changes.length) continue;
    const lines = hunk.changes.slice(start, end);
    yield {
      ...(start === 0 && { hunk }),
      lines,
      keys: lines.map(keyOfLine),
      text: lines.map(({ text }) => text.slice(0, LONGEST_BARE_LINE)).join("\n"),
      widths: lines.map((line) => textColumns(line.text)),
    };
    start = end;
  }
}

const known = new WeakMap<TextDifference, DiffRows>();

/** How the lines of a file's diff are shown; the same for the same file. */
export function diffRows(file: TextDifference): DiffRows {
  const made = known.get(file);
  if (made) return made;
  const blocks = file.hunks.flatMap((hunk) => [...blocksOf(hunk)]);
  const lines = file.hunks.flatMap(({ changes }) => changes);
  const changed = lines.filter(({ type }) => type !== "normal");
  const endsAsOnWindows = ({ text }: DiffLineChange) => text.endsWith("\r");
  const rows = {
    blocks,
    lineOrder: blocks.flatMap(({ keys }) => keys),
    hasLongLines: lines.some(({ text }) => text.length > LONG_LINE_THRESHOLD),
    widest: blocks.reduce(
      (most, { widths }) => widths.reduce((wider, width) => Math.max(wider, width), most),
      0,
    ),
    lastNumber: lines.reduce((last, line) => Math.max(last, lineNumber(line)), 0),
    mixesLineEnds: changed.some(endsAsOnWindows) && !changed.every(endsAsOnWindows),
  };
  known.set(file, rows);
  return rows;
}
