/*
 * Checks commit comparison, counting and lookup by time against an in-memory pool, so no server is
 * needed. History reads run the real walk over a map of made-up commits and log each request. The
 * tests share the map, the log and the cut-off for short histories: whoever checks the log empties
 * it first, and whoever moves the cut-off puts it back. The last test compares the results with
 * plain reachability in random graphs.
 */
import { expect, test } from "vitest";
import type { GitCommit } from "../objects/commit-objects";
import { isWholeHistory, walkCommitHistory } from "../wire/commit-history-walk";
import {
  compareCommits,
  comparedCommit,
  compareHistories,
  countCommitsBehind,
  findCommitBeforeTimestamp,
  sharedCommit,
} from "./history-queries";
import { createInitialGitPoolState } from "./pool-state";

const commits = new Map<string, GitCommit>();
function add(hash: string, time: number | undefined, ...parents: string[]) {
  const who = { name: "", email: "", timestamp: time, timezone: "" };
  commits.set(hash, { hash, tree: "", parents, author: who, committer: who, message: "" });
}

/** A line of commits "0" to "449", the oldest first, one a second; "x" parts from it at 300. */
for (let i = 0; i < 450; i++) add(`${i}`, i, ...(i > 0 ? [`${i - 1}`] : []));
add("x", 1000, "300");
// Without parents this is a complete history of one commit, so it can be proven unrelated.
add("stranger", 1000);
/** Like "x", but nobody has the commit between. */
add("cut", 1000, "lost");

const reads: string[] = [];
/** Where the servers' histories end too early. */
let failingFrom = Infinity;
const pool = {
  getState: () => ({
    ...createInitialGitPoolState(),
    authoritativeHead: { commitId: "449", source: "git" as const },
  }),
  getSingleCommit: async (id: string) => commits.get(id),
  isWholeHistory: (history: GitCommit[], maximum: number) =>
    isWholeHistory(history, maximum, (id) => !commits.has(id)),
  getCommitHistory: async (tip: string, maximum: number) => {
    // Logged as tip and depth, before the walk, so reads that find nothing count too.
    reads.push(`${tip} ${maximum}`);
    const isMissing = (id: string) => !commits.has(id);
    const source = { peek: (id: string) => commits.get(id), isMissing, markMissing: () => {} };
    const found = await walkCommitHistory({ ...source, fetch: async () => [] }, tip, maximum);
    // A cut list is shorter than asked for while its last commit still names a parent, which is
    // how an interrupted read differs from a finished one.
    return found.length > 0 ? found.slice(0, failingFrom) : undefined;
  },
};

test("compares two commits with as little of their histories as it takes", async () => {
  const compare = async (base: string, head: string, limit?: number) => {
    reads.length = 0;
    const found = await compareCommits(pool, base, head, { limit });
    if (typeof found === "string") return found;
    return [found.mergeBases[0], found.baseOnlyCommits.length, found.headOnlyCommits.length];
  };
  expect(await compare("310", "x")).toEqual(["300", 10, 1]);
  // Fifteen commits from 310 reach down to 296, past the fork at 300, so neither side needs a
  // deeper read.
  expect(reads).toEqual(["310 15", "x 15"]);
  expect(await compare("400", "x")).toEqual(["300", 100, 1]);
  // The fork lies 100 commits below 400, but the side of "x" already contains it and isn't read
  // deeper.
  expect(reads.filter((read) => read.startsWith("x")).at(-1)).toBe("x 15");
  expect(await compare("300", "300")).toEqual(["300", 0, 0]);
  expect(await compare("449", "1", 200)).toBe("too-far");
  expect(await compare("449", "1")).toEqual(["1", 448, 0]);
  expect(await compare("449", "stranger")).toBe("unrelated");
  expect(await compare("449", "cut")).toBe("missing");
});

test("tells histories that could not be read from those that end", async () => {
  failingFrom = 20;
  try {
    // Twenty commits from 400 end at 381, well above the fork at 300.
    expect(await compareCommits(pool, "400", "x")).toBe("unread");
    expect(await findCommitBeforeTimestamp(pool, 100)).toBe("unread");
  } finally {
    failingFrom = Infinity;
  }
  expect(await compareCommits(pool, "unknown", "x")).toBe("unread");
  expect(await compareCommits(pool, "400", "x", { signal: AbortSignal.abort() })).toBe("aborted");
});

test("reads the history of one commit once for all that are compared with it", async () => {
  reads.length = 0;
  const base = sharedCommit(comparedCommit(pool, "449"));
  await Promise.all(["x", "320", "1"].map((id) => compareHistories(base, comparedCommit(pool, id))));
  expect(reads.filter((read) => read.startsWith("449"))).toHaveLength(1);
});

test("finds commits by their place and by their time", async () => {
  expect(await countCommitsBehind(pool, "449")).toBe(0);
  expect(await countCommitsBehind(pool, "249")).toBe(200);
  // The last argument replaces the pool's head as the tip to count from.
  expect(await countCommitsBehind(pool, "249", undefined, "250")).toBe(1);
  expect(await countCommitsBehind(pool, "x")).toBeUndefined();
  // A commit dated exactly at the limit counts as found; a time before all commits gives the
  // oldest one.
  expect(await findCommitBeforeTimestamp(pool, 100)).toMatchObject({ hash: "100" });
  expect(await findCommitBeforeTimestamp(pool, -5)).toMatchObject({ hash: "0" });
});

test("counts right, though some commits are dated decades too early, or not at all", async () => {
  let seed = 1;
  const roll = () => {
    // A fixed seed makes every run build the same graphs, so a failing pair can be reproduced.
    seed = Math.imul(seed ^ (seed >>> 15), 0x2c1b3c6d) + 0x6d2b79f5;
    return ((seed ^ (seed >>> 13)) >>> 0) / 2 ** 32;
  };
  const reach = (tip: string) => {
    const found = new Set([tip]);
    // A Set's iteration also visits entries added on the way, so this one loop collects all
    // ancestors.
    for (const id of found) for (const parent of commits.get(id)?.parents ?? []) found.add(parent);
    return found;
  };
  for (let history = 0; history < 60; history++) {
    // Picks a commit 1 to `span` places before `i`, never below 0: for 400 and 200, one from 200
    // to 399.
    const older = (i: number, span: number) => `${history}-${Math.max(0, i - 1 - Math.floor(roll() * span))}`;
    for (let i = 0; i < 400; i++) {
      const parents = i === 0 ? [] : [older(i, 2), ...(roll() < 0.3 ? [older(i, 400)] : [])];
      // The undated share runs through 0, 1/8, 1/4 and 3/8 from one history to the next.
      const [early, undated] = [roll() < 0.02, roll() < (history % 4) / 8];
      const time = undated ? undefined : early ? 0 : 1_500_000_000 + i * 100;
      // Both picks may hit the same parent, which the Set reduces to one.
      add(`${history}-${i}`, time, ...new Set(parents));
    }
    for (let i = 0; i < 10; i++) {
      const [base, head] = [older(400, 200), older(400, 200)];
      const found = await compareCommits(pool, base, head);
      const early = await compareCommits(pool, base, head, { limit: 100 });
      // A limited comparison may stop early, but what it calls certain must equal the full result.
      if (typeof early !== "string" && early.isCertain) expect(early).toEqual(found);
      const [inBase, inHead] = [reach(base), reach(head)];
      const countOnly = (a: Set<string>, b: Set<string>) => [...a].filter((id) => !b.has(id)).length;
      const only = [countOnly(inBase, inHead), countOnly(inHead, inBase)];
      expect(
        typeof found === "string" ? found : [found.baseOnlyCommits.length, found.headOnlyCommits.length],
        `${base}...${head}`,
      ).toEqual(only);
    }
  }
});
