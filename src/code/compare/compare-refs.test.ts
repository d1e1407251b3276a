/*
 * Checks the sentence for each mix of ahead and behind counts, and how refs are written in an
 * address and found again from it when a branch and a tag share a name.
 */
import { expect, it } from "vitest";
import { aheadBehindText, refMatchesSelection, refSelectorValue } from "./compare-refs";

it.each([
  [0, 0, "These refs point to the same commit."],
  [1, 0, "topic is 1 commit ahead of main."],
  [0, 2, "topic is 2 commits behind main."],
  [3, 1, "topic is 3 ahead and 1 behind main."],
])("tells %i ahead and %i behind in a sentence", (ahead, behind, text) => {
  expect(aheadBehindText("main", "topic", ahead, behind)).toBe(text);
});

it("names a ref in full only where its short name means another one", () => {
  const branch = { name: "stable", isBranch: true };
  const tag = { name: "stable", isBranch: false };
  const release = { name: "v1", isBranch: false };
  // A branch may really be called HEAD. The bare word is reserved, so this branch is written in
  // full, and plain "HEAD" matches no ref in the list.
  const head = { name: "HEAD", isBranch: true };
  const refs = [branch, tag, release, head];
  expect(refs.map((ref) => refSelectorValue(ref, refs))).toEqual([
    "refs/heads/stable",
    "refs/tags/stable",
    "v1",
    "refs/heads/HEAD",
  ]);
  // Collects all matches instead of the first, so a value that fits two refs would fail the test.
  const meant = (value: string) => refs.filter((ref) => refMatchesSelection(ref, refs, value));
  expect(meant("stable")).toEqual([branch]);
  expect(meant("refs/tags/stable")).toEqual([tag]);
  expect(meant("refs/tags/v1")).toEqual([release]);
  expect(meant("HEAD")).toEqual([]);
});
