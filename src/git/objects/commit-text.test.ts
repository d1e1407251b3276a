/*
 * Pins down how commit messages and times are read for display and ordering, with plain strings
 * and bare objects as input. Odd input matters most here: blank lines, carriage returns, missing
 * times and merge subjects in unusual forms.
 */
import { expect, test } from "vitest";
import {
  commitBody,
  commitSubject,
  commitTimestamp,
  commitTitle,
  firstMessageLine,
  mergedBranchFromSubject,
} from "./commit-text";

// Without quotes the last word before the last "into" counts: "a into b c into d" gives "c".
// Quotes around a commit, or around nothing, stay in the answer.
test.each([
  ["Merge branch 'feat/x' into main", "feat/x"],
  ["Merge remote-tracking branch 'origin/dev'", "origin/dev"],
  ['Merge branch "x"', "x"],
  ["Merge pull request #12 from fork/fix", "fork/fix"],
  ["Merge pull request #12 in org/repo from fork/fix", "fork/fix"],
  ["Merge tag 'release-1'", "release-1"],
  ["Merge feature into main", "feature"],
  ["Merge foo bar into main", "bar"],
  ["Merge a into b c into d", "c"],
  ["Merge commit 'abc' into HEAD", "'abc'"],
  ["Merge branch '' into x", "''"],
  ["Merge into main", undefined],
  ["merge branch 'x'", undefined],
  ["Merge x into ", undefined],
])("the subject %j names the branch %j", (subject, branch) => {
  expect(mergedBranchFromSubject(subject)).toBe(branch);
});

test("a commit is ordered by its committer's time, else by its author's", () => {
  const author = { timestamp: 1 };
  expect(commitTimestamp({ author, committer: { timestamp: 2 } })).toBe(2);
  expect(commitTimestamp({ author, committer: { timestamp: undefined } })).toBe(1);
  expect(commitTimestamp({ author })).toBe(1);
  expect(commitTimestamp(undefined)).toBeUndefined();
});

test("nothing of a message is lost between its title and its body", () => {
  expect([commitTitle("Plant\nat once\n\nBody\n"), commitBody("Plant\nat once\n\nBody\n")]).toEqual([
    "Plant",
    "at once\n\nBody",
  ]);
  // Blank lines before the title are skipped, even one that holds a space and a carriage return.
  expect([commitTitle("\n \r\nPlant\n\nBody"), commitBody("\n \r\nPlant\n\nBody")]).toEqual([
    "Plant",
    "Body",
  ]);
  expect([commitTitle("\n"), commitBody("\n")]).toEqual(["(no message)", ""]);
});

test("the first line of a message is its subject", () => {
  // The carriage return goes but the spaces stay; only commitSubject trims them.
  expect(firstMessageLine(" Plant \r\nBody")).toBe(" Plant ");
  expect(firstMessageLine(undefined)).toBe("");
  expect(commitSubject(" Plant \nBody")).toBe("Plant");
});
