import { joinBytes } from "@/lib/byte-streams";
import type { DiffHunk, DiffLineChange } from "../file-diff";

const LINE_FEED = 0x0a;
const PLACES_AT_A_TIME = 5_000;
/** So many lines around a change may differ from what its patch expects. */
const MOST_ODD_LINES = 3;

const textEncoder = new TextEncoder();
const textDecoder = new TextDecoder("utf-8", { ignoreBOM: true });

/**
 * "exact": a patch on the text that it was made from. "near": the text may have changed elsewhere since. "sure": it may be
 * another text, so that the nearest of several places needn't be the one that people were shown.
 */
export type PatchFit = "exact" | "near" | "sure";

/** A text in its own bytes: line ends, and lines that are no UTF-8, stay as they are. */
class TextLines {
  /** Where each line starts, and where the last one ends. */
  private readonly starts = [0];

  constructor(private readonly bytes: Uint8Array) {
    for (let at = bytes.indexOf(LINE_FEED); at >= 0; at = bytes.indexOf(LINE_FEED, at + 1)) {
      this.starts.push(at + 1);
    }
    if (this.starts.at(-1) !== bytes.length) this.starts.push(bytes.length);
  }

  get count(): number {
    return this.starts.length - 1;
  }

  slice(line: number, end: number): Uint8Array {
    return this.bytes.subarray(this.starts[line], this.starts[end]);
  }

  isAt(line: number, { bytes, isDamaged }: HunkLine): boolean {
    if (isDamaged) return textDecoder.decode(this.slice(line, line + 1)) === textDecoder.decode(bytes);
    const start = this.starts[line] ?? 0;
    if ((this.starts[line + 1] ?? 0) - start !== bytes.length) return false;
    for (let i = 0; i < bytes.length; i++) if (this.bytes[start + i] !== bytes[i]) return false;
    return true;
  }
}

interface HunkLine {
  type: DiffLineChange["type"];
  bytes: Uint8Array;
  /** Patches travel as texts: bytes that are no UTF-8 arrive as replacement characters. */
  isDamaged: boolean;
  /** Whether it may differ in the text: removed lines and the neighbours of a change may not. */
  mayDiffer: boolean;
}

function readLines(changes: readonly DiffLineChange[]): HunkLine[] {
  const isChange = (index: number) => (changes[index]?.type ?? "normal") !== "normal";
  return changes.map(({ type, text, noNewline }, index) => ({
    type,
    bytes: textEncoder.encode(noNewline ? text : `${text}\n`),
    isDamaged: text.includes("\ufffd"),
    mayDiffer: ![index - 1, index, index + 1].some(isChange),
  }));
}

/**
 * Where the hunk fits: at the place nearest to the expected one that has all its lines, as git finds it. Otherwise where
 * only lines further from the changes differ, if there is no doubt about the place. To be sure, there must be none either
 * where all lines fit, but at the very place that the patch names.
 */
function* findPlace(
  text: TextLines,
  lines: readonly HunkLine[],
  /** Where the patch says, and how much further down the last hunk was found. */
  { start, drift }: { start: number; drift: number },
  { first, fit }: { first: number; fit: PatchFit },
): Generator<void, number | undefined> {
  const expected = start + drift;
  const atStart = start === 0;
  const old = lines.filter(({ type }) => type !== "add");
  const last = text.count - old.length;
  // Without lines around a change on one side, the text begins or ends there.
  const onlyStart = atStart && lines[0]?.type !== "normal";
  const onlyEnd = lines.at(-1)?.type !== "normal";
  const oddLinesAt = (place: number): number => {
    let odd = 0;
    for (let i = 0; i < old.length; i++) {
      const line = old[i];
      if (!line || text.isAt(place + i, line)) continue;
      if (!line.mayDiffer || ++odd > MOST_ODD_LINES) return Number.POSITIVE_INFINITY;
    }
    return odd;
  };

  const middle = Math.min(Math.max(expected, first), last);
  if (middle < first) return undefined;
  if (fit === "exact") return middle === expected && oddLinesAt(expected) === 0 ? expected : undefined;
  let best = { place: -1, odd: Number.POSITIVE_INFINITY, count: 0 };
  const furthest = Math.max(middle - first, last - middle);
  for (let distance = 0; distance <= furthest; distance++) {
    for (const place of distance === 0 ? [middle] : [middle - distance, middle + distance]) {
      if (place < first || place > last) continue;
      if ((onlyStart && place !== 0) || (onlyEnd && place !== last)) continue;
      const odd = oddLinesAt(place);
      // A text that doesn't begin as expected has grown there, which is odd in itself.
      const isClear = fit === "near" || (place === start && drift === 0);
      if (odd === 0 && (place === 0 || !atStart) && isClear) return place;
      if (odd < best.odd) best = { place, odd, count: 1 };
      else if (odd === best.odd) best.count++;
    }
    if (distance % PLACES_AT_A_TIME === 0) yield;
  }
  return best.count === 1 && best.odd <= MOST_ODD_LINES ? best.place : undefined;
}

/** What the hunks make of a text; undefined when they don't fit it. */
export function* applyFilePatch(
  content: Uint8Array,
  hunks: readonly DiffHunk[],
  fit: PatchFit,
): Generator<void, Uint8Array | undefined> {
  const text = new TextLines(content);
  const parts: Uint8Array[] = [];
  let next = 0;
  let drift = 0;
  for (const { oldStart, changes, isCutShort } of hunks) {
    if (isCutShort) return undefined;
    yield;
    const lines = readLines(changes);
    const isOnlyAdded = changes.every(({ type }) => type === "add");
    const start = isOnlyAdded ? oldStart : Math.max(oldStart - 1, 0); // it names the line before an empty range
    const place = yield* findPlace(text, lines, { start, drift }, { first: next, fit });
    if (place === undefined) return undefined;
    drift = place - start;
    parts.push(text.slice(next, place));
    next = place;
    for (const { type, bytes } of lines) {
      if (type === "add") parts.push(bytes);
      else if (type === "normal") parts.push(text.slice(next, next + 1));
      if (type !== "add") next++;
    }
  }
  parts.push(text.slice(next, text.count));
  return joinBytes(parts);
}
