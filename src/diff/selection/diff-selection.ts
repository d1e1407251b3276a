import {
  type DiffLineAnchor,
  type DiffSide,
  diffLineAnchorId,
  diffLineRangeHash,
} from "@/ui/source-text/line-anchors";
import type { DiffLineChange } from "../file-diff";

type LineType = DiffLineChange["type"];

/**
 * Names a line within the diff of one file: its type and its number. Deleted lines count in the old text, all
 * others in the new one.
 */
export type DiffLineKey = `${LineType}:${number}`;

export function diffLineKey(type: LineType, line: number): DiffLineKey {
  return `${type}:${line}`;
}

export function diffLineKeyType(key: DiffLineKey): LineType {
  return key.startsWith("add:") ? "add" : key.startsWith("del:") ? "del" : "normal";
}

const lineOfKey = (key: DiffLineKey) => Number(key.slice(key.indexOf(":") + 1));

/** A selection lies in one of the two texts: what only the other one has is left out. */
export function lineSideMatches(anchor: LineType, line: LineType): boolean {
  return line === "normal" || (line === "del") === (anchor === "del");
}

/** The lines between two others, both included, in the order shown; none when either isn't there. */
export function selectedDiffLineKeys(
  anchor: DiffLineKey | undefined,
  head: DiffLineKey | undefined,
  lineOrder: readonly DiffLineKey[],
): Set<DiffLineKey> {
  if (anchor === undefined) return new Set();
  const ends = [lineOrder.indexOf(anchor), lineOrder.indexOf(head ?? anchor)];
  const first = Math.min(...ends);
  if (first < 0) return new Set();
  const type = diffLineKeyType(anchor);
  const between = lineOrder.slice(first, Math.max(...ends) + 1);
  return new Set(between.filter((key) => lineSideMatches(type, diffLineKeyType(key))));
}

/** Where an arrow key leads from a line. A selection that grows passes over the lines of the other text. */
export function nextDiffLineKey(
  from: DiffLineKey,
  step: 1 | -1,
  lineOrder: readonly DiffLineKey[],
  growsFrom?: DiffLineKey,
): DiffLineKey | undefined {
  for (let index = lineOrder.indexOf(from) + step; ; index += step) {
    const key = lineOrder[index];
    if (!key || !growsFrom || lineSideMatches(diffLineKeyType(growsFrom), diffLineKeyType(key))) return key;
  }
}

const sideOf = (key: DiffLineKey): DiffSide => (diffLineKeyType(key) === "del" ? "del" : "new");

/** The id of the row that shows the line. */
export function lineAnchorOfKey(fileId: string, key: DiffLineKey): string {
  return diffLineAnchorId(fileId, lineOfKey(key), sideOf(key));
}

/**
 * The address of the selected lines. A selection of deleted lines may also hold lines that stayed, so its first and its
 * last line are each named in their own text.
 */
export function selectionHash(fileId: string, selected: ReadonlySet<DiffLineKey>): string {
  const keys = [...selected];
  const [first, last] = [keys[0], keys.at(-1)];
  if (!first || !last) return "";
  return diffLineRangeHash(fileId, lineOfKey(first), lineOfKey(last), sideOf(first), sideOf(last));
}

/** The lines that an address names, as the ends of a selection; undefined when the diff doesn't show them. */
export function linkedSelection(
  linked: DiffLineAnchor,
  lineOrder: readonly DiffLineKey[],
): { anchor: DiffLineKey; head: DiffLineKey } | undefined {
  if (linked.side === null) return undefined;
  const keyOf = (line: number, side: DiffSide) =>
    [diffLineKey(side === "del" ? "del" : "add", line), diffLineKey("normal", line)].find((key) =>
      lineOrder.includes(key),
    );
  const start = keyOf(linked.startLine, linked.side);
  if (!start) return undefined;
  const end = keyOf(linked.endLine, linked.endSide) ?? start;
  // Deleted lines are only selected from a deleted one on.
  return diffLineKeyType(end) === "del" ? { anchor: end, head: start } : { anchor: start, head: end };
}
