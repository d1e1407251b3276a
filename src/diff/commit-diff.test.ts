/*
 * Checks the commit diff against git itself, with commits read through a GitServerPool from a
 * local server. Both tests build a history, put it into the host's repository, and compare what
 * readCommitDiff finds with what `git diff` prints for the same two commits. The first imports
 * generated trees and compares line counts; the second commits from a work tree and compares whole
 * diffs. Folder, door, host and pool are set up once and shared, so both tests write to the same
 * garden.git, each to its own branch.
 */
import { chmod, mkdir, mkdtemp, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type Door, openDoor } from "../../world/doors";
import { git } from "../../world/git";
import { GitHost } from "../../world/git-host";
import { HistoryWriter, type SpecialFile } from "../../world/sample/build-repository";
import { type CommitDiff, readChangedFiles, readCommitDiff } from "./commit-diff";
import { type FileDiff, filePath } from "./file-diff";
import { parseUnifiedDiff } from "./text/unified-diff-parser";

vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 }); // git runs for every step, on a machine that may be busy

let folder: string;
let work: string;
let door: Door;
let host: GitHost;
let pool: GitServerPool;
const { signal } = new AbortController();

// The order matters: the door serves the host, and the pool needs the port that the open door got.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "diff-"));
  work = join(folder, "work");
  await git(folder, ["init", "-qb", "main", work]);
  host = new GitHost(join(folder, "host"));
  door = await openDoor("plain", () => host);
  pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/garden.git`] });
});

afterAll(async () => {
  pool.dispose();
  await door.close();
  await rm(folder, { recursive: true });
});

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}\n`).join("");

async function write(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(join(work, path)), { recursive: true });
  await writeFile(join(work, path), content);
}

async function commit(message: string): Promise<string> {
  await git(work, ["add", "-A"]);
  await git(work, ["commit", "-qm", message]);
  return git(work, ["rev-parse", "HEAD"]);
}

async function ourDiff(baseCommitId: string, tipCommitId: string): Promise<CommitDiff> {
  const diff = await readCommitDiff({ tipCommitId, bases: [baseCommitId] }, pool, signal, () => {});
  if (!diff) throw new Error("the commits can't be read");
  return diff;
}

type Files = [path: string, file: Buffer | SpecialFile][];

/** One tree after the other. At first anything may happen to a few files, then many alike are moved at once. */
function* randomTrees(): Generator<Files> {
  // The fixed start makes every run roll the same trees, so a failure can be repeated.
  let state = 7;
  // The modulus is the prime 2^31-1, so the state never reaches 0, and the product stays small
  // enough to be exact in a double. The first roll(5) makes the state 7 * 48271 = 337897 and gives
  // 2.
  const roll = (sides: number) => {
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
  const pick = <T>(choices: readonly T[]) => choices[roll(choices.length)] as T;
  // So few names make paths collide often, also where a file's name is wanted as a folder.
  const newPath = () =>
    Array.from({ length: 1 + roll(3) }, () => pick(["a", "b", "src", "x.ts", "y.ts"])).join("/");
  // Each character becomes one byte later, as latin1: "caf\xe9" is then invalid UTF-8, while
  // "caf\xc3\xa9" is the valid spelling of the same word.
  const newLines = (count: number) =>
    Array.from(
      { length: count },
      () =>
        pick(["one", "two", "", "}", "caf\xe9", "caf\xc3\xa9", `n${roll(30)}`]) + pick(["\n", "\n", "\r\n"]),
    );
  const newFile = (): Buffer | SpecialFile => {
    const kind = roll(9);
    // Four digits, ten times over, have the 40 characters of a commit id.
    if (kind === 0) return { mode: "160000", content: `${1000 + roll(9000)}`.repeat(10) };
    if (kind === 1) return { mode: "120000", content: newPath() };
    if (kind === 2) return { mode: "100755", content: "one\ntwo\n" };
    // One ending in four has a zero byte, which makes the file binary.
    return Buffer.from(newLines(roll(25)).join("") + pick(["", "", "", "\0\n"]), "latin1");
  };
  const edited = (file: Buffer | SpecialFile) => {
    if (!Buffer.isBuffer(file)) return newFile();
    // Splitting behind each line feed keeps it with its line, so joining gives the same bytes
    // back. An empty file gives one empty piece, so roll never divides by zero.
    const text = file.toString("latin1").split(/(?<=\n)/);
    text.splice(roll(text.length), roll(4), ...newLines(roll(4)));
    return Buffer.from(text.join(""), "latin1");
  };

  const files = new Map<string, Buffer | SpecialFile>();
  /** Files and folders of that name make room. */
  const put = (path: string, file: Buffer | SpecialFile) => {
    // The added slashes compare whole names: putting "a/b" removes "a" and "a/b/x.ts", but leaves
    // "a/bc".
    for (const other of files.keys())
      if (`${other}/`.startsWith(`${path}/`) || path.startsWith(`${other}/`)) files.delete(other);
    files.set(path, file);
  };
  for (let tree = 0; tree < 25; tree++) {
    for (let changes = 2 + roll(10); changes > 0; changes--) {
      // The fresh pair is always among the choices, so there is something to pick even when no
      // files are left.
      const [path, file] = pick([...files, [newPath(), newFile()] as const]);
      files.delete(path);
      // The picked file is already gone, so 4 leaves it deleted; 0 puts an unrelated file
      // elsewhere, 1 moves it, 2 moves and edits it, 3 edits it in place.
      const kind = roll(5);
      if (kind === 0) put(newPath(), newFile());
      else if (kind === 1) put(newPath(), file);
      else if (kind === 2) put(newPath(), edited(file));
      else if (kind === 3) put(path, edited(file));
    }
    // A copy, because the map goes on changing for the next tree.
    yield [...files];
  }
  // Each line has one of three endings, so any two of these files tend to share some lines. With
  // 40 gone and 40 new there are 1600 pairs to choose from.
  const alike = () => Buffer.from(Array.from({ length: 20 }, (_, i) => `line ${i} ${roll(3)}\n`).join(""));
  for (const folder of ["old", "new"]) {
    yield Array.from({ length: 40 }, (_, i) => [`${folder}/${folder}-${i}.ts`, alike()]);
  }
}

test("the numbers of lines are git's own, whatever happens", async () => {
  const repository = await host.repository("garden.git");
  const history = new HistoryWriter();
  const draft = {
    ref: "refs/heads/random",
    author: { name: "Ada", email: "ada@example.org" },
    message: "Change",
  };
  // Zero stands for no commit yet: the first one gets no parent, each later one the commit before
  // it.
  let mark = 0;
  for (const files of randomTrees()) {
    mark = history.commit({
      ...draft,
      parents: mark ? [mark] : [],
      time: 1.7e9 + mark,
      tree: "whole",
      files,
    });
  }
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
  const commits = (await git(repository, ["rev-list", "random"])).split("\n");
  // Newest come first, so the next entry is the parent; the last entry serves only as a base.
  for (const [index, tip] of commits.slice(0, -1).entries()) {
    const base = commits[index + 1] ?? "";
    const numbers = (await ourDiff(base, tip)).files.map((file) => {
      const moved = file.before && file.after && file.before.path !== file.after.path;
      const counts = "hunks" in file ? `${file.additions} ${file.deletions}` : "no lines";
      return `${counts} ${moved ? `${file.before.path} > ` : ""}${filePath(file)}`;
    });
    const told = await git(repository, ["diff", "-M", "--numstat", "-z", base, tip]);
    // With -z a moved file's row is "3\t1\t\0a.ts\0b.ts\0", which becomes "3 1 a.ts > b.ts".
    // Binary files ("- -") and those without changed lines ("0 0") share one label, as on our
    // side.
    const theirs = told
      .replace(/\t\0([^\0]+)\0/g, "\t$1 > ")
      .split("\0")
      .filter(Boolean)
      .map((row) => row.replaceAll("\t", " ").replace(/^(- -|0 0) /, "no lines "));
    expect(numbers.map((row) => row.replace(/^0 0 /, "no lines ")).sort()).toEqual(theirs.sort());
  }
});

/** Git lists files in another order than people sort them. */
const sorted = (files: readonly FileDiff[]) => files.toSorted((a, b) => (filePath(a) < filePath(b) ? -1 : 1));

test("a diff is what git says, whatever happened to a file", async () => {
  await write("two hunks.txt", lines(1, 40));
  await write("windows.txt", "one\ntwo\n");
  await write("no newline.txt", "one\ntwo");
  await write("gains newline.txt", "one\ntwo");
  await write("emptied.txt", "gone\n");
  await write("empty.txt", "");
  await write("script.sh", "echo\n");
  await write("edited script.sh", "echo\n");
  await write("notes/moved.md", lines(1, 20));
  await write("notes/moved and edited.md", lines(100, 140));
  await write("notes/renamed and edited.md", lines(200, 240));
  await write("alike/first.md", lines(300, 399));
  // This shares 80 lines with the first. Later, third.md has 99 lines of the first and 80 of this
  // one, fourth.md 55 of the first and 75 of this one. Several pairs are alike enough, so the best
  // ones must win.
  await write("alike/second.md", lines(300, 379) + lines(400, 419));
  await write("data.bin", Uint8Array.of(1, 0, 2));
  await write("picture.PNG", Uint8Array.of(1, 0, 2));
  // Once deleted, the second line reads "--- a/query.sql" in the patch, just like a file header.
  await write("query.sql", "select 1;\n-- a/query.sql\n++ b/query.sql\n");
  await write('odd "names"/tab\there.txt', "one\n");
  await write("ümlaut/naïve.txt", "one\n");
  await write("deleted.txt", "one\n");
  await symlink("deleted.txt", join(work, "link"));
  for (const module of ["library", "dropped", "replaced"]) {
    // An empty folder passes for a submodule that isn't checked out; without it, `add -A` would
    // record the submodule as deleted.
    await mkdir(join(work, module));
    await git(work, ["update-index", "--add", "--cacheinfo", `160000,${"1".repeat(40)},${module}`]);
  }
  await write("shape", "one\n");
  const base = await commit("before");

  // The two changes lie too far apart to share context lines, which makes two hunks.
  await write("two hunks.txt", lines(1, 40).replace("line 3\n", "").replace("line 30\n", "line thirty\n"));
  await write("windows.txt", "one\r\ntwo\r\n");
  await write("no newline.txt", "one\nthree");
  await write("gains newline.txt", "one\ntwo\n");
  await write("emptied.txt", "");
  await rm(join(work, "empty.txt"));
  await write("new and empty.json", "");
  await write("new.txt", "one\n");
  await chmod(join(work, "script.sh"), 0o755);
  await chmod(join(work, "edited script.sh"), 0o755);
  await write("edited script.sh", "echo hello\n");
  await mkdir(join(work, "archive"));
  await rename(join(work, "notes/moved.md"), join(work, "archive/moved.md"));
  await rm(join(work, "notes/moved and edited.md"));
  await write(
    "archive/moved and edited.md",
    lines(100, 140).replace("line 120", "line one hundred and twenty"),
  );
  await rm(join(work, "notes/renamed and edited.md"));
  // 36 of the 41 lines stay, 205 to 240, so only the contents can tell that the file was moved.
  await write("archive/other name.md", lines(205, 245));
  await rm(join(work, "alike"), { recursive: true });
  await write("alike/third.md", lines(300, 398));
  await write("alike/fourth.md", lines(300, 354) + lines(400, 444));
  await write("data.bin", Uint8Array.of(1, 0, 3));
  await write("picture.PNG", Uint8Array.of(1, 0, 3));
  await write("query.sql", "select 1;\n");
  await write('odd "names"/tab\there.txt', "two\n");
  await write("ümlaut/naïve.txt", "two\n");
  await rm(join(work, "deleted.txt"));
  await rm(join(work, "link"));
  await symlink("new.txt", join(work, "link"));
  await git(work, ["update-index", "--cacheinfo", `160000,${"2".repeat(40)},library`]);
  await rm(join(work, "dropped"), { recursive: true });
  // The submodule's entry has to leave the index before a file below the same path can be staged.
  await git(work, ["rm", "-q", "--cached", "replaced"]);
  await write("replaced/by folder.txt", "one\n");
  await rm(join(work, "shape"));
  await write("shape/round.txt", "two\n");
  const tip = await commit("after");

  await git(work, ["push", "-qf", await host.repository("garden.git"), "main"]);
  const { files } = await ourDiff(base, tip);
  const changes = await readChangedFiles({ tipCommitId: tip, bases: [base] }, pool, signal);
  // Both ways of reading must find the same files, moves included, in the same order.
  expect(changes?.map(filePath)).toEqual(files.map(filePath));
  // Only what the parsed patch tells is compared; our files may have more fields. Full ids are
  // asked for because ours aren't shortened.
  expect(sorted(files)).toMatchObject(
    sorted(parseUnifiedDiff(`${await git(work, ["diff", "-M", "--full-index", base, tip])}\n`)),
  );
});
