/*
 * Builds tangled histories in real git repositories, serves them over HTTP from one local host,
 * and holds the pool's counts against what git itself says. A test makes a history, opens a pool
 * on it and measures through BranchDivergences or compareToShow; compareWithGit then gives the
 * truth for the same pair of commits. Host and door are shared between the tests, while each test
 * opens its own pool, which is disposed of after it.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { BranchDivergences } from "./branch-divergences";
import { GitServerPool } from "./git-server-pool";
import { compareToShow } from "./history-queries";
import { isConcluded } from "./pool-state";

// Git itself is asked some hundred times, which takes a busy machine a while.
vi.setConfig({ testTimeout: 60_000 });

let folder: string;
let host: GitHost;
let door: Door;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "divergences-"));
  host = new GitHost(folder);
  door = await openDoor("plain", () => host);
});
afterAll(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});

/**
 * The same seed gives the same rolls, so a failing history can be made again. Math.imul keeps the
 * low 32 bits, which a plain product would lose to rounding; the lowest eight, which repeat
 * soonest, are dropped before the remainder is taken.
 */
function dice(seed: number) {
  let now = seed;
  return (below: number) => {
    now = (Math.imul(now, 1_103_515_245) + 12_345) >>> 0;
    return (now >>> 8) % below;
  };
}

/** 300 commits that merge each other without any order. Some begin anew; one in so many is dated 1970. */
async function makeHistory(
  seed: number,
  misdated = Infinity,
): Promise<{ name: string; repository: string; tips: string[] }> {
  const name = `${seed}.git`;
  const repository = await host.repository(name);
  const roll = dice(seed);
  // Commit i gets mark i + 1, so marks up to i name earlier commits. For i = 10 and a span of 4
  // this gives 7 to 10; near the start, whatever falls below 1 becomes 1.
  const older = (i: number, span: number) => Math.max(1, i - roll(span));
  const stream = Array.from({ length: 300 }, (_, i) => {
    const isRoot = i === 0 || roll(80) === 0;
    const merged = roll(3) === 0 ? `merge :${older(i, 300)}\n` : "";
    const parents = isRoot ? "" : `from :${older(i, 4)}\n${merged}`;
    // With misdated = 20, commits 1, 21, 41 and so on are dated i seconds into 1970. As i %
    // Infinity is i itself, the default does this to commit 1 alone.
    return `reset refs/heads/c${i}\ncommit refs/heads/c${i}\nmark :${i + 1}\ncommitter Ada <a@b> ${i % misdated === 1 ? i : 1_500_000_000 + i} +0000\ndata 0\n${parents}\n`;
  });
  await git(repository, ["fast-import", "--quiet"], { input: stream.join("") });
  const tips = await git(repository, ["for-each-ref", "--format=%(objectname)"]);
  return { name, repository, tips: tips.split("\n").filter(() => roll(25) === 0) };
}

async function compareWithGit(repository: string, base: string, tip: string) {
  // Git exits with an error when two commits share no ancestor, so the catch turns that into an
  // empty answer, read below as "unrelated".
  const bases = await git(repository, ["merge-base", "--all", base, tip]).catch(() => "");
  const counts = await git(repository, ["rev-list", "--left-right", "--count", `${base}...${tip}`]);
  // The left side of the three dots is the base: "3\t5" means 3 commits that only the base has
  // (behind) and 5 that only the tip has (ahead).
  const [behind, ahead] = counts.split("\t").map(Number);
  return bases === "" ? "unrelated" : { bases: bases.split("\n").sort(), ahead, behind };
}

const { signal } = new AbortController();
let pool: GitServerPool;
const open = (...names: string[]) => {
  pool = new GitServerPool({ cloneUrls: names.map((name) => `http://localhost:${door.port}/${name}`) });
};
afterEach(() => {
  pool.dispose();
  host.conduct.hasDefaultSettings = false;
});

test.each([1, 2, 3, 4, 6])(
  "counts what branches have beyond another one, also while that moves on (%i)",
  async (seed) => {
    const { name, repository, tips } = await makeHistory(seed);
    open(name);
    // Every other history has more commits than may be read at once.
    const isShort = seed % 2 === 0;
    // Such a server sends files along, and refuses what no branch stands at.
    host.conduct.hasDefaultSettings = seed === 3;
    // For odd seeds one read brings at most 90 of the 300 commits, so longer ways have to be put
    // together from several reads.
    const divergences = new BranchDivergences({
      getState: () => pool.getState(),
      getCommits: (ids) => pool.getCommits(ids),
      getCommitsBeyond: (from, others, most) =>
        pool.getCommitsBeyond(from, others, isShort ? most : Math.min(most, 90)),
    });
    let counted = 0;
    // One instance measures twice: first against c280 without two of the tips, then against c299
    // with all of them. What it kept from the first base must not spoil the second count.
    for (const [branch, listed] of [["c280", tips.slice(2)] as const, ["c299", tips] as const]) {
      const base = await git(repository, ["rev-parse", branch]);
      const found = await divergences.measure(base, listed, signal);
      for (const tip of listed) {
        const divergence = found?.get(tip);
        // With even seeds a missing or unknown count is let pass; the tally checked at the end
        // makes sure that some pairs were compared nonetheless.
        if (!isShort && (!divergence || divergence.kind === "unknown")) continue;
        const truth = await compareWithGit(repository, base, tip);
        const { ahead, behind } = truth === "unrelated" ? {} : truth;
        const expected = truth === "unrelated" ? { kind: truth } : { kind: "apart", ahead, behind };
        expect(divergence, `${base}...${tip}`).toEqual(expected);
        counted++;
      }
    }
    expect(counted).toBeGreaterThan(0);
  },
);

test("counts branches of which each server lacks some", async () => {
  const { repository } = await makeHistory(5);
  const base = await git(repository, ["rev-parse", "c299"]);
  const branches = ["c26?", "c27?", "c28?"].map((name) => `refs/heads/${name}`);
  const tips = (await git(repository, ["for-each-ref", "--format=%(objectname)", ...branches])).split("\n");
  const names = ["some.git", "others.git"];
  for (const [index, name] of names.entries()) {
    // Both servers get the base, and the tips by turns: the first those at 0, 2, 4, the second
    // those at 1, 3, 5.
    const listed = [base, ...tips.filter((_, i) => i % 2 === index)].map((id) => `${id}:refs/heads/${id}`);
    await git(await host.repository(name), ["fetch", "-q", repository, ...listed]);
  }
  open(...names);
  pool.subscribe(() => {});
  await expect.poll(() => isConcluded(pool.getState())).toBe(true);
  const found = await new BranchDivergences(pool).measure(base, tips, signal);
  expect([...(found?.keys() ?? [])].sort()).toEqual(tips.toSorted());
});

test("counts all the same with a newest commit that is dated 1970, and once people come back who left meanwhile", async () => {
  const repository = await host.repository("misdated.git");
  const commit = (branch: string, mark: number, parent: number, time = 1_400_000_000 + 1000 * mark) =>
    `reset refs/heads/${branch}\ncommit refs/heads/${branch}\nmark :${mark}\ncommitter Ada <a@b> ${time} +0000\ndata 0\n${parent > 0 ? `from :${parent}\n` : ""}\n`;
  const main = Array.from({ length: 299 }, (_, i) => commit("main", i + 1, i));
  const parted = [290, 270, 250];
  const branches = parted.map((mark) => commit(`b${mark}`, 1000 + mark, mark));
  // Main has marks 1 to 300, the last dated 0, and each branch adds one commit to mark 290, 270 or
  // 250. So the first is 1 ahead and 300 - 290 = 10 behind.
  const input = [...main, commit("main", 300, 299, 0), ...branches].join("");
  await git(repository, ["fast-import", "--quiet"], { input });
  const [base = "", ...tips] = await Promise.all(
    ["main", "b290", "b270", "b250"].map((branch) => git(repository, ["rev-parse", branch])),
  );
  open("misdated.git");
  const leaving = new AbortController();
  let questions = 0;
  const divergences = new BranchDivergences({
    getState: () => pool.getState(),
    getCommits: (ids, signal) => {
      // The caller leaves in the middle of the work, at the second question. The counter moves on,
      // so the next measurement with the same instance runs undisturbed.
      if (++questions === 2) leaving.abort();
      return pool.getCommits(ids, signal);
    },
    getCommitsBeyond: (from, others, most, signal) =>
      pool.getCommitsBeyond(from, others, Math.min(most, 90), signal),
  });
  expect(await divergences.measure(base, tips, leaving.signal)).toBe(undefined);
  const found = await divergences.measure(base, tips, signal);
  expect(tips.map((tip) => found?.get(tip))).toEqual(
    parted.map((mark) => ({ kind: "apart", ahead: 1, behind: 300 - mark })),
  );
});

test.each([
  [9, Infinity],
  [10, 20],
])("compares two commits (%i, one in %d misdated)", async (seed, misdated) => {
  const { name, repository, tips } = await makeHistory(seed, misdated);
  open(name);
  for (const [index, tip] of tips.entries()) {
    const base = tips[(index + 5) % tips.length] ?? "";
    const found = await compareToShow(pool, base, tip, signal);
    const ours =
      typeof found === "string"
        ? found
        : {
            bases: found.mergeBases.toSorted(),
            ahead: found.headOnlyCommits.length,
            behind: found.baseOnlyCommits.length,
          };
    expect(ours, `${base}...${tip}`).toEqual(await compareWithGit(repository, base, tip));
  }
});
