/*
 * Checks `threeWayMergeTrees` against git itself. Seeded random triples of file sets go through
 * our merge and through `git merge-tree`, and both must give the same tree id or both a conflict.
 * `treeOf` builds the trees in memory and leaves their blobs in the shared `contents` map, which
 * the pool stub serves, so the trees have to be built before the merge reads any file. `gitMerges`
 * writes the same file sets into a temporary bare repository. Ids are hashes of content, so
 * comparing one id compares the whole tree.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { hashGitBlob } from "@/git/objects/git-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import { workInSlices } from "@/lib/hand-back-thread";
import { git } from "../../../world/git";
import { HistoryWriter, type SpecialFile } from "../../../world/sample/build-repository";
import { writeUpdatedTree } from "../commits/working-tree";
import { threeWayMergeTrees } from "./three-way-merge-trees";

vi.setConfig({ testTimeout: 60_000 });

type File = string | SpecialFile;
type Files = ReadonlyMap<string, File>;
type Versions = [base: Files, target: Files, branch: Files];

const EMPTY: FullTree = { directories: [], files: [] };
const { signal } = new AbortController();
const contents = new Map<string, Uint8Array>();
/**
 * Ids that it doesn't have are left out of the answer; the merge would report those files as
 * unread, and so as conflicts.
 */
const pool = {
  getBlobs: async (ids: readonly string[]) =>
    new Map(ids.flatMap((id) => (contents.has(id) ? [[id, contents.get(id) as Uint8Array]] : []))),
};

async function treeOf(files: Files): Promise<FullTree> {
  const entries = await Promise.all(
    Array.from(files, async ([path, file]) => {
      // A submodule's content is already the commit id that the tree has to name, so no blob is
      // hashed or stored for it.
      if (typeof file !== "string" && file.mode === "160000")
        return [path, { mode: file.mode, hash: file.content }] as const;
      const data = Buffer.from(typeof file === "string" ? file : file.content);
      const hash = await hashGitBlob(data);
      contents.set(hash, data);
      return [path, { mode: typeof file === "string" ? "100644" : file.mode, hash }] as const;
    }),
  );
  // Written as changes to an empty tree, the files make up the whole tree. A conflict here means
  // that the sample is broken, not the merge, so it throws.
  const updated = await workInSlices(writeUpdatedTree(EMPTY, new Map(entries)));
  if ("conflicts" in updated) throw new Error(JSON.stringify(updated.conflicts));
  return updated.tree;
}

async function ourMerge(versions: Versions) {
  const [base, target, branch] = (await Promise.all(versions.map(treeOf))) as [FullTree, FullTree, FullTree];
  return threeWayMergeTrees(pool, { base, target, branch }, signal);
}

/** What git makes of the same merges: the tree's id, or "conflict". */
async function gitMerges(merges: readonly Versions[]): Promise<string[]> {
  const repository = await mkdtemp(join(tmpdir(), "merge-"));
  await git(repository, ["init", "-q", "--bare"]);
  const history = new HistoryWriter();
  const author = { name: "Ada", email: "ada@example.org" };
  const commit = (ref: string, files: Files, parents: number[]) =>
    history.commit({
      ref: `refs/heads/${ref}`,
      parents,
      author,
      time: 1.7e9,
      message: ref,
      tree: "whole",
      files,
    });
  for (const [i, [base, target, branch]] of merges.entries()) {
    // Both sides get the base as their only parent, which makes it the merge base that git finds
    // by itself.
    const mark = commit(`base${i}`, base, []);
    commit(`target${i}`, target, [mark]);
    commit(`branch${i}`, branch, [mark]);
  }
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  // All merges share one import and one `merge-tree` process, since starting git for each of the
  // 500 would be slow.
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
  const answer = await git(
    repository,
    ["merge-tree", "--write-tree", "--stdin", "--name-only", "--no-messages"],
    {
      input: merges.map((_, i) => `target${i} branch${i}\n`).join(""),
    },
  );
  await rm(repository, { recursive: true });
  // Records end in two NULs, and `slice` drops what follows the last pair. A third NUL would be
  // left at the start of the next record, where `replace` removes it. "1", NUL, "abc" is a clean
  // merge with the tree "abc"; with any other first field the tree is ignored.
  return answer
    .split("\0\0")
    .slice(0, -1)
    .map((merge) => {
      const [isClean, tree = ""] = merge.replace(/^\0/, "").split("\0");
      return isClean === "1" ? tree : "conflict";
    });
}

function randomMerge(seed: number): Versions {
  // The state must not be 0, or every later roll would be 0 too; seed 0 starts at 17. Products
  // stay below 2^53, so they are exact, and a seed gives the same merge on each run.
  let state = seed * 7919 + 17;
  const roll = (sides: number) => {
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
  const pick = <T>(choices: readonly T[]) => choices[roll(choices.length)] as T;
  const newPath = () =>
    [
      ...Array.from({ length: roll(3) }, () => pick(["a", "b", "src"])),
      pick(["x.ts", "y.ts", "z.ts", "a"]),
    ].join("/");
  // The few kinds of lines make repeats likely, so that finding which lines belong together is not
  // trivial.
  const newLines = (count: number) =>
    Array.from(
      { length: count },
      () => pick(["}", "", `call(${roll(50)});`, `let v${roll(50)};`]) + pick(["\n", "\n", "\n", "\r\n"]),
    );
  // Four of the 14 rolls give special files: a submodule with one digit repeated into a 40-digit
  // id, a symbolic link, an executable, or an edge case such as an empty text, one with a NUL or
  // one without a final newline.
  const newFile = (): File => {
    const kind = roll(14);
    if (kind === 0) return { mode: "160000", content: `${1 + roll(8)}`.repeat(40) };
    if (kind === 1) return { mode: "120000", content: newPath() };
    if (kind === 2) return { mode: "100755", content: newLines(8).join("") };
    if (kind === 3) return pick(["", "\0\n", "\0a\n", "one"]);
    return newLines(4 + roll(16)).join("");
  };
  const edited = (file: File): File => {
    if (typeof file !== "string")
      return file.mode === "100755" ? { ...file, content: edited(file.content) as string } : newFile();
    // Splitting behind each newline keeps it with its line, so that joining restores the text. The
    // splice may start after the last line, which appends, and may also change nothing.
    const lines = file.split(/(?<=\n)/);
    lines.splice(roll(lines.length + 1), roll(3), ...newLines(roll(3)));
    return lines.join("");
  };
  // A path can't be both a file and a directory, so whatever clashes gives way: putting "a"
  // deletes "a/x.ts", and putting "a/x.ts" deletes "a". The added slashes keep "a" from matching
  // "ab".
  const put = (files: Map<string, File>, path: string, file: File) => {
    for (const other of files.keys())
      if (`${other}/`.startsWith(`${path}/`) || path.startsWith(`${other}/`)) files.delete(other);
    files.set(path, file);
  };
  const base = new Map<string, File>([["always", "here\n"]]);
  for (let count = 2 + roll(10); count > 0; count--) put(base, newPath(), newFile());
  const change = () => {
    const files = new Map(base);
    for (let changes = roll(5); changes > 0; changes--) {
      // The extra entry keeps the list from being empty when earlier changes have deleted every
      // file.
      const [path, file] = pick([["always", "here\n"] as [string, File], ...files]);
      const kind = roll(8);
      if (kind === 0) put(files, newPath(), newFile());
      else if (kind === 1) files.delete(path);
      else if (kind === 2) {
        files.delete(path);
        put(files, newPath(), pick([file, edited(file)]));
      } else if (kind === 3 && typeof file === "string") put(files, path, { mode: "100755", content: file });
      else if (kind === 4 && path.includes("/")) {
        // Moves a whole directory: with `to` as "b/d", "src/x.ts" becomes "b/d/x.ts". One moved
        // file in four is edited as well. The loop runs over a copy because it deletes from and
        // adds to the map.
        const [from, to] = [path.slice(0, path.indexOf("/")), pick(["c", "a", "b/d", "src"])];
        for (const [inner, moved] of [...files]) {
          if (!inner.startsWith(`${from}/`)) continue;
          files.delete(inner);
          put(files, to + inner.slice(from.length), roll(4) ? moved : edited(moved));
        }
      } else put(files, path, edited(file));
    }
    files.set("always", "here\n");
    return files;
  };
  return [base, change(), change()];
}

test("random branches are merged as git merges them, or not at all where it finds a conflict", async () => {
  const merges = Array.from({ length: 500 }, (_, seed) => randomMerge(seed));
  const expected = await gitMerges(merges);
  for (const [i, versions] of merges.entries()) {
    const merged = await ourMerge(versions);
    // The index is compared too, so that a failure tells which seed to run again.
    expect([i, "reason" in merged ? "conflict" : merged.mergeTreeHash]).toEqual([i, expected[i]]);
  }
  // Guards the sample itself: with hardly any conflicts, the test would say little about finding
  // them.
  expect(expected.filter((result) => result === "conflict").length).toBeGreaterThan(50);
});
