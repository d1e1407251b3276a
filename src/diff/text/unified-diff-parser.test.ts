/*
 * Feeds raw diff texts to parseUnifiedDiff and compares a short form of the result, so each
 * expected value stays readable as a few strings. The summary helper turns every parsed file into
 * its two paths, its counts and its numbered lines, and the table below supplies the texts. Hunk
 * boundaries and flags such as isCutShort don't appear in that form.
 */
import { expect, test } from "vitest";
import { parseUnifiedDiff } from "./unified-diff-parser";

const summary = (text: string) =>
  parseUnifiedDiff(text).map((file) => {
    // Binary files and files whose content stayed the same carry no hunks or counts, so zeros
    // stand in for them. The mode change of y in the "cut short" case takes this way and gives "+0
    // -0".
    const { additions, deletions, hunks } =
      "hunks" in file ? file : { additions: 0, deletions: 0, hunks: [] };
    const lines = hunks.flatMap(({ changes }) => changes);
    return {
      names: `${file.before?.path} > ${file.after?.path}`,
      counts: `+${additions} -${deletions}`,
      lines: lines.map((line) =>
        line.type === "normal"
          ? `${line.ln1},${line.ln2} ${line.text}`
          : `${line.ln}${line.type === "add" ? "+" : "-"}${line.text}`,
      ),
    };
  });

test.each([
  [
    "without git's own lines, with times after the names",
    "--- a/x.txt\t2024-01-01 10:00:00\n+++ b/x.txt\t2024-01-02 10:00:00\n@@ -1 +1 @@\n-a\n+b\n--- y\n+++ y\n@@ -3,0 +4 @@\n+c\n",
    [
      { names: "x.txt > x.txt", counts: "+1 -1", lines: ["1-a", "1+b"] },
      { names: "y > y", counts: "+1 -0", lines: ["4+c"] },
    ],
  ],
  [
    "after a mail program took the blank of an empty line and changed the line ends",
    "diff --git a/x b/x\r\n--- a/x\r\n+++ b/x\r\n@@ -1,3 +1,2 @@\r\n a\r\n\r\n-b\r\n-- \r\n2.43.0\r\n",
    [{ names: "x > x", counts: "+0 -1", lines: ["1,1 a\r", "2,2 \r", "3-b\r"] }],
  ],
  [
    "cut short",
    "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1,9 +1,9 @@\n-a\n+b\ndiff --git a/y b/y\nold mode 100644\nnew mode 100755\n",
    [
      { names: "x > x", counts: "+1 -1", lines: ["1-a", "1+b"] },
      { names: "y > y", counts: "+0 -0", lines: [] },
    ],
  ],
  [
    "whose end was trimmed, with its empty lines",
    "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1,3 +1,4 @@\n a\n+b",
    [{ names: "x > x", counts: "+1 -0", lines: ["1,1 a", "2+b", "2,3 ", "3,4 "] }],
  ],
  [
    "that writes another file than its first line says",
    "diff --git a/x b/x\n--- a/x\n+++ b/y\n@@ -1 +1 @@\n-a\n+b\n",
    [{ names: "x > y", counts: "+1 -1", lines: ["1-a", "1+b"] }],
  ],
  ["that is none", "Hello,\n\nplease see the attached file.\n", []],
])("reads a diff %s", (_, text, files) => {
  expect(summary(text)).toEqual(files);
});
