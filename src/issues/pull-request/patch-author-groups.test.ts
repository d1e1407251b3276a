/*
 * Checks how groupPatchesByAuthor splits a series by sender and time, writing each group as one
 * line of text to compare.
 */
import { expect, test } from "vitest";
import { patchEvent } from "@/events/items/patch-event";
import { sampleEvent } from "@/events/sample-event";
import { groupPatchesByAuthor } from "./patch-author-groups";

/**
 * All patches claim the same parent, so "base" can show up only for a group with no counted patch
 * before it; later groups take the preceding commit.
 */
const patch = (author: string, created_at: number, commit: string, ...marks: string[]) =>
  patchEvent(
    sampleEvent({
      kind: 1617,
      pubkey: author,
      created_at,
      tags: [["commit", commit], ["parent-commit", "base"], ...marks.map((mark) => ["t", mark])],
    }),
  );

// In the first case b comes exactly 300 seconds after a and still belongs. c, at 400, is too late
// for a and opens a group, from which d at 700 is again 300 away.
test.each([
  [
    "a long series in parts, each measured from its own beginning",
    [patch("ada", 0, "a"), patch("ada", 300, "b"), patch("ada", 400, "c"), patch("ada", 700, "d")],
    ["ada on base: a b", "ada on b: c d"],
  ],
  [
    "what two people sent in turns",
    [patch("ada", 0, "a"), patch("ben", 1, "b"), patch("ada", 2, "c")],
    ["ada on base: a", "ben on a: b", "ada on b: c"],
  ],
  [
    "a series without its cover letter",
    [patch("ada", 0, "x", "cover-letter"), patch("ada", 9, "a")],
    ["ada on base: a"],
  ],
  ["nothing but a cover letter", [patch("ada", 0, "x", "cover-letter")], []],
])("groups %s", (_, series, expected) => {
  const groups = groupPatchesByAuthor(series).map(
    ({ pubkey, baseCommitId, patches }) =>
      `${pubkey} on ${baseCommitId}: ${patches.map(({ commitId }) => commitId).join(" ")}`,
  );
  expect(groups).toEqual(expected);
});
