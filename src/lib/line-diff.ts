import { compareLines } from "./compare-lines";

interface DiffedLine {
  change: "added" | "removed" | "none";
  text: string;
}

/** Both texts as one, line by line; what was removed stands above what took its place. For texts of a few pages. */
export function diffLines(oldText: string, newText: string): DiffedLine[] {
  const [oldLines, newLines] = [linesOf(oldText), linesOf(newText)];
  const comparison = compareLines(oldLines, newLines);
  let step = comparison.next();
  while (!step.done) step = comparison.next();
  const changed = step.value;

  const lines: DiffedLine[] = [];
  let [old, fresh] = [0, 0];
  while (old < oldLines.length || fresh < newLines.length) {
    if (changed.old[old]) lines.push({ change: "removed", text: oldLines[old++] ?? "" });
    else if (changed.new[fresh]) lines.push({ change: "added", text: newLines[fresh++] ?? "" });
    else {
      lines.push({ change: "none", text: newLines[fresh++] ?? "" });
      old++;
    }
  }
  return lines;
}

function linesOf(text: string): string[] {
  return text === "" ? [] : text.replace(/\n$/, "").split("\n");
}
