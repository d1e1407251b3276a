import { joinBytes } from "@/lib/byte-streams";
import { compareByRareLines } from "@/lib/compare-by-rare-lines";
import { type Change, changesOf, linesOf, numberLines } from "@/lib/compare-lines";

/** Gives each byte a letter of its own, so that lines are equal only when their bytes are. */
const byteLetters = new TextDecoder("windows-1252");

/** One of the three texts, by its lines. */
interface Text {
  bytes: Uint8Array;
  /** Where each line begins, and where the last one ends. */
  starts: Int32Array;
  /** Equal lines of the three texts have equal numbers. */
  ids: Int32Array;
}

function* readText(bytes: Uint8Array, numbers: Map<string, number>): Generator<void, Text> {
  const lines = yield* linesOf(byteLetters.decode(bytes));
  const starts = new Int32Array(lines.length + 1);
  for (const [index, line] of lines.entries()) starts[index + 1] = (starts[index] ?? 0) + line.length;
  return { bytes, starts, ids: yield* numberLines(lines, numbers) };
}

/** Lines of both sides that take the place of the same lines of the base. */
interface Hunk {
  /** Who changed them. */
  by: "target" | "branch" | "both";
  targetStart: number;
  targetEnd: number;
  branchStart: number;
  branchEnd: number;
}

/** Hunks that touch in either text are one: nobody can tell in which order their lines belong. */
function addHunk(hunks: Hunk[], hunk: Hunk): void {
  const last = hunks.at(-1);
  if (!last || (hunk.targetStart > last.targetEnd && hunk.branchStart > last.branchEnd)) {
    hunks.push(hunk);
    return;
  }
  if (last.by !== hunk.by) last.by = "both";
  last.targetEnd = hunk.targetEnd;
  last.branchEnd = hunk.branchEnd;
}

function sameLines(a: Int32Array, aStart: number, aEnd: number, b: Int32Array, bStart: number, bEnd: number) {
  if (aEnd - aStart !== bEnd - bStart) return false;
  for (let line = 0; line < aEnd - aStart; line++) if (a[aStart + line] !== b[bStart + line]) return false;
  return true;
}

/** Brings together what both sides did to the base, from top to bottom. Equal changes need no hunk. */
function alignChanges(
  target: Text,
  branch: Text,
  targetChanges: readonly Change[],
  branchChanges: readonly Change[],
): Hunk[] {
  const hunks: Hunk[] = [];
  let [nextOfTarget, nextOfBranch] = [0, 0];
  // How many lines each side has gained above, so that unchanged lines of the base are found in it.
  let [targetGain, branchGain] = [0, 0];
  for (;;) {
    const ofTarget = targetChanges[nextOfTarget];
    const ofBranch = branchChanges[nextOfBranch];
    if (!ofTarget && !ofBranch) return hunks;
    if (ofTarget && (!ofBranch || ofTarget.oldEnd < ofBranch.oldStart)) {
      const { oldStart, oldEnd, newStart: targetStart, newEnd: targetEnd } = ofTarget;
      const [branchStart, branchEnd] = [oldStart + branchGain, oldEnd + branchGain];
      addHunk(hunks, { by: "target", targetStart, targetEnd, branchStart, branchEnd });
    } else if (ofBranch && (!ofTarget || ofBranch.oldEnd < ofTarget.oldStart)) {
      const { oldStart, oldEnd, newStart: branchStart, newEnd: branchEnd } = ofBranch;
      const [targetStart, targetEnd] = [oldStart + targetGain, oldEnd + targetGain];
      addHunk(hunks, { by: "branch", targetStart, targetEnd, branchStart, branchEnd });
    } else if (ofTarget && ofBranch && !isSameChange(target, branch, ofTarget, ofBranch)) {
      const start = Math.min(ofTarget.oldStart, ofBranch.oldStart);
      const end = Math.max(ofTarget.oldEnd, ofBranch.oldEnd);
      addHunk(hunks, {
        by: "both",
        targetStart: ofTarget.newStart - (ofTarget.oldStart - start),
        targetEnd: ofTarget.newEnd + (end - ofTarget.oldEnd),
        branchStart: ofBranch.newStart - (ofBranch.oldStart - start),
        branchEnd: ofBranch.newEnd + (end - ofBranch.oldEnd),
      });
    }
    // The change that reaches further down may touch the next one of the other side as well.
    const [targetReach, branchReach] = [ofTarget?.oldEnd ?? Infinity, ofBranch?.oldEnd ?? Infinity];
    if (ofTarget && targetReach <= branchReach) {
      targetGain = ofTarget.newEnd - ofTarget.oldEnd;
      nextOfTarget++;
    }
    if (ofBranch && branchReach <= targetReach) {
      branchGain = ofBranch.newEnd - ofBranch.oldEnd;
      nextOfBranch++;
    }
  }
}

function isSameChange(target: Text, branch: Text, ofTarget: Change, ofBranch: Change): boolean {
  return (
    ofTarget.oldStart === ofBranch.oldStart &&
    ofTarget.oldEnd === ofBranch.oldEnd &&
    sameLines(target.ids, ofTarget.newStart, ofTarget.newEnd, branch.ids, ofBranch.newStart, ofBranch.newEnd)
  );
}

const isConflict = (hunk: Hunk, target: Text, branch: Text) =>
  hunk.by === "both" &&
  (hunk.targetStart === hunk.targetEnd ||
    !sameLines(target.ids, hunk.targetStart, hunk.targetEnd, branch.ids, hunk.branchStart, hunk.branchEnd));

/** Two conflicts with no more lines than this between them are told as one. */
const MOST_LINES_BETWEEN = 3;

/** Parts a conflict where both sides have lines in common. */
function* partConflict(hunk: Hunk, target: Text, branch: Text, idCount: number): Generator<void, Hunk[]> {
  const { targetStart, targetEnd, branchStart, branchEnd } = hunk;
  if (targetStart === targetEnd || branchStart === branchEnd) return [hunk];
  const ofTarget = target.ids.subarray(targetStart, targetEnd);
  const ofBranch = branch.ids.subarray(branchStart, branchEnd);
  return changesOf(yield* compareByRareLines(ofTarget, ofBranch, idCount)).map((change) => ({
    by: "both",
    targetStart: targetStart + change.oldStart,
    targetEnd: targetStart + change.oldEnd,
    branchStart: branchStart + change.newStart,
    branchEnd: branchStart + change.newEnd,
  }));
}

const marker = (sign: string, name = "") => new TextEncoder().encode(`${sign.repeat(9)}${name}\n`);

/** Leaves of the conflicts what people would have to decide. */
function* narrowConflicts(
  hunks: readonly Hunk[],
  target: Text,
  branch: Text,
  idCount: number,
): Generator<void, Hunk[]> {
  const narrowed: Hunk[] = [];
  for (const hunk of hunks) {
    if (!isConflict(hunk, target, branch)) {
      narrowed.push(hunk);
      continue;
    }
    for (const part of yield* partConflict(hunk, target, branch, idCount)) {
      const last = narrowed.at(-1);
      const isNear =
        last && isConflict(last, target, branch) && part.targetStart - last.targetEnd <= MOST_LINES_BETWEEN;
      if (isNear) Object.assign(last, { targetEnd: part.targetEnd, branchEnd: part.branchEnd });
      else narrowed.push(part);
    }
  }
  return narrowed;
}

/** What becomes of lines that both sides changed. */
export type TextConflicts = "refuse" | "mark" | "target";

/**
 * Merges what two sides made of one text, as git does. When they changed the same lines, or lines next to one another,
 * in different ways, there is no result, or one with both versions between marks, or with that of the target.
 */
export function* mergeTexts(
  baseBytes: Uint8Array,
  targetBytes: Uint8Array,
  branchBytes: Uint8Array,
  conflicts: TextConflicts = "refuse",
): Generator<void, Uint8Array | undefined> {
  const numbers = new Map<string, number>();
  const base = yield* readText(baseBytes, numbers);
  const target = yield* readText(targetBytes, numbers);
  const branch = yield* readText(branchBytes, numbers);
  const changesTo = function* (side: Text) {
    return changesOf(yield* compareByRareLines(base.ids, side.ids, numbers.size));
  };
  const ofTarget = yield* changesTo(target);
  const ofBranch = yield* changesTo(branch);
  if (ofTarget.length === 0) return branchBytes;
  if (ofBranch.length === 0) return targetBytes;

  const aligned = alignChanges(target, branch, ofTarget, ofBranch);
  if (conflicts === "refuse" && aligned.some((hunk) => isConflict(hunk, target, branch))) return undefined;
  const hunks = yield* narrowConflicts(aligned, target, branch, numbers.size);
  const linesOfSide = ({ bytes, starts }: Text, start: number, end?: number) =>
    bytes.subarray(starts[start], end === undefined ? undefined : starts[end]);
  const pieces: Uint8Array[] = [];
  let written = 0;
  for (const hunk of hunks) {
    const { by, targetStart, targetEnd, branchStart, branchEnd } = hunk;
    const ofBranch = linesOfSide(branch, branchStart, branchEnd);
    if (by === "branch") {
      pieces.push(linesOfSide(target, written, targetStart), ofBranch);
    } else if (conflicts === "mark" && isConflict(hunk, target, branch)) {
      pieces.push(linesOfSide(target, written, targetStart), marker("<", " 1"));
      pieces.push(linesOfSide(target, targetStart, targetEnd), marker("="), ofBranch, marker(">", " 2"));
    } else {
      continue;
    }
    written = targetEnd;
  }
  return joinBytes([...pieces, linesOfSide(target, written)]);
}
