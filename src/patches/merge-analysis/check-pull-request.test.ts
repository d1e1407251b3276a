/*
 * Runs checkPullRequest against a real git repository that is served over HTTP on localhost. One
 * host, door and pool are set up once and shared by both tests, while the helpers write blobs,
 * trees and commits straight into the repository with git's plumbing commands. A check first finds
 * where the pull request started and then passes that on, so both steps read through the same
 * pool. The first test covers ordinary histories, the second trees with doubled, clashing or oddly
 * written entries.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { readChangedFiles } from "@/diff/commit-diff";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { findPullRequestStart } from "../model/pull-request-start";
import { checkPullRequest } from "./check-pull-request";

let folder: string;
let repository: string;
let door: Door;
let pool: GitServerPool;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "check-"));
  const host = new GitHost(folder);
  repository = await host.repository("garden.git");
  door = await openDoor("plain", () => host);
  // The port is known only once the door is open, so the pool has to come last.
  pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/garden.git`] });
}, 30_000);
afterAll(async () => {
  pool.dispose();
  await door.close();
  await rm(folder, { recursive: true });
});

const storeFile = (text: string) => git(repository, ["hash-object", "-w", "--stdin"], { input: text });

async function commitTree(tree: string, ...parents: string[]): Promise<string> {
  const options = parents.flatMap((parent) => ["-p", parent]);
  const id = await git(repository, ["commit-tree", tree, ...options, "-m", tree]);
  // Gives each commit a branch named after its own id, so that it is reachable from a ref without
  // any test having to name branches.
  await git(repository, ["update-ref", `refs/heads/${id}`, id]);
  return id;
}

/** Commits a tree of files, whatever they are called. */
async function commit(files: Record<string, string>, ...parents: string[]): Promise<string> {
  const entries: string[] = [];
  for (const [name, text] of Object.entries(files))
    entries.push(`100644 blob ${await storeFile(text)}\t${name}\n`);
  // mktree sorts the entries itself, so callers may list files in any order.
  return commitTree(await git(repository, ["mktree"], { input: entries.join("") }), ...parents);
}

/** A tree as no git would write it. */
async function writeTree(...entries: [mode: string, name: string, id: string][]): Promise<string> {
  // In a raw tree the id follows the NUL as 20 bytes, not as 40 hex digits, hence the decoding.
  const rows = entries.map(([mode, name, id]) =>
    Buffer.concat([Buffer.from(`${mode} ${name}\0`), Buffer.from(id, "hex")]),
  );
  // With --literally git skips its format checks; otherwise it could refuse doubled names or
  // strange modes.
  const options = ["-t", "tree", "-w", "--literally", "--stdin"];
  return git(repository, ["hash-object", ...options], { input: Buffer.concat(rows) });
}

const { signal } = new AbortController();
async function check(tip: string, targetHead: string, claimedMergeBase?: string) {
  const branch = { tip, targetHead, cloneUrls: [] };
  const start = await findPullRequestStart(pool, branch, signal);
  return checkPullRequest(pool, { ...branch, claimedMergeBase, start }, signal);
}

it("prepares a merge with the commit it was worked out for, from git's own merge base", async () => {
  // The history is root, then branchedOff, then head and tip side by side. Head turns a from 1 to
  // 2 and tip turns b from 1 to 2, so the merge holds 2 in both. Only head came after the fork,
  // hence a behindCount of 1, and the claimed root isn't among the computed bases, hence the
  // mismatch.
  const root = await commit({ a: "1" });
  const branchedOff = await commit({ a: "1", b: "1" }, root);
  const head = await commit({ a: "2", b: "1" }, branchedOff);
  const tip = await commit({ a: "1", b: "2" }, branchedOff);
  const tree = await git(repository, ["merge-tree", "--write-tree", head, tip]);
  expect(await check(tip, head, root)).toMatchObject({
    status: "ready",
    merge: { targetHead: head, mergedTip: tip, tree },
    behindCount: 1,
    mergeBaseMismatch: { claimed: root, computed: branchedOff },
  });
  // Head descends from branchedOff, so there is nothing left to merge.
  expect(await check(branchedOff, head)).toMatchObject({
    status: "already-merged",
    landing: { hash: branchedOff },
  });
  // From a base of 1, the target made a 2 and this tip makes it 3.
  expect(await check(await commit({ a: "3", b: "1" }, branchedOff), head)).toMatchObject({
    status: "conflicts",
    conflicts: [{ path: "a" }],
  });
  // Git would check out neither, and every clone of the branch would be broken.
  for (const base of [head, branchedOff]) {
    expect(await check(await commit({ ".git": "x", a: "1", b: "1" }, base), head)).toMatchObject({
      status: "conflicts",
      conflicts: expect.arrayContaining([expect.objectContaining({ path: ".git" })]),
    });
  }
  // A well-formed id that no commit here has. The tip's tree is read before the start is looked
  // at, so this reason is given whatever the start turned out to be.
  const unknown = "f".repeat(40);
  expect(await check(unknown, head)).toMatchObject({
    status: "error",
    reason: expect.stringContaining("Could not fetch the tip commit"),
  });
}, 30_000);

it("merges what a diff shows of a tree that git wouldn't write, or refuses it", async () => {
  const [old, other] = [await storeFile("1\n2\n"), await storeFile("3\n")];
  const directory = await writeTree(["100644", "b", old]);
  const target = await commitTree(await writeTree(["100644", "a", old], ["40000", "d", directory]));
  // Proposes the entries as a commit directly on the target, so base and target are the same tree
  // and only the tip's entries can cause trouble. A diff that throws becomes a string, which keeps
  // it distinct from one that gives undefined.
  const propose = async (...entries: [string, string, string][]) => {
    const tip = await commitTree(await writeTree(...entries), target);
    const range = { tipCommitId: tip, bases: [target] as const };
    const shown = await readChangedFiles(range, pool, signal).catch(String);
    return { shown, merge: await check(tip, target) };
  };

  // The name a stands here twice, first with the old text and then with the new. The diff shows
  // one change from old to new, and the merged tree must hold just that one a.
  const twice = await propose(["100644", "a", old], ["100644", "a", other], ["40000", "d", directory]);
  expect(twice.shown).toMatchObject([
    { before: { path: "a", hash: old }, after: { path: "a", hash: other } },
  ]);
  const tree = await writeTree(["100644", "a", other], ["40000", "d", directory]);
  expect(twice.merge).toMatchObject({ status: "ready", merge: { tree } });

  // Here d is a file and a directory at once, and no single entry can stand for both.
  const both = await propose(["100644", "a", old], ["100644", "d", other], ["40000", "d", directory]);
  expect(both.merge).toMatchObject({ status: "conflicts", conflicts: [{ path: "d" }] });

  // Each octal digit takes three bits, so the leading 1, with 31 digits after it, lands on bit 93.
  // It drops out of a 32-bit number, and 040000 remains.
  const long = `1${"0".repeat(25)}040000`; // git takes it for a directory
  // The name looks like that of an image, but the diff must go into the directory and show the
  // file b in it as added.
  const hidden = await propose(["100644", "a", old], ["40000", "d", directory], [long, "e.png", directory]);
  expect(hidden.shown).toMatchObject([{ before: null, after: { path: "e.png/b" } }]);

  // An entry whose own name contains a slash would claim the same path as b inside the directory
  // d. The diff gives undefined and the merge an error, so neither shows a guess.
  const below = await propose(["100644", "a", old], ["40000", "d", directory], ["100644", "d/b", other]);
  expect([below.shown, below.merge.status]).toEqual([undefined, "error"]);
}, 30_000);
