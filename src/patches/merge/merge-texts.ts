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
function alignChanges(target: Text, branch: Text, ofTarget: Change[], ofBranch: Change[]): Hunk[] {
  const hunks: Hunk[] = [];
  let [t, b] = [0, 0];
  // How many lines the changes so far have added to each side.
  let [targetShift, branchShift] = [0, 0];
  for (;;) {
    const [mine, yours] = [ofTarget[t], ofBranch[b]];
    if (mine && (!yours || mine.oldEnd < yours.oldStart)) {
      const [branchStart, branchEnd] = [mine.oldStart + branchShift, mine.oldEnd + branchShift];
      addHunk(hunks, {
        by: "target",
        targetStart: mine.newStart,
        targetEnd: mine.newEnd,
        branchStart,
        branchEnd,
      });
    } else if (yours && (!mine || yours.oldEnd < mine.oldStart)) {
      const [targetStart, targetEnd] = [yours.oldStart + targetShift, yours.oldEnd + targetShift];
      addHunk(hunks, {
        by: "branch",
        targetStart,
        targetEnd,
        branchStart: yours.newStart,
        branchEnd: yours.newEnd,
      });
    } else if (mine && yours) {
      const isSame =
        mine.oldStart === yours.oldStart &&
        mine.oldEnd === yours.oldEnd &&
        sameLines(target.ids, mine.newStart, mine.newEnd, branch.ids, yours.newStart, yours.newEnd);
      if (!isSame) {
        const start = Math.min(mine.oldStart, yours.oldStart);
        const end = Math.max(mine.oldEnd, yours.oldEnd);
        addHunk(hunks, {
          by: "both",
          targetStart: mine.newStart - (mine.oldStart - start),
          targetEnd: mine.newEnd + (end - mine.oldEnd),
          branchStart: yours.newStart - (yours.oldStart - start),
          branchEnd: yours.newEnd + (end - yours.oldEnd),
        });
      }
    } else {
      return hunks;
    }
    const [mineEnd, yoursEnd] = [mine?.oldEnd ?? Infinity, yours?.oldEnd ?? Infinity];
    if (mine && mineEnd <= yoursEnd) {
      targetShift = mine.newEnd - mine.oldEnd;
      t++;
    }
    if (yours && yoursEnd <= mineEnd) {
      branchShift = yours.newEnd - yours.oldEnd;
      b++;
    }
  }
}

/**
 * Merges what two sides made of one text, as git does: undefined when they changed the same lines, or lines next to one
 * another, in different ways.
 */
export function* mergeTexts(
  baseBytes: Uint8Array,
  targetBytes: Uint8Array,
  branchBytes: Uint8Array,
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

  const pieces: Uint8Array[] = [];
  let written = 0;
  for (const hunk of alignChanges(target, branch, ofTarget, ofBranch)) {
    const { by, targetStart, targetEnd, branchStart, branchEnd } = hunk;
    if (by === "target") continue;
    if (by === "both") {
      const isEmpty = targetStart === targetEnd;
      if (isEmpty || !sameLines(target.ids, targetStart, targetEnd, branch.ids, branchStart, branchEnd)) {
        return undefined;
      }
      continue;
    }
    pieces.push(target.bytes.subarray(target.starts[written], target.starts[targetStart]));
    pieces.push(branch.bytes.subarray(branch.starts[branchStart], branch.starts[branchEnd]));
    written = targetEnd;
  }
  return joinBytes([...pieces, target.bytes.subarray(target.starts[written])]);
}
