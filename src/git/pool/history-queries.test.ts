import { expect, test } from "vitest";
import type { GitCommit } from "../objects/commit-objects";
import {
  compareCommits,
  countCommitsBehind,
  findCommitBeforeTimestamp,
  findMergeBaseBetween,
} from "./history-queries";
import { createInitialGitPoolState } from "./pool-state";

/** A line of commits "0" to "n-1", the oldest first, one a second; "x" parts from it at 300. */
const length = 450;
const commits = new Map<string, GitCommit>();
function add(hash: string, time: number, ...parents: string[]) {
  const who = { name: "", email: "", timestamp: time, timezone: "" };
  commits.set(hash, { hash, tree: "", parents, author: who, committer: who, message: "" });
}
for (let i = 0; i < length; i++) add(`${i}`, i, ...(i > 0 ? [`${i - 1}`] : []));
add("x", 1000, "300");

const depths: number[] = [];
const tip = `${length - 1}`;
const infoRefs = { refs: new Map([["refs/heads/main", tip]]), capabilities: [], symrefs: new Map() };
const pool = {
  getState: () => ({
    ...createInitialGitPoolState(),
    authoritativeHead: { commitId: tip, source: "git" as const },
  }),
  getInfoRefs: () => infoRefs,
  getSingleCommit: async (id: string) => commits.get(id),
  getCommitHistory: async (start: string, most: number) => {
    depths.push(most);
    const found: GitCommit[] = [];
    for (
      let next = commits.get(start);
      next && found.length < most;
      next = commits.get(next.parents[0] ?? "")
    )
      found.push(next);
    return found.length > 0 ? found : undefined;
  },
};

test("compares two commits with as little history as it takes", async () => {
  const near = await compareCommits(pool, "310", "x");
  expect([near?.mergeBaseId, near?.baseOnlyCommits.length, near?.headOnlyCommits.length]).toEqual([
    "300",
    10,
    1,
  ]);
  expect(depths).toEqual([15, 15]);
  expect((await compareCommits(pool, "400", "x"))?.baseOnlyCommits).toHaveLength(100);
  expect(depths.slice(2)).toEqual([15, 15, 60, 60, 200, 200]);
  expect(await compareCommits(pool, "300", "300")).toMatchObject({ mergeBaseId: "300", headOnlyCommits: [] });
  expect(await compareCommits(pool, tip, "1")).toBeUndefined();
  expect(await findMergeBaseBetween(pool, "400", "x")).toBe("300");
});

test("finds commits by their place and by their time", async () => {
  expect(await countCommitsBehind(pool, tip)).toBe(0);
  expect(await countCommitsBehind(pool, "249")).toBe(200);
  expect(await countCommitsBehind(pool, "249", undefined, "250")).toBe(1);
  expect(await countCommitsBehind(pool, "unknown")).toBeUndefined();
  expect(await countCommitsBehind(pool, "1", AbortSignal.abort())).toBeUndefined();
  expect(await findCommitBeforeTimestamp(pool, 100)).toBe("100");
  expect(await findCommitBeforeTimestamp(pool, -5)).toBe("0");
});
