/*
 * Compares applyFilePatch with git itself on small generated texts, in a temporary repository that
 * all rounds share. Each round edits one base twice, takes git's diff of one edit and applies it
 * to the other. Where git apply succeeds the results must be equal; where it refuses, ours must be
 * either nothing or what a three-way merge gives.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { workInSlices } from "@/lib/hand-back-thread";
import { git } from "../../../world/git";
import { applyFilePatch } from "./apply-file-patch";
import { parseUnifiedDiff } from "./unified-diff-parser";

vi.setConfig({ testTimeout: 60_000 }); // git runs for every step, on a machine that may be busy

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "apply-"));
  await git(folder, ["init", "--quiet"]);
});
afterAll(() => rm(folder, { recursive: true }));

const apply = async (text: string, diff: string) => {
  const [file] = parseUnifiedDiff(diff);
  if (!file || !("hunks" in file)) throw new Error("no text");
  const result = await workInSlices(applyFilePatch(Buffer.from(text), file.hunks, "near"));
  return result && Buffer.from(result).toString();
};

test("a patch gives what git gives, or what merging gives where git is too strict, or nothing", async () => {
  // A fixed seed makes each run build the same texts, so a failing round can be repeated. The
  // products stay far below 2 ** 53 and are therefore exact.
  let random = 11;
  const pick = (below: number) => {
    random = (random * 48271) % 0x7fffffff;
    return random % below;
  };
  const write = (name: string, text: string) => writeFile(join(folder, name), text);
  // A command that fails gives undefined, so a merge with conflicts can't equal a result that we
  // did produce.
  const after = (name: string, ...command: string[]) =>
    git(folder, command).then(
      () => readFile(join(folder, name), "utf8"),
      () => undefined,
    );
  const outcomes = { asGit: 0, asMerged: 0, refused: 0 };
  for (let round = 0; round < 40; round++) {
    // With 3 kinds there are only 24 different lines, so a hunk may fit in several places.
    const kinds = [3, 10, 1000][pick(3)] ?? 3; // few of them make many places alike
    const line = () => `${"abcdefgh"[pick(8)]}${pick(kinds)}\n`;
    const base = Array.from({ length: 5 + pick(30) }, line);
    const edit = () => {
      const lines = [...base];
      for (let count = 1 + pick(3); count > 0; count--) {
        const added = Array.from({ length: pick(3) }, line);
        lines.splice(pick(lines.length + 1), pick(3), ...added);
      }
      // One time in eight the last character goes, which leaves a text without a final line feed.
      return lines.join("").slice(0, pick(8) ? undefined : -1);
    };
    const theirs = edit();
    await write("file", base.join(""));
    // The base goes into the index, because a plain git diff compares the working file with that.
    await git(folder, ["add", "file"]);
    await write("file", edit());
    const diff = await git(folder, ["diff"]);
    if (diff === "") continue;
    await write("mine", await readFile(join(folder, "file"), "utf8"));
    await write("patch", `${diff}\n`);

    const result = await apply(theirs, diff);
    await write("file", theirs);
    const applied = await after("file", "apply", "patch");
    if (applied !== undefined) {
      expect(result).toBe(applied);
      outcomes.asGit++;
    } else if (result !== undefined) {
      await write("file", theirs);
      await write("base", base.join(""));
      // Git writes the merged text into the first file named, here theirs.
      expect(result).toBe(await after("file", "merge-file", "--quiet", "file", "base", "mine"));
      outcomes.asMerged++;
    } else outcomes.refused++;
  }
  // Each outcome must occur at least three times, or one of the branches would have gone nearly
  // untested.
  for (const count of Object.values(outcomes)) expect(count).toBeGreaterThan(2);
});

test("a patch that lacks some of its lines is refused", async () => {
  // The header promises two old and nine new lines, but only one old and two new ones follow.
  const diff = "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1,2 +1,9 @@\n a\n+b\n";
  expect(await apply("a\nc\n", diff)).toBeUndefined();
});
