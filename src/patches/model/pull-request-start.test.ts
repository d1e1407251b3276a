/*
 * Builds tiny histories in a sample pool and checks which start `findPullRequestStart` reports for
 * a given target and tip.
 */
import { expect, it } from "vitest";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { findPullRequestStart } from "./pull-request-start";

/**
 * Each entry is a commit with its parents. `e` merges `q` once more after `m`, so the search has
 * to go back past `m` to its first parent `c`, where `b` shows as the base.
 */
const HISTORY = ["x", "a", "b: a", "p: b", "q: p", "c: b", "m: c q", "d: m", "e: d q"];

const find = (pool: ReturnType<typeof samplePool>, target: string, tip: string) => {
  const pullRequest = { tip: sampleId(tip), targetHead: sampleId(target), cloneUrls: [] };
  return findPullRequestStart(pool, pullRequest, new AbortController().signal);
};
const b = [sampleId("b")];

it.each([
  ["an open pull request", "c", "q", { status: "unmerged", bases: b, behindCount: 1, isCertain: true }],
  [
    "one that was merged, whoever merged it again later",
    "e",
    "q",
    { status: "merged", bases: b, landing: { message: "m" } },
  ],
  [
    "one that was fast-forwarded",
    "q",
    "p",
    { status: "merged", bases: undefined, landing: { message: "p" } },
  ],
  ["one of another project", "x", "q", { status: "unknown", reason: "unrelated" }],
])("finds where %s was branched off", async (_, target, tip, expected) => {
  expect(await find(samplePool(...HISTORY), target, tip)).toMatchObject(expected);
});

it("doesn't guess when there is no telling, and says why", async () => {
  // Both tips are there but their parent isn't, which counts as a failure.
  await expect(find(samplePool("c: lost", "q: lost"), "c", "q")).rejects.toThrow("No Git server has all");
  // With `q` itself absent the answer may still come, so it is undefined and no error.
  expect(await find(samplePool("c"), "c", "q")).toBeUndefined();
});
