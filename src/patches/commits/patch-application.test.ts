/*
 * Tests how a series of patches is applied to a base commit and turned into a list of changed
 * files, with a real git repository behind it. The branches set up before the tests serve all of
 * them: a range of branches becomes patch events, these are applied through one shared pool, and
 * the outcome is compared with the diff of the commits themselves or with a short summary.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { readCommitDiff } from "@/diff/commit-diff";
import type { ChangedFile } from "@/diff/file-diff";
import { type PatchEvent, patchEvent } from "@/events/items/patch-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchServer, serveBranches } from "../../../world/branch-server";
import { patchMails, publishPatch } from "../../../world/patch-mails";
import { applyPatchesWhereTheyFit, listPatchChangedFiles, type PatchApplication } from "./patch-application";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 }); // git runs for every step

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}\n`).join("");
/**
 * The zero byte makes git treat the file as binary.
 */
const picture = Buffer.from([0x89, 0, 1]);

let server: BranchServer;
let pool: GitServerPool;
const { signal } = new AbortController();

beforeAll(async () => {
  server = await serveBranches({
    main: { "a.txt": lines(1, 40), "b.txt": lines(50, 60), "c.txt": lines(70, 80), "logo.png": picture },
    "one<main": {
      "a.txt": lines(2, 40),
      "b.txt": undefined,
      "d/b.txt": lines(50, 60),
      "c.txt": lines(70, 81),
    },
    "two<one": { "a.txt": lines(2, 41), "d/b.txt": lines(50, 59), "brief.txt": "brief\n" },
    "three<two": { "brief.txt": undefined, "new.txt": "new\n", "c.txt": lines(70, 80) },
    "drawn<three": { "logo.png": Buffer.concat([picture, picture]) },
    "apart<main": { "a.txt": `another\n${lines(2, 40)}`, "e.txt": "e\n" },
    "beside<main": { "e.txt": "e\n" },
  });
  // Needs the address of the running server, so it can't be made where it is declared.
  pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
});
afterAll(async () => {
  pool.dispose();
  await server.close();
});

const series = async (range: string): Promise<PatchEvent[]> =>
  (await patchMails(server.repository, range)).map((mail) => patchEvent(publishPatch(mail)));

const nameOf = (file: ChangedFile) => `${file.before?.path ?? "none"} > ${file.after?.path ?? "none"}`;

/**
 * Empty notes mean a clean result: an undefined reason, a count of 0 and flags that are false are
 * all filtered out.
 */
const summary = ({
  files,
  failureReason,
  failedCount,
  hasMultiPatchFailure,
  usedHeadFallback,
}: PatchApplication) => ({
  files: files.map(
    (file) => `${nameOf(file)} ${"hunks" in file ? `+${file.additions} -${file.deletions}` : file.kind}`,
  ),
  notes: [
    failureReason,
    failedCount,
    hasMultiPatchFailure && "in pieces",
    usedHeadFallback && "on head",
  ].filter(Boolean),
});

test("a series shows as the diff of its commits, and so does each of its patches", async () => {
  const patches = await series("main..three");
  const base = { baseCommitId: await server.idOf("main"), isGuessed: false };
  const diffOf = async (before: string, after: string) => {
    const bases = [await server.idOf(before)] as const;
    return (await readCommitDiff({ tipCommitId: await server.idOf(after), bases }, pool, signal, () => {}))
      ?.files;
  };
  const whole = await applyPatchesWhereTheyFit(pool, { patches }, base, undefined, signal);
  expect(whole.files).toEqual(await diffOf("main", "three"));
  expect(whole.failedCount).toBe(0);
  // This list is made from the patches alone, without file contents. `brief.txt` is missing from
  // it because the series both adds and deletes it.
  expect(listPatchChangedFiles(patches).map(nameOf)).toEqual([
    "a.txt > a.txt",
    "c.txt > c.txt", // only the files can tell that it is as it was
    "b.txt > d/b.txt",
    "none > new.txt",
  ]);
  // The base is still `main`, yet the diff expected is that from `two` to `three`: the first two
  // patches are applied beneath but not shown.
  const last = await applyPatchesWhereTheyFit(pool, { patches, skipped: 2 }, base, undefined, signal);
  expect(last.files).toEqual(await diffOf("two", "three"));
});

// The count in the notes is of file changes that failed, not of patches: `two..three` is a single
// patch, but without a base both `brief.txt` and `c.txt` fail, which gives 2, while `new.txt`
// needs no earlier content. On `apart` only the first change to `a.txt` fails, and the file is
// then listed once per patch, as -1 and +1. Falling back to the head is noted when a known base
// can't be fetched, but not when the base was a guess.
test.each([
  {
    name: "a picture, which patches can't be applied to",
    range: "two..drawn",
    base: "two",
    expected: {
      files: [
        "brief.txt > none +0 -1",
        "c.txt > c.txt +0 -1",
        "logo.png > logo.png binary",
        "none > new.txt +1 -0",
      ],
      notes: [],
    },
  },
  {
    name: "files that another commit changed",
    range: "main..two",
    base: "apart",
    expected: {
      files: [
        "a.txt > a.txt +0 -1",
        "a.txt > a.txt +1 -0",
        "none > brief.txt +1 -0",
        "c.txt > c.txt +1 -0",
        "b.txt > d/b.txt +0 -1",
      ],
      notes: ["hunk-mismatch", 1, "in pieces"],
    },
  },
  {
    name: "a base that was guessed wrongly",
    range: "main..one",
    base: "apart",
    isGuessed: true,
    head: "beside",
    expected: {
      files: ["a.txt > a.txt +0 -1", "c.txt > c.txt +1 -0", "b.txt > d/b.txt same-content"],
      notes: [],
    },
  },
  {
    name: "a base that no server has",
    range: "main..one",
    base: "1".repeat(40),
    head: "beside",
    expected: {
      files: ["a.txt > a.txt +0 -1", "c.txt > c.txt +1 -0", "b.txt > d/b.txt same-content"],
      notes: ["on head"],
    },
  },
  {
    name: "a base that no server has, nor anything alike",
    range: "two..three",
    base: "1".repeat(40),
    expected: {
      files: ["brief.txt > none +0 -1", "c.txt > c.txt +0 -1", "none > new.txt +1 -0"],
      notes: ["fetch-failed", 2],
    },
  },
  {
    name: "no base",
    range: "two..three",
    expected: {
      files: ["brief.txt > none +0 -1", "c.txt > c.txt +0 -1", "none > new.txt +1 -0"],
      notes: ["no-base", 2],
    },
  },
])("patches are shown with $name", async ({ range, base, isGuessed = false, head, expected }) => {
  // Forty ones stand for a commit that no server has, so they pass through instead of being looked
  // up as a branch. An undefined name passes through too, which makes the case without a base.
  const idOf = async (name?: string) => (name && !/^1+$/.test(name) ? server.idOf(name) : name);
  const where = { baseCommitId: await idOf(base), isGuessed };
  const patches = await series(range);
  expect(summary(await applyPatchesWhereTheyFit(pool, { patches }, where, await idOf(head), signal))).toEqual(
    expected,
  );
});
