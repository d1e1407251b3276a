/*
 * Checks the verdict on a commit's origin against a history of five commits. In the first group
 * the servers give no answer, so the verdict must come from comparing the histories at hand. In
 * the second, a lying server answers before an honest one, and the caller's own check decides
 * which answer counts.
 */
import { expect, test } from "vitest";
import { commitDistances } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { isWholeHistory, walkCommitHistory } from "@/git/wire/commit-history-walk";
import type { CommitsOrCount } from "@/git/wire/upload-pack";
import { isKnownToBeElsewhere } from "./commit-origin";

/** Each with its parents. Nobody has "lost": the copies of this repository are shallow. */
const parentsOf: Record<string, string[]> = {
  first: ["lost"],
  second: ["first"],
  third: ["second"],
  fourth: ["third"],
  side: ["first"],
};
const commits = new Map(
  Object.entries(parentsOf).map(([hash, parents], time): [string, GitCommit] => {
    // The place in the list gives the time, 1 for "first" up to 5 for "side", so parents are older
    // than their children.
    const who = { name: "", email: "", timestamp: time + 1, timezone: "" };
    return [hash, { hash, tree: "", parents, author: who, committer: who, message: "" }];
  }),
);
const isMissing = (id: string) => !commits.has(id);
const source = {
  peek: (id: string) => commits.get(id),
  isMissing,
  markMissing: () => {},
  fetch: async () => [],
};
const pool = {
  // It never calls the check it is given, which sends the code under test on to the comparison of
  // histories.
  getCommitsBeyond: async () => undefined,
  getSingleCommit: async (id: string) => commits.get(id),
  isWholeHistory: (history: readonly GitCommit[], maximum: number) =>
    isWholeHistory(history, maximum, isMissing),
  getCommitHistory: (tip: string, maximum: number) => walkCommitHistory(source, tip, maximum),
};

// Only "fourth" is told, as it stands on "third". "side" is elsewhere too, but the history breaks
// off at "lost", so that stays unproven.
test.each([
  ["first", "third", false],
  ["fourth", "third", true],
  ["side", "third", false],
  ["lost", "third", false],
])("in a shallow copy, %s is known to be elsewhere than on %s: %s", async (commit, head, isElsewhere) => {
  expect(await isKnownToBeElsewhere(pool, commit, head)).toBe(isElsewhere);
});

const lead = (from: string, to = "") => commitDistances(from, commits).has(to);
/**
 * What the tip leads to and the other doesn't: from "fourth" without "side" these are "second",
 * "third" and "fourth".
 */
const honest = ([tip = ""]: readonly string[], [other = ""]: readonly string[]) =>
  [...commits.values()].filter(({ hash }) => lead(tip, hash) && !lead(other, hash));
/** Sends nothing, or a commit of its own that stands on the one in question. */
const silent = () => [];
const forging = (_: readonly string[], [other = ""]: readonly string[]) =>
  [...commits.values()].slice(-1).map((commit) => ({ ...commit, hash: "forged", parents: [other] }));
/** Claims of each commit that it stands apart. */
const doubting = ([tip = ""]: readonly string[]) => [...commits.values()].filter(({ hash }) => hash === tip);

// For "second", the doubting server's first answer is accepted. Its second answer holds only
// "fourth", which shows no way to "second", so the honest one is heard and the doubt falls.
test.each([
  ["hides that a commit is elsewhere", silent, "side", true],
  ["makes up a way to it", forging, "side", true],
  ["doubts a commit of the branch", doubting, "second", false],
])("believes no single server that %s", async (_, lying, commit, isElsewhere) => {
  const getCommitsBeyond = async (
    tips: readonly string[],
    others: readonly string[],
    _most: number,
    _signal?: AbortSignal,
    counts: (answer: CommitsOrCount) => boolean = () => true,
  ) => [lying, honest].map((answer) => answer(tips, others)).find(counts);
  expect(await isKnownToBeElsewhere({ ...pool, getCommitsBeyond }, commit, "fourth")).toBe(isElsewhere);
});
