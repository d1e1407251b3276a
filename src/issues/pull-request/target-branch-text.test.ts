/*
 * Checks the sentence about a target branch, from one that can be used to one that doesn't exist.
 * Each case lays a few facts over those of a branch that was found, and looks for a telling piece
 * of the text.
 */
import { expect, test } from "vitest";
import { targetBranchText } from "./target-branch-text";

const found = {
  targetBranchName: "next",
  targetBranchValid: true,
  targetBranchHead: "1".repeat(40),
  unmovedBranch: undefined,
  defaultBranchName: "main",
  targetIsDefaultBranch: false,
  hasNoState: false,
  isReading: false,
  isMissing: false,
  isUnmerged: true,
};
const missing = { targetBranchHead: undefined };

// The impossible name also lacks a signed state, to show that the name is complained of first.
test.each([
  ["another branch", {}, "next instead of the default main. Comparisons and merges use this branch."],
  ["the default branch", { targetIsDefaultBranch: true }, "next. Comparisons and merges use this branch."],
  [
    "an impossible name",
    { targetBranchValid: false, hasNoState: true },
    "main. This is not a valid Git branch name",
  ],
  ["no signed state", { hasNoState: true, ...missing }, "main. The current repository state is unavailable"],
  ["a branch that is still looked for", { isReading: true, ...missing }, "main. Comparisons and merges use"],
  ["a branch that nobody told of", missing, "main. The target branch could not be found"],
  ["one that doesn't exist", { ...missing, isMissing: true }, "unavailable. To have this merged, push that"],
])("tells of %s", (_, facts, expected) => {
  const { text, isWarning } = targetBranchText("next", { ...found, ...facts });
  expect(text).toContain(expected);
  // That ending stands for the absence of a problem, so the text and the flag must agree.
  expect(isWarning).toBe(!text.includes("use this branch"));
});
