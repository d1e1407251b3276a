/*
 * Checks the graph functions in two ways. A bare repository in a temporary folder is filled once
 * with a made-up history, and git's own answers about it are what the first two tests expect; they
 * share the map of its commits and only read it. The other tests use small histories written by
 * hand, each shaped for one case, and need no git command.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { git } from "../../world/git";
import {
  assertFastForward,
  buildCommitComparison,
  compareHistoryDepths,
  excludeCommitsReachableFrom,
  findLanding,
} from "./commit-graph";
import { type GitCommit, makeCommitObject } from "./objects/commit-objects";
import { ZERO_OBJECT_ID } from "./objects/git-objects";

const ada = { name: "Ada", email: "ada@example.org", timestamp: 1, timezone: "+0000" };
/**
 * The committer's time is the name read in base 36: "c99" gives 15885 and "d99" gives 17181.
 */
const commit = (hash: string, ...parents: string[]): GitCommit => ({
  hash,
  parents,
  tree: "t",
  author: ada,
  committer: { ...ada, timestamp: Number.parseInt(hash, 36) },
  message: "",
});

/**
 * An uncertain comparison comes back as undefined too, just like one that could not be made.
 */
const compare = (base: string, head: string, ...histories: GitCommit[][]) => {
  const commits = new Map(histories.flat().map((one) => [one.hash, one]));
  const comparison = buildCommitComparison(base, head, commits);
  return comparison?.isCertain ? comparison : undefined;
};

let folder: string;
let commits: Map<string, GitCommit>;

/** 60 commits, every third of them a merge of commits picked without any order. */
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "graph-"));
  await git(folder, ["init", "-q", "--bare"]);
  let seed = 5;
  // The seed is fixed, so every run builds the same history. Marks start at 1 and commit i has
  // mark i + 1, so pick(i) names one written earlier.
  const pick = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return 1 + ((seed >> 8) % below);
  };
  const stream = Array.from({ length: 60 }, (_, i) => {
    // One second apart: no two commits tie when sorted, and each is newer than its parents.
    const person = `Ada <ada@example.org> ${1_700_000_000 + i} +0000`;
    const parent = i === 0 ? "" : `from :${i < 4 ? 1 : pick(i)}\n`;
    const merge = i > 4 && i % 3 === 0 ? `merge :${pick(i)}\n` : "";
    // Each commit gets a branch of its own, or "log --all" would miss those that nothing stands
    // on.
    return `commit refs/heads/c${i}\nmark :${i + 1}\nauthor ${person}\ncommitter ${person}\ndata 0\n${parent}${merge}\n`;
  });
  await git(folder, ["fast-import", "--quiet"], { input: stream.join("") });
  const list = await git(folder, ["log", "--all", "--format=%H %ct %P"]);
  commits = new Map(
    list.split("\n").map((line) => {
      // The first commit has no parents, which leaves an empty piece at the end of its line.
      const [hash = "", time, ...parents] = line.split(" ").filter(Boolean);
      const committer = { ...ada, timestamp: Number(time) };
      // A real hash read in base 36 would be a senseless time, so the one from git replaces it.
      return [hash, { ...commit(hash, ...parents), committer }];
    }),
  );
});
afterAll(() => rm(folder, { recursive: true }));

async function historyOf(id: string): Promise<GitCommit[]> {
  const ids = (await git(folder, ["rev-list", id])).split("\n");
  return ids.flatMap((hash) => commits.get(hash) ?? []);
}

test("parts of history are told apart as git tells them", async () => {
  const ids = [...commits.keys()];
  for (let i = 0; i + 7 < ids.length; i += 3) {
    const [base = "", head = ""] = [ids[i], ids[i + 7]];
    // Both histories are complete, so no parent is missing and the comparison is certain.
    const comparison = compare(base, head, await historyOf(base), await historyOf(head));
    const bases = await git(folder, ["merge-base", "--all", base, head]);
    // Sorted on both sides, since only the set has to agree: ours come nearest first.
    expect([...(comparison?.mergeBases ?? [])].sort()).toEqual(bases.split("\n").sort());
    const sides = await git(folder, ["rev-list", "--left-right", "--date-order", `${base}...${head}`]);
    const expected = sides.split("\n").filter(Boolean);
    // Git mixes both sides in one list, newest first. Split by their marks, they also check the
    // order within each side.
    expect([
      ...(comparison?.baseOnlyCommits ?? []).map(({ hash }) => `<${hash}`),
      ...(comparison?.headOnlyCommits ?? []).map(({ hash }) => `>${hash}`),
    ]).toEqual([...expected.filter((id) => id[0] === "<"), ...expected.filter((id) => id[0] === ">")]);
  }
});

test("a branch got another one by the first commit of its own line that leads there", async () => {
  const landings = new Set<string>();
  for (const head of [...commits.keys()].slice(0, 4)) {
    const line = (await git(folder, ["rev-list", "--first-parent", head])).split("\n");
    for (const { hash: tip } of await historyOf(head)) {
      const leading = await git(folder, ["rev-list", "--ancestry-path", `${tip}..${head}`]);
      const since = (await git(folder, ["rev-list", `${tip}..${head}`])).split("\n");
      // The range leaves out the tip itself, so it is put in front. For the head as its own tip
      // the range is empty, and the tip alone remains.
      const landing = findLanding(
        tip,
        head,
        [tip, ...since].flatMap((hash) => commits.get(hash) ?? []),
      );
      // The line runs from new to old, so the last match is the earliest commit that holds the
      // tip.
      expect(landing?.hash).toBe(line.findLast((hash) => hash === tip || leading.includes(hash)));
      landings.add(landing?.hash === tip ? "tip" : "merge");
    }
  }
  // Both outcomes must have come up, or the loop would have proved only half of it.
  expect(landings.size).toBe(2);
});

test("an ancestor of a common commit is no merge base, however near it is", () => {
  // Both sides merged "old" directly, but they also share "new", which stands on it.
  const history = [
    commit("a", "a1", "old"),
    commit("a1", "a2"),
    commit("a2", "new"),
    commit("b", "b1", "old"),
    commit("b1", "b2"),
    commit("b2", "new"),
    commit("new", "old"),
    commit("old"),
  ];
  // "old" is one step from either side and "new" three, yet "old" is struck out as a parent of the
  // shared "new".
  expect(compare("a", "b", history)?.mergeBases).toEqual(["new"]);
  expect(compare("a", "x", history, [commit("x")])).toBeUndefined();
});

test("histories that are too short give no comparison instead of a wrong one", () => {
  // The names hold the times: "c99" is the newest.
  const line = Array.from({ length: 30 }, (_, i) => commit(`c${99 - i}`, `c${98 - i}`));
  const side = Array.from({ length: 30 }, (_, i) => commit(`d${99 - i}`, i === 29 ? "c74" : `d${98 - i}`));
  expect(compare("c99", "d99", line.slice(0, 15), side.slice(0, 15))).toBeUndefined();
  // "c70" lacks its parent, so what lies beyond may be as recent as its child "c71". That is older
  // than "c74", the oldest commit that matters, so the result is certain.
  expect(compare("c99", "d99", line, side)).toMatchObject({ mergeBases: ["c74"] });

  // "c1" seems to be on one side only, until "c2" turns out to stand on it.
  const [base, head] = [[commit("c8", "c5", "c1"), commit("c1")], [commit("c9", "c5")]];
  const shared = [commit("c5", "c2")];
  // "c2" is missing and may be as recent as "c8", which is newer than "c1": the comparison is
  // uncertain.
  expect(compare("c8", "c9", [...base, ...shared], [...head, ...shared])).toBeUndefined();
  shared.push(commit("c2", "c1"));
  expect(compare("c8", "c9", [...base, ...shared], [...head, ...shared])?.baseOnlyCommits).toEqual([base[0]]);
  // Steps below the limit stay, and the limit itself comes last.
  expect([200, 5000, 10].map(compareHistoryDepths)).toEqual([[15, 60, 200], [15, 60, 240, 960, 5000], [10]]);
});

test("commits that a base has are left out", () => {
  const list = [commit("c", "b"), commit("b", "a"), commit("a", "z")];
  const left = (...hashes: string[]) => excludeCommitsReachableFrom(list, hashes).map((one) => one.hash);
  // "a" takes "z" with it but not its child "b"; the unknown "x" takes nothing from the list.
  expect([left("b"), left("a", "x"), left("x")]).toEqual([["c"], ["c", "b"], ["c", "b", "a"]]);
});

test("a push that would drop commits of the branch is refused", async () => {
  const old = "a".repeat(40);
  const fields = { treeHash: "b".repeat(40), author: ada, committer: ada, message: "" };
  const first = await makeCommitObject({ ...fields, parentHashes: [old] });
  const second = await makeCommitObject({ ...fields, parentHashes: ["c".repeat(40), first.hash] });
  // The old tip is not among the objects, but it counts as a parent of the first commit, reached
  // here through the second parent of the new tip.
  expect(() => assertFastForward([first, second], old, second.hash)).not.toThrow();
  expect(() => assertFastForward([], ZERO_OBJECT_ID, second.hash)).not.toThrow();
  // Without the first commit the walk ends at its hash and never meets the old tip.
  expect(() => assertFastForward([second], old, second.hash)).toThrow(
    `Refusing to push: the new tip ${second.hash.slice(0, 8)} does not descend from the current branch tip aaaaaaaa`,
  );
});
