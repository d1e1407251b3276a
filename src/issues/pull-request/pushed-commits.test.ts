/*
 * Checks what pushedCommits makes of a previous tip, given a small history with a merge in it. The
 * result is folded into one string, which covers the forced flag and the order of the commits
 * together.
 */
import { expect, test } from "vitest";
import { displayCommitsFromSubjects } from "@/code/history/commit-graph-layout";
import { pushedCommits } from "./pushed-commits";

const row = (hash: string) => ({ hash, subject: hash });
/** c was made on another line and dated before b, which it was merged with. */
const merged = [
  ...displayCommitsFromSubjects(["a", "c"].map(row), "base"),
  ...displayCommitsFromSubjects([row("b")], "a"),
  ...displayCommitsFromSubjects([row("merge")], "b").map((commit) => ({ ...commit, parents: ["b", "c"] })),
];

// With b as the previous tip, b and its parent a drop out; c stays, though it comes before b in
// the list.
test.each([
  ["the first known version", undefined, "pushed a c b merge"],
  ["a push on top", "a", "pushed c b merge"],
  ["a merge with older commits", "b", "pushed c merge"],
  ["a rewritten history", "x", "force pushed a c b merge"],
  ["a push on what has landed", "base", "pushed a c b merge"],
  ["nothing new", "merge", "pushed"],
])("tells %s", (_, previousTip, expected) => {
  const { isForced, commits } = pushedCommits(merged, new Set(["base"]), previousTip);
  const hashes = commits.map(({ hash }) => ` ${hash}`).join("");
  expect(`${isForced ? "force pushed" : "pushed"}${hashes}`).toBe(expected);
});
