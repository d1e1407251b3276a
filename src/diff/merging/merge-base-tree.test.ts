/*
 * Holds merging across several merge bases against git. Random histories, in which two lines merge
 * each other crosswise, go to git and, through a pool that answers from a map, to
 * readMergeBaseTree and threeWayMergeTrees; both must end in the same tree or in a conflict. Each
 * clean merge is also compared with what the branch would show, so that no file changes unseen.
 * The last test has merge bases of which one has a file where the other has a directory.
 */
import { expect, test, vi } from "vitest";
import { newestFirst } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import { compareCommits } from "@/git/pool/history-queries";
import { workInSlices } from "@/lib/hand-back-thread";
import { filePath } from "../file-diff";
import { diffTreeFiles } from "../tree-diff";
import { FileContents } from "./file-contents";
import { readMergeBaseTree } from "./merge-base-tree";
import { mergeFiles, type TreesToMerge } from "./merge-files";
import { mergeTexts } from "./merge-texts";
import { dice, mergeWithGit, type TestHistory, testBlobs, testTree } from "./test-merges";
import { threeWayMergeTrees } from "./three-way-merge-trees";

vi.setConfig({ testTimeout: 60_000 }); // git merges hundreds of branches, on a machine that may be busy

type Files = ReadonlyMap<string, string>;

/**
 * A missing version counts as an empty text. An empty result is still an array and thus truthy, so
 * it comes back as an empty string; undefined means a conflict.
 */
async function mergeText(...texts: [string?, string?, string?]): Promise<string | undefined> {
  const [base, a, b] = texts.map((text = "") => Buffer.from(text)) as [Buffer, Buffer, Buffer];
  const merged = await workInSlices(mergeTexts(base, a, b));
  return merged && Buffer.from(merged).toString();
}

/** Two lines of history that merged each other, once or several times. */
async function randomHistory(seed: number): Promise<TestHistory> {
  const { roll, pick } = dice(seed);
  const newLines = (count: number) =>
    Array.from({ length: count }, () => `${pick(["}", "a", "b"])}${roll(40)}\n`);
  const edit = (files: Files) => {
    const edited = new Map(files);
    for (let edits = 1 + roll(2); edits > 0; edits--) {
      const path = pick([...edited.keys()]);
      // The split leaves each line its newline, so joining the lines gives the text back. An empty
      // file gives one empty string, so there is still a position to roll for.
      const lines = (edited.get(path) ?? "").split(/(?<=\n)/);
      lines.splice(roll(lines.length), roll(3), ...newLines(roll(3)));
      const kind = roll(12);
      if (kind === 0) edited.set(`new-${roll(3)}`, newLines(8).join(""));
      else if (kind === 1 && edited.size > 2) edited.delete(path);
      else edited.set(path, lines.join(""));
    }
    return edited;
  };
  // Parents are put in before their children. poolOf relies on this order, as it takes a commit's
  // place in the map for its time.
  const commits = new Map<string, { files: Files; parents: string[] }>();
  const base = new Map(["x", "y", "z"].map((path) => [path, newLines(15).join("")]));
  commits.set("base", { files: base, parents: [] });
  let [a, b] = ["base", "base"];
  const filesOf = (id: string) => commits.get(id)?.files ?? new Map<string, string>();
  const advance = (name: string, parent: string) => {
    commits.set(name, { files: edit(filesOf(parent)), parents: [parent] });
    return name;
  };
  /** As people merge: where both changed something, they choose. */
  const merge = async (name: string, mine: string, yours: string) => {
    const [own, other, files] = [filesOf(mine), filesOf(yours), new Map<string, string>()];
    for (const path of new Set([...own.keys(), ...other.keys()])) {
      // This is the version of the first commit, not of the nearest shared one. Undefined stands
      // for no file: what mine left alone is taken from yours, even when yours deleted it. Where
      // texts don't merge, one side is picked, which may be a deletion.
      const before = base.get(path);
      const [ofMine, ofYours] = [own.get(path), other.get(path)];
      let text = ofMine === before ? ofYours : ofMine;
      if (ofMine !== before && ofYours !== before && ofMine !== ofYours)
        text = (await mergeText(before, ofMine, ofYours)) ?? pick([ofMine, ofYours]);
      if (text !== undefined) files.set(path, text);
    }
    commits.set(name, { files, parents: [mine, yours] });
    return name;
  };
  for (let round = 1 + roll(2); round > 0; round--) {
    [a, b] = [advance(`a${round}`, a), advance(`b${round}`, b)];
    // Both merges start from the old a and b, since nothing is assigned before the whole array is
    // there. So ab1 and ba1 have the same parents in opposite order, and what is built on them has
    // both a1 and b1 as merge bases.
    [a, b] = [await merge(`ab${round}`, a, b), await merge(`ba${round}`, b, a)];
  }
  advance("target", a);
  advance("branch", b);
  return commits;
}

const person = { name: "Ada", email: "ada@example.org", timestamp: 0, timezone: "+0000" };

function poolOf(commits: TestHistory) {
  const names = [...commits.keys()];
  const read = (hash: string): GitCommit => {
    const committer = { ...person, timestamp: names.indexOf(hash) };
    const parents = [...(commits.get(hash)?.parents ?? [])];
    return { hash, tree: "", parents, author: committer, committer, message: "" };
  };
  return {
    ...testBlobs,
    getSingleCommit: async (id: string) => read(id),
    getCommitHistory: async (tip: string) => {
      const found = new Set([tip]);
      // A set that grows while it is walked hands out its new members too, so this loop reaches
      // all ancestors, and each one once although the lines cross.
      for (const id of found) for (const parent of read(id).parents) found.add(parent);
      return newestFirst([...found].map(read));
    },
    isWholeHistory: () => true,
    getCommits: async (ids: readonly string[]) => new Map(ids.map((id) => [id, read(id)])),
    getCommitsBeyond: async () => undefined,
    getFullTree: async (id: string) => ({ commit: read(id), tree: await testTree(commits.get(id)?.files) }),
  };
}

const { signal } = new AbortController();

/**
 * Gives "conflict" or the hash of the merged tree, to be compared with the answer of git. The
 * other strings are there to tell in a failed test what happened instead.
 */
async function merge(commits: TestHistory): Promise<string> {
  const pool = poolOf(commits);
  const comparison = await compareCommits(pool, "target", "branch");
  if (typeof comparison === "string") return comparison;
  const base = await readMergeBaseTree(pool, comparison.mergeBases, "merge", signal);
  if (!base) return "unread";
  const [target, branch] = await Promise.all([pool.getFullTree("target"), pool.getFullTree("branch")]);
  const trees = { base: base.tree, contents: base.contents, target: target.tree, branch: branch.tree };
  const merged = await threeWayMergeTrees(pool, trees, signal);
  if ("reason" in merged) return "conflict";
  const shown = await readMergeBaseTree(pool, comparison.mergeBases, "show", signal);
  const hidden = shown && (await findHiddenChange({ ...trees, shownBase: shown.tree }));
  return hidden ? `changes ${hidden}, which doesn't show` : merged.mergeTreeHash;
}

/** A file that a merge changes although the branch shows it as it was. */
async function findHiddenChange(
  trees: TreesToMerge & { contents: ReadonlyMap<string, Uint8Array>; shownBase: FullTree },
): Promise<string | undefined> {
  const { target, branch, contents, shownBase } = trees;
  const shown = (await workInSlices(diffTreeFiles(shownBase, branch))).map(filePath);
  const { changes } = await mergeFiles(trees, new FileContents(testBlobs, signal, [], contents), signal);
  // A deletion is null in the changes, which gives undefined below, just like a path that the
  // target lacks; so deleting what isn't there is no change. Only hashes are compared, not modes.
  const before = new Map(target.files.map(({ name, hash }) => [name, hash]));
  return [...changes.keys()].find(
    (path) => before.get(path) !== changes.get(path)?.hash && !shown.includes(path),
  );
}

test("lines of history that merged each other are merged as git does, and show what that changes", async () => {
  const histories = await Promise.all(Array.from({ length: 300 }, (_, seed) => randomHistory(seed)));
  const expected = await mergeWithGit(histories);
  // The index is also the seed, so a failure names the history to make again.
  for (const [i, commits] of histories.entries()) expect([i, await merge(commits)]).toEqual([i, expected[i]]);
  expect(new Set(expected).has("conflict")).toBe(true);
});

test("a file that is a directory in another merge base keeps nobody from seeing what changed", async () => {
  const [file, directory] = [new Map([["x", "1\n"]]), new Map([["x/inner", "3\n"]])];
  const commits: TestHistory = new Map([
    ["base", { files: new Map([["x", "0\n"]]), parents: [] }],
    ["a", { files: file, parents: ["base"] }],
    ["b", { files: directory, parents: ["base"] }],
    ["target", { files: file, parents: ["a", "b"] }],
    ["branch", { files: new Map([...directory, ["new", "4\n"]]), parents: ["b", "a"] }],
  ]);
  const pool = poolOf(commits);
  // To merge, bases that don't fit together are an error, not undefined, which stands for history
  // that can't be read.
  await expect(readMergeBaseTree(pool, ["a", "b"], "merge", signal)).rejects.toThrow("merge with git");
  const shown = await readMergeBaseTree(pool, ["a", "b"], "show", signal);
  const { tree } = await pool.getFullTree("branch");
  // The branch has x/inner and new. When only new is listed, the shown base has x/inner just as
  // the branch does, and no x, which would be listed as deleted.
  expect(shown && (await workInSlices(diffTreeFiles(shown.tree, tree))).map(filePath)).toEqual(["new"]);
});
