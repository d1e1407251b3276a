import { diffArrays } from "diff";
import type { TextRange } from "@/ui/source-text/line-content";
import type { DiffLineChange } from "../file-diff";

/** Larger blocks were rewritten: there is no telling which line became which. */
const MOST_LINES = 40;
const LONGEST_LINE = 1_000;
/** Lines that share less of their text are not the same line changed. */
const LEAST_SHARED = 0.4;
/** Marks over most of a line tell no more than the colour of the line. */
const MOST_MARKED = 0.6;

interface Line {
  change: DiffLineChange;
  /** Names, numbers, blanks and single signs. */
  words: string[];
  lengthByWord: Map<string, number>;
  length: number;
}

function lineOf(change: DiffLineChange): Line {
  const words = change.text.match(/[\p{L}\p{N}_]+|\s+|./gsu) ?? [];
  const lengthByWord = new Map<string, number>();
  let length = 0;
  for (const word of words) {
    if (word.trim() === "") continue;
    lengthByWord.set(word, (lengthByWord.get(word) ?? 0) + word.length);
    length += word.length;
  }
  return { change, words, lengthByWord, length };
}

/** How much of two lines is the same, from 0 to 1, wherever it stands. */
function sharedPart(a: Line, b: Line): number {
  if (a.length + b.length === 0) return 0;
  let shared = 0;
  for (const [word, length] of a.lengthByWord) shared += Math.min(length, b.lengthByWord.get(word) ?? 0);
  return (2 * shared) / (a.length + b.length);
}

/** Which added line a removed one became: as much as possible is kept, and their order stays. */
function pairLines(removed: readonly Line[], added: readonly Line[]): [Line, Line][] {
  const columns = added.length + 1;
  const kept = new Float64Array((removed.length + 1) * columns);
  const shared = new Float64Array(kept.length);
  const at = (row: number, column: number) => kept[row * columns + column] ?? 0;
  for (let row = removed.length - 1; row >= 0; row--) {
    for (let column = added.length - 1; column >= 0; column--) {
      const [before, after] = [removed[row], added[column]];
      const part = before && after ? sharedPart(before, after) : 0;
      const cell = row * columns + column;
      shared[cell] = part;
      const paired = part < LEAST_SHARED ? 0 : part + at(row + 1, column + 1);
      kept[cell] = Math.max(paired, at(row + 1, column), at(row, column + 1));
    }
  }
  const pairs: [Line, Line][] = [];
  let row = 0;
  let column = 0;
  while (at(row, column) > 0) {
    const [before, after] = [removed[row], added[column]];
    if (at(row, column) === at(row + 1, column)) row++;
    else if (at(row, column) === at(row, column + 1)) column++;
    else {
      if (before && after) pairs.push([before, after]);
      row++;
      column++;
    }
  }
  return pairs;
}

/** Marks that stand nearly side by side read better as one. */
function joinMarks(marks: TextRange[], text: string): TextRange[] {
  const joined: TextRange[] = [];
  for (const mark of marks) {
    const last = joined.at(-1);
    const between = last && text.slice(last[1], mark[0]);
    if (last && between !== undefined && between.length < 3 && !/[\p{L}\p{N}]/u.test(between)) {
      joined[joined.length - 1] = [last[0], mark[1]];
    } else joined.push(mark);
  }
  return joined;
}

function markedPart(marks: readonly TextRange[], { text }: DiffLineChange): number {
  return marks.reduce((sum, [start, end]) => sum + end - start, 0) / text.length;
}

function markPair([before, after]: [Line, Line], marks: Map<DiffLineChange, readonly TextRange[]>): void {
  const [old, fresh] = [before.words, after.words];
  const shorter = Math.min(old.length, fresh.length);
  let start = 0;
  while (start < shorter && old[start] === fresh[start]) start++;
  let tail = 0;
  while (tail < shorter - start && old.at(-1 - tail) === fresh.at(-1 - tail)) tail++;

  const removed: TextRange[] = [];
  const added: TextRange[] = [];
  let oldAt = old.slice(0, start).join("").length;
  let newAt = oldAt;
  const parts = diffArrays(old.slice(start, old.length - tail), fresh.slice(start, fresh.length - tail));
  for (const part of parts) {
    const { length } = part.value.join("");
    if (part.removed) removed.push([oldAt, oldAt + length]);
    if (part.added) added.push([newAt, newAt + length]);
    if (!part.added) oldAt += length;
    if (!part.removed) newAt += length;
  }
  const oldMarks = joinMarks(removed, before.change.text);
  const newMarks = joinMarks(added, after.change.text);
  if (markedPart(oldMarks, before.change) > MOST_MARKED && markedPart(newMarks, after.change) > MOST_MARKED)
    return;
  marks.set(before.change, oldMarks);
  marks.set(after.change, newMarks);
}

/** Where lines that were changed, not replaced, differ from what they were: parts of their text without its sign. */
export function changedWords(
  lines: readonly DiffLineChange[],
): ReadonlyMap<DiffLineChange, readonly TextRange[]> {
  const marks = new Map<DiffLineChange, readonly TextRange[]>();
  for (let start = 0; start < lines.length; start++) {
    if (lines[start]?.type !== "del") continue;
    let middle = start;
    while (lines[middle]?.type === "del") middle++;
    let end = middle;
    while (lines[end]?.type === "add") end++;
    const block = lines.slice(start, end);
    const comparable =
      middle - start <= MOST_LINES &&
      end - middle <= MOST_LINES &&
      block.every(({ text }) => text.length <= LONGEST_LINE);
    if (comparable && end > middle) {
      const read = block.map(lineOf);
      for (const pair of pairLines(read.slice(0, middle - start), read.slice(middle - start))) {
        markPair(pair, marks);
      }
    }
    start = end - 1;
  }
  return marks;
}
