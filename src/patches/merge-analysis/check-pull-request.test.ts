import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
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
  pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/garden.git`] });
}, 30_000);
afterAll(async () => {
  pool.dispose();
  await door.close();
  await rm(folder, { recursive: true });
});

/** Commits a tree of files, whatever they are called. */
async function commit(files: Record<string, string>, ...parents: string[]): Promise<string> {
  const entries: string[] = [];
  for (const [name, text] of Object.entries(files)) {
    const blob = await git(repository, ["hash-object", "-w", "--stdin"], { input: text });
    entries.push(`100644 blob ${blob}\t${name}\n`);
  }
  const tree = await git(repository, ["mktree"], { input: entries.join("") });
  const options = parents.flatMap((parent) => ["-p", parent]);
  const id = await git(repository, ["commit-tree", tree, ...options, "-m", entries.join("")]);
  await git(repository, ["update-ref", `refs/heads/${id}`, id]);
  return id;
}

it("prepares a merge with the commit it was worked out for, from git's own merge base", async () => {
  const root = await commit({ a: "1" });
  const branchedOff = await commit({ a: "1", b: "1" }, root);
  const head = await commit({ a: "2", b: "1" }, branchedOff);
  const tip = await commit({ a: "1", b: "2" }, branchedOff);
  const { signal } = new AbortController();
  const check = async (tip: string, targetHead: string) => {
    const branch = { tip, targetHead, cloneUrls: [] };
    const start = await findPullRequestStart(pool, branch, signal);
    return checkPullRequest(pool, { ...branch, claimedMergeBase: root, start }, signal);
  };
  const tree = await git(repository, ["merge-tree", "--write-tree", head, tip]);
  expect(await check(tip, head)).toMatchObject({
    status: "ready",
    merge: { targetHead: head, mergedTip: tip, tree },
    behindCount: 1,
    mergeBaseMismatch: { claimed: root, computed: branchedOff },
  });
  expect(await check(branchedOff, head)).toMatchObject({
    status: "already-merged",
    landing: { hash: branchedOff },
  });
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
  const unknown = "f".repeat(40);
  expect(await check(unknown, head)).toMatchObject({
    status: "error",
    reason: expect.stringContaining("Could not fetch the tip commit"),
  });
}, 30_000);
