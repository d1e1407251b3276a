import { expect, test } from "vitest";
import type { GitCommit } from "@/git/objects/commit-objects";
import { isWholeHistory, walkCommitHistory } from "@/git/wire/commit-history-walk";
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
  getCommitsBeyond: async () => undefined,
  getSingleCommit: async (id: string) => commits.get(id),
  isWholeHistory: (history: readonly GitCommit[], maximum: number) =>
    isWholeHistory(history, maximum, isMissing),
  getCommitHistory: (tip: string, maximum: number) => walkCommitHistory(source, tip, maximum),
};

test.each([
  ["first", "third", false],
  ["fourth", "third", true],
  ["side", "third", false],
  ["lost", "third", false],
])("in a shallow copy, %s is known to be elsewhere than on %s: %s", async (commit, head, isElsewhere) => {
  expect(await isKnownToBeElsewhere(pool, commit, head)).toBe(isElsewhere);
});
