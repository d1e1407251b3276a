import { type Change, changesOf, compareLines, linesOf } from "@/lib/compare-lines";
import { decodeLine, decodeUtf8 } from "@/lib/text-bytes";
import type { DiffHunk, DiffLineChange, TextDifference } from "../file-diff";

const CONTEXT_LINES = 3;
const LONGEST_HEADING = 80;
const LINES_AT_A_TIME = 5_000;

type LineText = Pick<DiffLineChange, "text" | "notUtf8" | "noNewline">;

/** Two texts in one form, in which lines are equal only when their bytes are. */
interface Texts {
  old: string;
  new: string;
  /** What people read in a line. */
  show: (line: string) => LineText;
}

function readTexts(before: Uint8Array, after: Uint8Array): Texts {
  const [oldText, newText] = [decodeUtf8(before), decodeUtf8(after)];
  if (oldText !== undefined && newText !== undefined) {
    return { old: oldText, new: newText, show: (text) => ({ text }) };
  }
  return {
    old: bytesAsLetters(before),
    new: bytesAsLetters(after),
    show: (line) => decodeLine(Uint8Array.from(line, (letter) => letter.charCodeAt(0))),
  };
}

/** Each byte becomes the character of its number. */
function bytesAsLetters(content: Uint8Array): string {
  const pieces: string[] = [];
  for (let start = 0; start < content.length; start += 8192) {
    pieces.push(String.fromCharCode(...content.subarray(start, start + 8192)));
  }
  return pieces.join("");
}

/** Changes so near to one another that their context lines touch. */
function groupChanges(changes: Change[]): [Change, ...Change[]][] {
  const groups: [Change, ...Change[]][] = [];
  for (const change of changes) {
    const group = groups.at(-1);
    const before = group?.at(-1);
    if (group && before && change.oldStart - before.oldEnd <= 2 * CONTEXT_LINES) group.push(change);
    else groups.push([change]);
  }
  return groups;
}

/** How git names lines of a text: an empty range by the line before it. */
function rangeOf(start: number, end: number) {
  const first = start === end ? start : start + 1;
  return { first, text: end - start === 1 ? `${first}` : `${first},${end - start}` };
}

/**
 * What makes the new text from the old one, as git tells it: with three lines of context, and each hunk under the
 * nearest line above it that begins something, such as a function.
 */
export function* makeHunks(before: Uint8Array, after: Uint8Array): Generator<void, TextDifference> {
  const texts = readTexts(before, after);
  yield;
  const oldLines = yield* linesOf(texts.old);
  const newLines = yield* linesOf(texts.new);
  const changed = yield* compareLines(oldLines, newLines);
  const hunks: DiffHunk[] = [];
  let additions = 0;
  let deletions = 0;

  let heading: string[] = [];
  let headingSearched = 0;
  for (const group of groupChanges(changesOf(changed))) {
    const first = group[0];
    const last = group.at(-1) ?? first;
    const lead = Math.min(CONTEXT_LINES, first.oldStart);
    const oldStart = first.oldStart - lead;
    const newStart = first.newStart - lead;
    const oldEnd = Math.min(last.oldEnd + CONTEXT_LINES, oldLines.length);
    const newEnd = last.newEnd + oldEnd - last.oldEnd;
    for (let line = oldStart - 1; line >= headingSearched; line--) {
      const text = oldLines[line] ?? "";
      if (!/^[A-Za-z_$]/.test(text)) continue;
      heading = [texts.show(text).text.slice(0, LONGEST_HEADING).trimEnd()];
      break;
    }
    headingSearched = Math.max(oldStart, 0);

    // Copied by joining: parts of a text would keep all of it in memory for as long as the diff is.
    const oldPart = yield* linesOf(oldLines.slice(oldStart, oldEnd).join(""));
    const newPart = yield* linesOf(newLines.slice(newStart, newEnd).join(""));
    const changes: DiffLineChange[] = [];
    let [oldLine, newLine] = [oldStart, newStart];
    const write = function* (type: DiffLineChange["type"], end: number) {
      while ((type === "add" ? newLine : oldLine) < end) {
        const line = (type === "add" ? newPart[newLine - newStart] : oldPart[oldLine - oldStart]) ?? "";
        const text = line.endsWith("\n") ? line.slice(0, -1) : line;
        const content = texts.show(text);
        if (text === line) content.noNewline = true;
        if (type === "add") changes.push({ type, ln: ++newLine, ...content });
        else if (type === "del") changes.push({ type, ln: ++oldLine, ...content });
        else changes.push({ type, ln1: ++oldLine, ln2: ++newLine, ...content });
        if (changes.length % LINES_AT_A_TIME === 0) yield;
      }
    };
    for (const change of group) {
      yield* write("normal", change.oldStart);
      yield* write("del", change.oldEnd);
      yield* write("add", change.newEnd);
      deletions += change.oldEnd - change.oldStart;
      additions += change.newEnd - change.newStart;
    }
    yield* write("normal", oldEnd);
    const [oldRange, newRange] = [rangeOf(oldStart, oldEnd), rangeOf(newStart, newEnd)];
    hunks.push({
      content: ["@@", `-${oldRange.text}`, `+${newRange.text}`, "@@", ...heading].join(" "),
      oldStart: oldRange.first,
      newStart: newRange.first,
      changes,
    });
    yield;
  }
  return { hunks, additions, deletions };
}
