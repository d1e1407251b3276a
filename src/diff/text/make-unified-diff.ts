import { compareLines } from "./compare-lines";

const CONTEXT_LINES = 3;
const LONGEST_HEADING = 80;
export const NO_NEWLINE_MARK = "\\ No newline at end of file";

/** Each with its line feed, so that a last line without one differs from the same line with it. */
function linesOf(text: string): string[] {
  const lines: string[] = [];
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf("\n", start) + 1 || text.length;
    lines.push(text.slice(start, end));
    start = end;
  }
  return lines;
}

/** Changed lines of both texts, up to the next line that they share. */
interface Change {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

function changesOf(changed: { old: Uint8Array; new: Uint8Array }): Change[] {
  const changes: Change[] = [];
  let oldLine = 0;
  let newLine = 0;
  while (oldLine < changed.old.length || newLine < changed.new.length) {
    const change = { oldStart: oldLine, oldEnd: oldLine, newStart: newLine, newEnd: newLine };
    while (changed.old[change.oldEnd]) change.oldEnd++;
    while (changed.new[change.newEnd]) change.newEnd++;
    if (change.oldEnd > oldLine || change.newEnd > newLine) changes.push(change);
    oldLine = change.oldEnd + 1;
    newLine = change.newEnd + 1;
  }
  return changes;
}

/** Changes so near to one another that their context lines touch. */
function hunksOf(changes: Change[]): Change[][] {
  const hunks: Change[][] = [];
  for (const change of changes) {
    const hunk = hunks.at(-1);
    const before = hunk?.at(-1);
    if (hunk && before && change.oldStart - before.oldEnd <= 2 * CONTEXT_LINES) hunk.push(change);
    else hunks.push([change]);
  }
  return hunks;
}

function rangeText(start: number, end: number): string {
  const count = end - start;
  return `${count === 0 ? start : start + 1}${count === 1 ? "" : `,${count}`}`;
}

/**
 * The hunks that make the new text from the old one, as git writes them: with three lines of context, and each
 * under the nearest line above it that begins something, such as a function. No text when nothing differs.
 */
export function* makeHunks(oldText: string, newText: string): Generator<void, string> {
  const oldLines = linesOf(oldText);
  const newLines = linesOf(newText);
  const changed = yield* compareLines(oldLines, newLines);
  const pieces: string[] = [];
  const write = (sign: string, lines: string[]) => {
    for (const line of lines) {
      pieces.push(sign, line);
      if (!line.endsWith("\n")) pieces.push("\n", NO_NEWLINE_MARK, "\n");
    }
  };

  let heading = "";
  let headingSearched = 0;
  for (const hunk of hunksOf(changesOf(changed))) {
    const [first, last] = [hunk[0], hunk.at(-1)];
    if (!first || !last) continue;
    const lead = Math.min(CONTEXT_LINES, first.oldStart);
    const oldStart = first.oldStart - lead;
    const oldEnd = Math.min(last.oldEnd + CONTEXT_LINES, oldLines.length);
    const newEnd = last.newEnd + oldEnd - last.oldEnd;
    for (let line = oldStart - 1; line >= headingSearched; line--) {
      const text = oldLines[line] ?? "";
      if (!/^[A-Za-z_$]/.test(text)) continue;
      heading = ` ${text.slice(0, LONGEST_HEADING).trimEnd()}`;
      break;
    }
    headingSearched = Math.max(oldStart, 0);

    const ranges = `-${rangeText(oldStart, oldEnd)} +${rangeText(first.newStart - lead, newEnd)}`;
    pieces.push(`@@ ${ranges} @@${heading}\n`);
    let shown = oldStart;
    for (const change of hunk) {
      write(" ", oldLines.slice(shown, change.oldStart));
      write("-", oldLines.slice(change.oldStart, change.oldEnd));
      write("+", newLines.slice(change.newStart, change.newEnd));
      shown = change.oldEnd;
    }
    write(" ", oldLines.slice(shown, oldEnd));
    yield;
  }
  return pieces.join("");
}
