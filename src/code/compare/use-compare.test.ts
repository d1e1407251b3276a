/*
 * Runs compareRefs against a plain object in place of a pool, with commits in a map and refs that
 * can change midway. Each comparison first resolves its two names from the present state;
 * compareRefs then asks the pool, which calls onAsked, where a test may move or delete a ref. The
 * results show that the answer rests on the refs as they are after that call, not on those passed
 * in.
 */
import { beforeEach, expect, test } from "vitest";
import type { GitCommit } from "@/git/objects/commit-objects";
import { createInitialGitPoolState, type GitPoolState } from "@/git/pool/pool-state";
import { isWholeHistory } from "@/git/wire/commit-history-walk";
import type { RefName } from "@/lib/ref-name";
import { resolveCompareRef } from "../refs/ref-resolution";
import { compareRefs } from "./use-compare";

/**
 * Makes a 40-digit hex id: 10 becomes 39 zeros and an "a".
 */
const idOf = (number: number) => number.toString(16).padStart(40, "0");

/** Commits 1 to 300 in a line, and 999, which has nothing to do with them. */
const commits = new Map<string, GitCommit>();
for (const number of [...Array.from({ length: 300 }, (_, i) => i + 1), 999]) {
  const who = { name: "", email: "", timestamp: number, timezone: "" };
  // Commit 1 begins the line and 999 stands alone, so neither has a parent; the parent of 50 is
  // 49.
  const parents = number > 1 && number < 999 ? [idOf(number - 1)] : [];
  const hash = idOf(number);
  commits.set(hash, { hash, parents, tree: "", author: who, committer: who, message: "" });
}

let refs: Map<RefName, string>;
/** What the servers tell once they are asked about a ref. */
let onAsked: () => void;
beforeEach(() => {
  refs = new Map([
    ["refs/heads/main", idOf(50)],
    ["refs/heads/topic", idOf(60)],
    ["refs/heads/other", idOf(999)],
  ]);
  onAsked = () => {};
});

/**
 * Built anew from refs on each call, so a change made in onAsked shows in the next getState.
 */
const state = (): GitPoolState => ({
  ...createInitialGitPoolState(),
  defaultBranch: "main",
  effectiveRefs: new Map([...refs].map(([name, commitId]) => [name, { commitId, source: "git" }])),
});
const pool = {
  // The return value doesn't matter: compareRefs waits for the call, then reads the outcome from
  // getState.
  resolveRef: async () => {
    onAsked();
    return undefined;
  },
  getState: state,
  isWholeHistory,
  getSingleCommit: async (id: string) => commits.get(id),
  getCommits: async () => new Map(),
  getCommitsBeyond: async () => undefined,
  // Follows first parents from the tip, newest first, until the limit or a commit without parents.
  // An unknown tip gives an empty list.
  getCommitHistory: async (tip: string, most: number) => {
    const found: GitCommit[] = [];
    for (
      let next = commits.get(tip);
      next && found.length < most;
      next = commits.get(next.parents[0] ?? "")
    ) {
      found.push(next);
    }
    return found;
  },
};

function compare(base: string, head: string) {
  const sides = [resolveCompareRef(base, state()), resolveCompareRef(head, state())] as const;
  if (!sides[0] || !sides[1]) throw new Error(`${base} or ${head} is unknown`);
  return compareRefs(pool, [sides[0], sides[1]], new AbortController().signal);
}

test("compares what the refs stand for once the servers have been asked", async () => {
  // HEAD resolves to the default branch, main, at 50. Topic is at 60, so 51 to 60 are its own: 10
  // ahead.
  expect(await compare("HEAD", "topic")).toMatchObject({ mergeBases: [idOf(50)], ahead: 10, behind: 0 });
  onAsked = () => refs.set("refs/heads/topic", idOf(300));
  // From 50 to 300 there are 250 commits. All are counted, but the list stops after 200, at commit
  // 101.
  const moved = await compare("main", "topic");
  expect(moved).toMatchObject({ kind: "ready", ahead: 250, headCommit: { hash: idOf(300) } });
  expect(moved.kind === "ready" && moved.commits.map(({ hash }) => hash)).toEqual(
    Array.from({ length: 200 }, (_, i) => idOf(300 - i)),
  );
});

test("tells why refs can't be compared", async () => {
  // The separator in the number may be any character or none, as it depends on the locale.
  expect(await compare("main", "other")).toMatchObject({
    message: expect.stringMatching(/^No common ancestor was found within 5\D?000 commits\.$/),
  });
  // An unknown commit id still resolves, or compare would throw here: the error has to come from
  // compareRefs itself.
  expect(await compare("main", "f".repeat(40))).toMatchObject({ kind: "error" });
  onAsked = () => refs.delete("refs/heads/topic");
  expect(await compare("main", "topic")).toEqual({
    kind: "error",
    message: "One of the selected refs is no longer available.",
  });
});
