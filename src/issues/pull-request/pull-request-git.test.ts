/*
 * Runs the reading of pull requests against real git repositories on localhost. beforeAll builds
 * one history, pushes its two branches to two repositories, and opens a pool that knows the first
 * of them; the first two tests share that pool and need the fallback address for the topic branch.
 * The last test serves a history of its own and compares the results with what git itself
 * computes.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { readCommitDiff } from "@/diff/commit-diff";
import { filePath } from "@/diff/file-diff";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { checkPullRequest } from "@/patches/merge-analysis/check-pull-request";
import { findPullRequestStart } from "@/patches/model/pull-request-start";
import { serveBranches } from "../../../world/branch-server";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { commitSnippetSource } from "./inline-snippets";
import { readPrCommits } from "./use-pr-commits";

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 }); // git runs for every step, on a machine that may be busy

let folder: string;
let door: Door;
let host: GitHost;
let pool: GitServerPool;
/** The repository's own server has the branch "main" only; the pull request is on its author's. */
let fallbackUrls: string[];
/**
 * Ids by commit message, filled in while the history is built.
 */
const ids = new Map<string, string>();
const id = (name: string) => ids.get(name) ?? "";
/**
 * Nothing aborts it; the readers merely take a signal.
 */
const { signal } = new AbortController();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "pr-"));
  const work = join(folder, "work");
  await git(folder, ["init", "-qb", "main", work]);
  host = new GitHost(join(folder, "host"));
  door = await openDoor("plain", () => host);
  // Each commit is dated 60 seconds after the one before, so their order by date doesn't depend on
  // how fast the machine is.
  let time = 1_700_000_000;
  const commit = async (name: string, path: string, text: string) => {
    await writeFile(join(work, path), text);
    await git(work, ["add", "-A"]);
    time += 60;
    const env = { GIT_AUTHOR_DATE: `${time} +0000`, GIT_COMMITTER_DATE: `${time} +0000` };
    await git(work, ["commit", "-qm", name], { env });
    ids.set(name, await git(work, ["rev-parse", "HEAD"]));
  };
  // main becomes old, fork, meanwhile, later. topic leaves it at fork, adds first, merges main as
  // of meanwhile, and ends with last. This makes meanwhile the merge base, not fork.
  await commit("old", "roses.txt", "red\n");
  await commit("fork", "roses.txt", "red\nwhite\n");
  await git(work, ["checkout", "-qb", "topic"]);
  await commit("first", "herbs.txt", "mint\nsage\n");
  await git(work, ["checkout", "-q", "main"]);
  await commit("meanwhile", "roses.txt", "red\nwhite\nyellow\n");
  await git(work, ["checkout", "-q", "topic"]);
  // Doesn't go through `commit`, so it needs a date of its own: meanwhile is at +240 seconds, this
  // at +270, and last at +300. The author date isn't set, so the id differs between runs and has
  // to be read back.
  await git(work, ["merge", "-qm", "merge", "main"], { env: { GIT_COMMITTER_DATE: `${time + 30} +0000` } });
  ids.set("merge", await git(work, ["rev-parse", "HEAD"]));
  await commit("last", "trees.txt", "oak\n");
  await git(work, ["checkout", "-q", "main"]);
  await commit("later", "roses.txt", "white\nyellow\n");
  await git(work, ["push", "-q", await host.repository("garden.git"), "main"]);
  await git(work, ["push", "-q", await host.repository("fork.git"), "topic"]);
  pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/garden.git`] });
  fallbackUrls = [`http://localhost:${door.port}/fork.git`];
});

afterAll(async () => {
  // The pool is disposed of before its server closes, and the folder goes last because the host
  // keeps its repositories in it.
  pool.dispose();
  await door.close();
  await rm(folder, { recursive: true });
});

test("lists what the author did, and nothing of the branch that was merged in", async () => {
  // Git prints ids in lower case, so this base fits only if case is ignored.
  const range = { tipCommitId: id("last"), bases: [id("meanwhile").toUpperCase()] as const, fallbackUrls };
  const commits = await readPrCommits(pool, range, signal);
  expect(commits?.map(({ message }) => message.trim())).toEqual(["first", "merge", "last"]);
});

test("finds the lines of a comment on any commit", async () => {
  const range = { tipCommitId: id("last"), bases: [id("meanwhile")] as const, fallbackUrls };
  const snippets = commitSnippetSource(pool, range, new Set([id("last")]));
  const read = async (path: string, line: number, commit?: string) =>
    (await snippets(path, [line, line], undefined, commit))?.map(({ content }) => content);
  expect(await read("herbs.txt", 2)).toEqual(["mint", "sage"]);
  expect(await read("herbs.txt", 2, id("last"))).toEqual(["mint", "sage"]);
  expect(await read("herbs.txt", 1, id("first"))).toEqual(["mint", "sage"]);
  // The merge brought roses.txt to the state that it has in meanwhile, so the range doesn't change
  // that file and there is no line to find.
  expect(await read("roses.txt", 1, id("last"))).toBeUndefined();
});

test("shows all that merging it changes, though both lines of history merged each other", async () => {
  // A key names a branch and then its parents. Both main and careless merge the lines of fix and
  // earlier, so main and topic have two merge bases, neither of which contains the other.
  const server = await serveBranches({
    root: { "a.txt": "bug\n", "b.txt": "1\n" },
    "fix<root": { "a.txt": "fix\n" },
    "earlier<root": { "b.txt": "2\n" },
    "later<fix": { "c.txt": "1\n" },
    "main<later<earlier": { "b.txt": "2\n" },
    "careless<earlier<fix": {}, // takes the fix back
    "topic<careless": { "d.txt": "1\n" },
  });
  // Shadows the shared pool, since this history is on another server.
  const pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
  try {
    const [tip, targetHead, careless] = await Promise.all(["topic", "main", "careless"].map(server.idOf));
    if (!tip || !targetHead) throw new Error("git has no such branches");
    const branch = { tip, targetHead, cloneUrls: [] };
    // Git's own merge is the measure for both the tree and the list of changed files.
    const tree = await git(server.repository, ["merge-tree", "--write-tree", "main", "topic"]);
    const claimedMergeBase = await server.idOf("earlier");
    const start = await findPullRequestStart(pool, branch, signal);
    const merge = await checkPullRequest(pool, { ...branch, claimedMergeBase, start }, signal);
    // main is ahead by two commits, later and the merge itself. The claimed base, earlier, is one
    // of the two real ones, so no mismatch is expected.
    expect(merge).toMatchObject({ merge: { tree }, behindCount: 2, mergeBaseMismatch: undefined });

    // Any other start leaves the diff and the commits undefined, which fails the expectations
    // rather than skipping them.
    const shown = start?.status === "unmerged" ? { tipCommitId: tip, bases: start.bases } : undefined;
    const diff = shown && (await readCommitDiff(shown, pool, signal, () => {}));
    const changed = await git(server.repository, ["diff", "--name-only", "main", tree]);
    expect(diff?.files.map(filePath)).toEqual(changed.split("\n"));
    const commits = shown && (await readPrCommits(pool, shown, signal));
    expect(commits?.map(({ hash }) => hash)).toEqual([careless, tip]);
  } finally {
    pool.dispose();
    await server.close();
  }
});
