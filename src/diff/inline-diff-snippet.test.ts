/*
 * Checks which lines `cutInlineSnippet` takes from a parsed diff and how it numbers them. Each
 * line is flattened to number, mark, prefix and content, where "*" means in range and ":" context.
 */
import { expect, test } from "vitest";
import { cutInlineSnippet } from "./inline-diff-snippet";
import { parseUnifiedDiff } from "./text/unified-diff-parser";

const DIFF = `diff --git a/garden/old.txt b/garden/new.txt
--- a/garden/old.txt
+++ b/garden/new.txt
@@ -1,4 +1,4 @@
 rose
-tulip
+lily
 fern
 moss
@@ -20,2 +20,3 @@
 oak
+elm
 ash
`;

// Counted on the new side, the removed "tulip" borrows number 2 from "lily", so both are in range.
// On the old side "lily" borrows 3 from "fern" and is only context.
test.each([
  ["an added line", "garden/new.txt", [2, 2], "add", ["1: rose", "2*-tulip", "2*+lily", "3: fern"]],
  ["a removed line", "garden/old.txt", [2, 2], "del", ["1: rose", "2*-tulip", "3:+lily"]],
  ["the first line", "garden/new.txt", [1, 1], "normal", ["1* rose", "2:-tulip"]],
  ["the last line of a later hunk", "garden/new.txt", [22, 30], "normal", ["21:+elm", "22* ash"]],
  ["lines that the diff leaves out", "garden/new.txt", [10, 12], "normal", undefined],
  ["another file", "garden/else.txt", [1, 1], "normal", undefined],
] as const)("cuts %s out of a diff, with a line on each side", (_, path, range, side, expected) => {
  const snippet = cutInlineSnippet(parseUnifiedDiff(DIFF), path, range, side);
  expect(
    snippet?.map(
      ({ lineNum, isInRange, prefix, content }) => `${lineNum}${isInRange ? "*" : ":"}${prefix}${content}`,
    ),
  ).toEqual(expected);
});

test("shows no more of a long range than anybody would read", () => {
  const added = Array.from({ length: 30_000 }, (_, i) => `+line ${i + 1}\n`).join("");
  const files = parseUnifiedDiff(`--- /dev/null\n+++ b/long.txt\n@@ -0,0 +1,30000 @@\n${added}`);
  const snippet = cutInlineSnippet(files, "long.txt", [1, 9_999_999_999]) ?? [];
  expect([snippet.length, snippet[0]?.lineNum, snippet.at(-1)?.lineNum]).toEqual([100, 29_901, 30_000]);
});
