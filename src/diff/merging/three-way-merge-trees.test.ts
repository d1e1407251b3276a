/*
 * Checks threeWayMergeTrees in two ways: against git's own answers for 500 random merges, and
 * against written-out results for chosen conflicts. The random part makes a base and two sides
 * from one seed, lets git merge them all in one go, then compares tree ids or the fact of a
 * conflict. The chosen cases compare paths and reasons, which the random part ignores. The last
 * test takes one blob away from the pool to see that a missing text is reported.
 */
import { expect, test, vi } from "vitest";
import type { FullTree } from "@/git/objects/tree-objects";
import { dice, mergeWithGit, type TestFile, type TestFiles, testBlobs, testTree } from "./test-merges";
import { threeWayMergeTrees } from "./three-way-merge-trees";

vi.setConfig({ testTimeout: 60_000 }); // git merges hundreds of branches, on a machine that may be busy

/** The files of the base, the target and the branch. */
type Versions = readonly [TestFiles, TestFiles, TestFiles];

/**
 * Building the trees also fills testBlobs, so it has to be finished before the merge starts
 * reading. Another pool can be passed to hold files back.
 */
async function merge(versions: Versions, pool = testBlobs) {
  const [base, target, branch] = (await Promise.all(versions.map(testTree))) as [
    FullTree,
    FullTree,
    FullTree,
  ];
  return threeWayMergeTrees(pool, { base, target, branch }, new AbortController().signal);
}

/** Whatever people do to files and directories, on both sides. */
function randomMerge(seed: number): Versions {
  const { roll, pick } = dice(seed);
  // Gives zero to two directories and a name. The choices are few so that both sides often hit the
  // same path, and "a" can be a file as well as a directory, which brings about clashes between
  // the two.
  const newPath = () => {
    const directories = Array.from({ length: roll(3) }, () => pick(["a", "b", "src"]));
    return [...directories, pick(["x.ts", "y.ts", "z.ts", "a"])].join("/");
  };
  const newLines = (count: number) =>
    Array.from(
      { length: count },
      () => pick(["}", "", `call(${roll(50)});`, `let v${roll(50)};`]) + pick(["\n", "\n", "\n", "\r\n"]),
    );
  const newFile = (): TestFile => {
    const kind = roll(14);
    // A made-up commit id: one digit from 1 to 8, forty times over.
    if (kind === 0) return { mode: "160000", content: `${1 + roll(8)}`.repeat(40) };
    if (kind === 1) return { mode: "120000", content: newPath() };
    if (kind === 2) return { mode: "100755", content: newLines(8).join("") };
    // Contents on which merging by lines has edge cases: nothing at all, NUL bytes as in binary
    // files, and a last line without a line end.
    if (kind === 3) return pick(["", "\0\n", "\0a\n", "one"]);
    return newLines(4 + roll(16)).join("");
  };
  const editedText = (text: string) => {
    // Splits behind each line feed, so lines keep their ends: "a\nb" becomes "a\n" and "b", and
    // joining them gives back the same text.
    const lines = text.split(/(?<=\n)/);
    // Takes out up to two lines and puts in up to two, anywhere from the start to the end. With
    // zero of both the text stays as it was.
    lines.splice(roll(lines.length + 1), roll(3), ...newLines(roll(3)));
    return lines.join("");
  };
  const edited = (file: TestFile): TestFile => {
    if (typeof file === "string") return editedText(file);
    // Links and submodules have no lines to edit, so a new file of any kind takes their place.
    return file.mode === "100755" ? { ...file, content: editedText(file.content) } : newFile();
  };
  /** Files and directories of that name make room. */
  const put = (files: Map<string, TestFile>, path: string, file: TestFile) => {
    // The slashes keep "ab" apart from "a", while "a" and "a/b" push each other out. The path
    // itself matches too, so a replaced file moves to the end of the map.
    for (const other of files.keys())
      if (`${other}/`.startsWith(`${path}/`) || path.startsWith(`${other}/`)) files.delete(other);
    files.set(path, file);
  };
  const base = new Map<string, TestFile>([["always", "here\n"]]);
  // Puts 2 to 11 files, of which fewer may remain, as later ones can push out earlier ones.
  for (let count = 2 + roll(10); count > 0; count--) put(base, newPath(), newFile());
  const side = () => {
    const files = new Map(base);
    // Deletions may empty the map, and there would be no entry left to pick.
    for (let changes = roll(5); changes > 0 && files.size > 0; changes--) {
      const [path, file] = pick([...files]);
      const kind = roll(8);
      if (kind === 0) put(files, newPath(), newFile());
      else if (kind === 1) files.delete(path);
      else if (kind === 2) {
        // The old path goes first, so a move to the very same path still leaves the file there.
        // About half of the moves change the file as well.
        files.delete(path);
        put(files, newPath(), pick([file, edited(file)]));
      } else if (kind === 3 && typeof file === "string") put(files, path, { mode: "100755", content: file });
      else if (kind === 4 && path.includes("/")) {
        // Moves a whole top directory: with "a" going to "b/d", "a/src/x.ts" becomes
        // "b/d/src/x.ts". The new name may be the old one or a directory that exists already.
        const [from, to] = [path.slice(0, path.indexOf("/")), pick(["c", "a", "b/d", "src"])];
        // Loops over a copy, because a map also visits entries added during the loop: with "a"
        // moved to "a", each file would be deleted, added and visited again without end.
        for (const [inner, moved] of [...files]) {
          if (!inner.startsWith(`${from}/`)) continue;
          files.delete(inner);
          put(files, to + inner.slice(from.length), roll(4) ? moved : edited(moved));
        }
      } else put(files, path, edited(file));
    }
    // Whatever happened to this file is undone, so all three versions share it and no root is ever
    // empty.
    return files.set("always", "here\n");
  };
  return [base, side(), side()];
}

test("random branches are merged as git merges them, or not at all where it finds a conflict", async () => {
  const merges = Array.from({ length: 500 }, (_, seed) => randomMerge(seed));
  const histories = merges.map(
    ([base, target, branch]) =>
      new Map([
        ["base", { files: base, parents: [] }],
        ["target", { files: target, parents: ["base"] }],
        ["branch", { files: branch, parents: ["base"] }],
      ]),
  );
  const expected = await mergeWithGit(histories);
  for (const [i, versions] of merges.entries()) {
    const merged = await merge(versions);
    // The number of the merge is compared along with the result, so a failure shows the seed that
    // makes it again.
    expect([i, "reason" in merged ? "conflict" : merged.mergeTreeHash]).toEqual([i, expected[i]]);
  }
  // Guards the test itself: if nearly all merges were clean, agreement on conflicts would say
  // little.
  expect(expected.filter((result) => result === "conflict").length).toBeGreaterThan(50);
});

/**
 * Long enough that a line added before the first and one added after the last lie far apart and
 * merge cleanly.
 */
const text = Array.from({ length: 20 }, (_, i) => `line ${i}\n`).join("");
const files = (entries: Record<string, TestFile>) =>
  new Map(Object.entries({ always: "here\n", ...entries }));
/**
 * Conflicts have to be given in the order of their paths, as the merge sorts them and toEqual
 * compares lists in order.
 */
const failure = (...conflicts: [path: string, reason: string][]) => ({
  reason: `Three-way merge produced ${conflicts.length} conflict${conflicts.length === 1 ? "" : "s"}`,
  conflicts: conflicts.map(([path, reason]) => ({ path, reason, patchIndex: 0 })),
});

test("conflicts are told by path and reason", async () => {
  const deleted = "Modified on one side and deleted on the other";
  // Versions stand as base, target, branch. Where both sides moved a file, the conflict has the
  // target's path and its reason names the branch's: "b" in the list, "c" in the text.
  const cases: [Versions, [path: string, reason: string][]][] = [
    [
      [files({ a: "1\n", b: "1\n" }), files({ a: "2\n" }), files({ b: "2\n" })],
      [
        ["a", deleted],
        ["b", deleted],
      ],
    ],
    [
      [files({ a: "1\n" }), files({ a: "2\n" }), files({ a: "3\n" })],
      [["a", "Conflicting changes — could not auto-merge"]],
    ],
    [
      [files({ a: "\0" }), files({ a: "\0\0" }), files({ a: "\0\0\0" })],
      [["a", "Binary file changed on both sides"]],
    ],
    [
      [files({ a: text }), files({ b: text }), files({ c: text })],
      [["b", "Moved to different places: also to c"]],
    ],
    [
      [files({ "old/a": text }), files({ "new/a": text }), files({ "old/a": text, "old/b": "b\n" })],
      [["old/b", "Added to old, which the other side moved to new"]],
    ],
    [
      [
        files({ "a.lock": text, ".gitattributes": "*.lock -merge\n" }),
        files({ "a.lock": `first\n${text}`, ".gitattributes": "*.lock -merge\n" }),
        files({ "a.lock": `${text}last\n`, ".gitattributes": "" }),
      ],
      [["a.lock", "Changed on both sides, and .gitattributes keeps it from being merged by lines"]],
    ],
    [
      [files({}), files({ a: "file\n" }), files({ "a/b": "file\n" })],
      [["a", "Would be both a file and a directory"]],
    ],
  ];
  for (const [versions, conflicts] of cases) expect(await merge(versions)).toEqual(failure(...conflicts));
});

test("a file that can't be read is a conflict, never an empty text", async () => {
  const versions: Versions = [
    files({ a: text }),
    files({ a: `first\n${text}` }),
    files({ a: `${text}last\n` }),
  ];
  // First the same merge with every blob at hand: both edits fit together, so the failure below
  // can come only from the blob that is missing there.
  const merged = await merge(versions);
  const idOf = async (versions: TestFiles) =>
    (await testTree(versions)).files.find(({ name }) => name === "a")?.hash;
  // The expected id comes from a tree built with the merged text. Just that blob and the new root
  // are in neither side.
  const hash = await idOf(files({ a: `first\n${text}last\n` }));
  expect(merged).toMatchObject({
    objects: [{ type: "blob", hash }, { type: "tree" }],
  });
  const lost = (await idOf(versions[0])) ?? "";
  const pool = {
    getBlobs: async (ids: readonly string[]) => {
      const found = await testBlobs.getBlobs(ids);
      // Only the base text goes missing; both sides can still be read. The map is made anew for
      // each call, so the shared store keeps the blob.
      found.delete(lost);
      return found;
    },
  };
  expect(await merge(versions, pool)).toEqual(
    failure(["a", "Could not fetch file content for three-way merge"]),
  );
});
