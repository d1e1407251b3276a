/*
 * Runs small patches through the real parser and writes the marks into the lines as brackets, so
 * that a case reads like a diff. The cases cover insertions, whole words, finding the pair of a
 * line, and lines that get no marks.
 */
import { expect, test } from "vitest";
import { parseUnifiedDiff } from "../text/unified-diff-parser";
import { changedWords } from "./changed-words";

/** The lines with what is pointed out in them in brackets. */
function marked(...lines: string[]): string[] {
  const [file] = parseUnifiedDiff(`--- a\n+++ b\n@@ -1,9 +1,9 @@\n${lines.join("\n")}\n`);
  const changes = (file && "hunks" in file && file.hunks[0]?.changes) || [];
  // The marks are keyed by the change objects themselves, so they must be looked up with the same
  // ones.
  const marks = changedWords(changes);
  const signs = { add: "+", del: "-", normal: " " };
  // Brackets go in from the last mark to the first: each one makes the text longer, which would
  // shift the offsets of marks after it.
  return changes.map(
    (change) =>
      signs[change.type] +
      [...(marks.get(change) ?? [])]
        .reverse()
        .reduce(
          (text, [start, end]) => `${text.slice(0, start)}[${text.slice(start, end)}]${text.slice(end)}`,
          change.text,
        ),
  );
}

test.each([
  [
    "what was put in",
    ["-run(pages, site);", "+run(pages, site, 2);"],
    ["-run(pages, site);", "+run(pages, site[, 2]);"],
  ],
  ["whole words", ["-let counter = 1;", "+let count = 1;"], ["-let [counter] = 1;", "+let [count] = 1;"]],
  [
    "the line that a line became, among new ones",
    ["-import { a } from './a';", "+// All of them.", "+import { a, b } from './a';"],
    ["-import { a } from './a';", "+// All of them.", "+import { a[, b] } from './a';"],
  ],
  [
    "nothing in a line that was replaced",
    ["-return shoots;", "+for (const x of y) z(x);"],
    ["-return shoots;", "+for (const x of y) z(x);"],
  ],
  ["nothing where lines only came", [" a", "+b"], [" a", "+b"]],
])("points out %s", (_, lines, expected) => {
  expect(marked(...lines)).toEqual(expected);
});
