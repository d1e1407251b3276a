/*
 * Turns maps from path to file into trees for the merge under test and, from the same maps, into
 * commits that git itself merges, so that both results can be compared by tree id. Building a tree
 * puts the contents of its files into a map that the whole module shares, and testBlobs answers
 * from that map; a tree must be built before a merge asks for its contents. The git side takes
 * many histories in one run and answers in their order.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { hashGitBlob } from "@/git/objects/git-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import { workInSlices } from "@/lib/hand-back-thread";
import { git } from "../../../world/git";
import { HistoryWriter, type SpecialFile } from "../../../world/sample/build-repository";
import { writeUpdatedTree } from "./working-tree";

// Merges for tests, and what git makes of them.

export type TestFile = string | SpecialFile;
export type TestFiles = ReadonlyMap<string, TestFile>;

/** By name, the oldest first. The commits "target" and "branch" are to be merged. */
export type TestHistory = ReadonlyMap<string, { files: TestFiles; parents: readonly string[] }>;

/** Numbers that look random and are the same in every run. */
export function dice(seed: number) {
  let state = seed * 7919 + 17;
  const roll = (sides: number) => {
    // The product stays below 2^53, so the remainder is exact. Seed 0 starts at 17; the first roll
    // makes 820607 of it, and roll(3) then gives 2.
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
  // The choices must not be empty: roll(0) is NaN, and the result would be undefined in spite of
  // its type.
  const pick = <T>(choices: readonly T[]) => choices[roll(choices.length)] as T;
  return { roll, pick };
}

const contents = new Map<string, Uint8Array>();

/** Has the files of all test trees. */
export const testBlobs = {
  getBlobs: async (ids: readonly string[]) =>
    new Map(
      ids.flatMap((id) => {
        // An id without contents is left out of the answer instead of failing, so callers see a
        // gap.
        const data = contents.get(id);
        return data ? [[id, data] as const] : [];
      }),
    ),
};

async function storeFile(file: TestFile): Promise<{ mode: string; hash: string }> {
  const { mode, content } = typeof file === "string" ? { mode: "100644", content: file } : file;
  // The content given for a submodule is already the id of a commit, so there is no blob to hash
  // or to store.
  if (mode === "160000") return { mode, hash: content };
  const data = Buffer.from(content);
  const hash = await hashGitBlob(data);
  contents.set(hash, data);
  return { mode, hash };
}

export async function testTree(files: TestFiles = new Map()): Promise<FullTree> {
  const stored = new Map<string, { mode: string; hash: string }>();
  for (const [path, file] of files) stored.set(path, await storeFile(file));
  const updated = await workInSlices(writeUpdatedTree({ directories: [], files: [] }, stored));
  // Paths that can't stand together, such as "a" and "a/b", are a mistake in the test itself.
  if ("conflicts" in updated) throw new Error("These files make no tree");
  return updated.tree;
}

/** What git makes of each merge: the id of the tree, or "conflict". */
export async function mergeWithGit(histories: readonly TestHistory[]): Promise<string[]> {
  const repository = await mkdtemp(join(tmpdir(), "merge-"));
  try {
    await git(repository, ["init", "-q", "--bare"]);
    const writer = new HistoryWriter();
    const author = { name: "Ada", email: "ada@example.org" };
    for (const [i, commits] of histories.entries()) {
      const marks = new Map<string, number>();
      for (const [name, { files, parents }] of commits) {
        const draft = {
          ref: `refs/heads/${i}/${name}`,
          author,
          time: 1.7e9 + marks.size,
          message: name,
          files,
        };
        // Parents must stand before their children in the history, since a name without a mark yet
        // becomes 0.
        const parentMarks = parents.map((parent) => marks.get(parent) ?? 0);
        marks.set(name, writer.commit({ ...draft, parents: parentMarks, tree: "whole" }));
      }
    }
    const input = Buffer.concat(writer.parts.map((part) => Buffer.from(part)));
    await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
    const merge = ["merge-tree", "--write-tree", "--stdin", "--name-only", "--no-messages"];
    const answer = await git(repository, merge, {
      input: histories.map((_, i) => `${i}/target ${i}/branch\n`).join(""),
    });
    // For each merge: whether it is clean, the tree, the paths in conflict, an empty text.
    return answer
      .split("\0\0")
      .slice(0, -1)
      .map((result) => {
        // "1", NUL and an id give that id. A merge with conflicts has a tree too, but starts with
        // "0", so its id is dropped.
        const [isClean, tree = ""] = result.replace(/^\0/, "").split("\0");
        return isClean === "1" ? tree : "conflict";
      });
  } finally {
    // Runs when a git command fails as well, so no repository is left behind.
    await rm(repository, { recursive: true });
  }
}
