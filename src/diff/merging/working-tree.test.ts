/*
 * Compares the tree ids of writeUpdatedTree with those of git, and checks which paths it accepts.
 * The first test changes one tree step by step, keeps a plain map of the files beside it, and
 * writes each accepted state as a commit. Git then imports all commits at once, and its tree ids
 * must match in order. The repository is shared through a variable that is set before the tests
 * and removed after them.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FullTree } from "@/git/objects/tree-objects";
import { workInSlices } from "@/lib/hand-back-thread";
import { git } from "../../../world/git";
import { type TreeChanges, writeUpdatedTree } from "./working-tree";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "trees-"));
  await git(folder, ["init", "--quiet"]);
});
afterAll(() => rm(folder, { recursive: true }));

const EMPTY: FullTree = { directories: [], files: [] };
const update = (tree: FullTree, changes: TreeChanges) => workInSlices(writeUpdatedTree(tree, changes));

test("a tree keeps the ids that git gives it, whatever is changed, added and deleted", async () => {
  let random = 7;
  const pick = <T>(choices: readonly T[]) => {
    // A fixed start makes each run alike: 7 becomes 337897, which leaves 1 when divided by 3, so
    // the first round makes two changes.
    random = (random * 48271) % 0x7fffffff;
    return choices[random % choices.length] as T;
  };
  // Written into the repository, not just hashed, because the imported commits refer to these
  // blobs by id.
  const blobs = await Promise.all(
    ["a", "b", "c"].map((input) => git(folder, ["hash-object", "-w", "--stdin"], { input })),
  );
  // Git sorts a directory as if its name ended in a slash: a file "a" comes before "a-b" and
  // "a.txt", a directory "a" after both. "ü" comes after "z" by its bytes, though not by the
  // alphabet.
  const names = ["a", "a.txt", "a-b", "ü", "z"];
  const files = new Map<string, { mode: string; hash: string }>();
  let tree = EMPTY;
  const written: string[] = [];
  const commits: string[] = [];
  let refused = 0;
  while (written.length < 80) {
    const changes = new Map<string, { mode: string; hash: string } | null>();
    for (let count = pick([1, 2, 5]); count > 0; count--) {
      const path = Array.from({ length: pick([1, 2, 3]) }, () => pick(names)).join("/");
      const file = { mode: pick(["100644", "100755", "120000"]), hash: pick(blobs) };
      // One time in three the path is deleted, often without ever having been there, which must
      // change nothing.
      changes.set(path, pick([file, file, null]));
    }
    // A draft of the next state; it replaces the files only once the update is accepted, so a
    // refused one leaves map and tree as they were.
    const next = new Map(files);
    for (const [path, file] of changes) {
      if (file) next.set(path, file);
      else next.delete(path);
    }
    // A path can't be a file and a directory at once, as with "a" and "a/z".
    const clashes = [...next.keys()].some((path) => [...next.keys()].some((p) => p.startsWith(`${path}/`)));
    const updated = await update(tree, changes);
    expect("conflicts" in updated).toBe(clashes);
    if ("conflicts" in updated) {
      refused++;
      continue;
    }
    tree = updated.tree;
    written.push(updated.hash);
    files.clear();
    for (const [path, file] of next) files.set(path, file);
    // Lists all files, not just the changed ones, since each commit begins with deleteall.
    const lines = [...files].map(([path, { mode, hash }]) => `M ${mode} ${hash} ${path}\n`);
    commits.push(
      `commit refs/heads/main\ncommitter A <a@b> 1700000000 +0000\ndata 0\ndeleteall\n${lines.join("")}`,
    );
  }
  // Makes sure that the random changes led to enough clashes to test refusals too.
  expect(refused).toBeGreaterThan(5);
  await git(folder, ["fast-import", "--quiet"], { input: commits.join("") });
  // Prints the tree of each commit, the oldest first, as they were written.
  const log = await git(folder, ["log", "--reverse", "--format=%T", "main"]);
  expect(written).toEqual(log.split("\n"));
});

// Refused are paths that lead out of the tree and names that some file system takes for ".git":
// Windows ignores case and trailing dots and spaces and may shorten the name to "GIT~1", and HFS+
// skips the invisible character. Names that merely begin with ".git" or two dots are fine.
test.each([
  ["", false],
  ["/etc/passwd", false],
  ["../x", false],
  ["a/./x", false],
  [".git/hooks/post-checkout", false],
  ["sub/.GIT/config", false],
  ["GIT~1/config", false],
  [".git. /config", false],
  [".g\u200cit/config", false],
  ["a\0b", false],
  [".github/workflows/ci.yml", true],
  [".gitignore", true],
  ["a/..b", true],
])("a file at %j is accepted: %s", async (path, accepted) => {
  const updated = await update(EMPTY, new Map([[path, { mode: "100644", hash: "1".repeat(40) }]]));
  expect("hash" in updated).toBe(accepted);
});
