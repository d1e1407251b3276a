/*
 * Pushes new commits to three git servers on localhost and checks what arrives on them, what is
 * reported meanwhile and what is refused. Setup builds a history of 300 commits and leaves the
 * servers at different places in it. A typical test makes a commit with childOf, lets the relays
 * take a signed state that names it, and calls pushRefUpdate with the state from before. A server
 * declines a branch that its relay has no signed state for, so the state has to come first. The
 * refs are then read straight from the servers' repositories, not from what the push tells.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { branchRef } from "@/lib/ref-name";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GraspServer } from "../../../world/grasp-server";
import { person } from "../../../world/people";
import { makeCommitObject } from "../objects/commit-objects";
import type { PackableObject } from "../objects/git-objects";
import { GitServerPool } from "../pool/git-server-pool";
import { pushRefUpdate } from "./push-ref-update";
import { formatPushSummary, type PushProgress } from "./push-to-grasp-servers";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 }); // git runs for every step, on a machine that may be busy

const ada = person("ada");
const path = `${ada.npub}/garden.git`;
let folder: string;
let work: string;
let doors: Door[];
let servers: GraspServer[];
let urls: string[];
let pool: GitServerPool;
/**
 * Filled by the setup: root is main~1, the parent of tip and not the first commit, and tag is the
 * id of the tag object itself, not of the commit it points at.
 */
let [root, tip, tag] = ["", "", ""];

/**
 * Reads tag and root when called, so it works only after the setup has set them. The entry with
 * ^{} gives the commit behind the annotated tag.
 */
const state = (main: string) =>
  ada.sign({
    kind: 30618,
    tags: [
      ["d", "garden"],
      ["refs/heads/main", main],
      ["refs/tags/v1", tag],
      ["refs/tags/v1^{}", root],
      ["HEAD", "ref: refs/heads/main"],
    ],
  });
const announcement = () =>
  ada.sign({
    kind: 30617,
    tags: [
      ["d", "garden"],
      ["clone", ...urls],
      ["relays", ...urls.map((url) => url.replace("http", "ws"))],
    ],
  });
/**
 * Gives one line for each ref, sorted by name, so heads come before tags. A repository without
 * refs gives an empty string.
 */
const refsOn = async (server: GraspServer | undefined) =>
  git((await server?.git.repository(path)) ?? "", ["for-each-ref", "--format=%(refname) %(objectname)"]);

/** A commit on top of another, made as the client makes a merge. */
async function childOf(parent: string): Promise<PackableObject> {
  const who = { name: "Ada", email: "ada@example.org", timestamp: 1_700_000_100, timezone: "+0000" };
  // The commit keeps its parent's tree, so a server that has the parent lacks just this one
  // object.
  const treeHash = await git(work, ["rev-parse", `${parent}^{tree}`]);
  return makeCommitObject({
    treeHash,
    parentHashes: [parent],
    author: who,
    committer: who,
    message: "Merge",
  });
}

// The order matters: ports are known once the doors are open, URLs need the ports, the
// announcement needs the URLs, and the relays take it before anything is pushed.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "push-"));
  work = join(folder, "work");
  await git(folder, ["init", "-q", "--initial-branch=main", work]);
  // More than anybody reads of a history to show it: a new server needs all of it.
  const commits = Array.from(
    { length: 300 },
    (_, i) => `commit refs/heads/main\ncommitter Ada <a@b> ${1_700_000_000 - 300 + i} +0000\ndata 1\nx\n`,
  );
  // Commits on the same ref build on one another, so these form one line, dated a second apart
  // from 1,699,999,700 to 1,699,999,999.
  await git(work, ["fast-import", "--quiet"], { input: commits.join("") });
  // An annotated tag is an object of its own, so a server can have the tagged commit and still
  // lack the tag, as the second one does.
  await git(work, ["tag", "-a", "v1", "-m", "First", "main~1"]);
  [root = "", tip = "", tag = ""] = (await git(work, ["rev-parse", "main~1", "main", "v1"])).split("\n");
  servers = ["one", "two", "three"].map((name) => new GraspServer("localhost", join(folder, name)));
  doors = await Promise.all(servers.map((server) => openDoor("plain", () => server)));
  urls = doors.map(({ port }) => `http://localhost:${port}/${path}`);
  for (const { relay } of servers) await relay.take(announcement());
  // The first server is up to date, the second lags and lacks the tag, the third holds nothing yet.
  const [first, second] = await Promise.all(servers.map(({ git: host }) => host.repository(path)));
  // These pushes go to the repository folders directly and not over HTTP, so no signed state is
  // needed for them.
  await git(work, ["push", "-q", first ?? "", "main", "v1"]);
  await git(work, ["push", "-q", second ?? "", "main~1:refs/heads/main"]);
  pool = new GitServerPool({ cloneUrls: urls });
});
afterEach(async () => {
  pool.dispose();
  for (const door of doors) await door.close();
  // The folder goes last, when no door is open any more through which a server could be asked for
  // it.
  await rm(folder, { recursive: true });
});

test("brings every server to the whole state, however far behind it is", async () => {
  const merge = await childOf(tip);
  for (const { relay } of servers) await relay.take(state(merge.hash));
  const updates: PushProgress[] = [];
  // The merge is given twice, and uniqueObjects leaves one in the pack. The state still has main
  // at tip: desiredRefsOf puts the new hash in its place and keeps v1, so servers without the tag
  // get it too.
  const progress = await pushRefUpdate(
    pool,
    [merge, merge],
    { refName: "refs/heads/main", oldHash: tip, newHash: merge.hash },
    { targetCloneUrls: urls, currentStateEvent: state(tip), onUpdate: (update) => updates.push(update) },
  );
  // The call completes with the first server that takes the push, and its counts are a snapshot of
  // that moment: 1 of 3 done, 2 pending.
  expect(progress).toMatchObject({ successCount: 1, totalCount: 3, pendingCount: 2 });
  expect(formatPushSummary(progress)).toBe("Pushed to 1/3 Grasp servers (2 still syncing).");
  const end = await progress.settled;
  expect(end.outcomes.map(({ message }) => message)).toEqual(["accepted", "accepted", "accepted"]);
  // There is one update for each server as it ends, whichever comes first.
  expect(updates.map(({ pendingCount }) => pendingCount)).toEqual([2, 1, 0]);
  for (const server of servers) {
    expect(await refsOn(server)).toBe(`refs/heads/main ${merge.hash}\nrefs/tags/v1 ${tag}`);
    // Fails if an ancestor is missing, so the server that was empty must have received the whole
    // history and not only the tip.
    await git(await server.git.repository(path), ["fsck", "--strict", "--connectivity-only"]);
  }

  // The branch is already at newHash and the tag at its value, so planPush finds nothing to update
  // and no pack is sent.
  const again = await pushRefUpdate(
    pool,
    [merge],
    { refName: "refs/heads/main", oldHash: tip, newHash: merge.hash },
    { targetCloneUrls: urls, currentStateEvent: state(tip) },
  );
  expect((await again.settled).outcomes[0]?.message).toBe("already matches the state event");
});

test("is done where a server takes the branch, and refuses a tag that it lacks", async () => {
  const merge = await childOf(tip);
  const [, lagging] = servers;
  await lagging?.relay.take(state(merge.hash));
  if (lagging) lagging.git.afterPush = async () => {}; // it doesn't take the tag from the state either
  const hook = join(folder, "two", "hooks", "update");
  // Git runs this hook once per ref with the ref's name as first argument, so the tag is refused
  // while main can still move.
  await writeFile(hook, '#!/bin/sh\ncase "$1" in refs/tags/*) exit 1;; esac\n', { mode: 0o755 });
  const taken = await pushRefUpdate(
    pool,
    [merge],
    { refName: "refs/heads/main", oldHash: tip, newHash: merge.hash },
    { targetCloneUrls: urls.slice(1, 2), currentStateEvent: state(tip) },
  );
  // Reading the refs back shows main at the merge and no tag. That counts as success, with the
  // tag's refusal quoted in the message.
  expect(taken.outcomes[0]).toMatchObject({ ok: true, message: expect.stringContaining("refs/tags/v1: ") });
  expect(await refsOn(lagging)).toBe(`refs/heads/main ${merge.hash}`);
});

test("doesn't wait for a branch that somebody has signed and not pushed", async () => {
  const merge = await childOf(tip);
  // The id is 40 hex digits that no server stands at and nobody can supply. planPush therefore
  // sets the branch aside, and readPlace doesn't miss it, or the outcome would not be plain
  // "accepted".
  const withLostBranch = (main: string) =>
    ada.sign({ ...state(main), tags: [...state(main).tags, ["refs/heads/lost", "ab".repeat(20)]] });
  for (const { relay } of servers) await relay.take(withLostBranch(merge.hash));
  const taken = await pushRefUpdate(
    pool,
    [merge],
    { refName: "refs/heads/main", oldHash: tip, newHash: merge.hash },
    { targetCloneUrls: urls, currentStateEvent: withLostBranch(tip) },
  );
  expect((await taken.settled).outcomes.map(({ message }) => message)).toEqual(Array(3).fill("accepted"));
  for (const server of servers)
    expect(await refsOn(server)).toBe(`refs/heads/main ${merge.hash}\nrefs/tags/v1 ${tag}`);
});

test("takes no commit away that somebody else has pushed meanwhile", async () => {
  const merge = await childOf(tip);
  const [ahead, aside] = await Promise.all(servers.map(({ git: host }) => host.repository(path)));
  const commitOn = (parent: string) =>
    git(work, ["commit-tree", "-p", parent, "-m", "Else", `${parent}^{tree}`]);
  // The first is a sibling of the merge, built on the signed tip. The second is a sibling of the
  // tip itself, so moving on from the signed history would drop it.
  const [onTip, onRoot] = [await commitOn(tip), await commitOn(root)];
  await git(work, ["push", "-q", ahead ?? "", `${onTip}:refs/heads/main`]);
  await git(work, ["push", "-qf", aside ?? "", `${onRoot}:refs/heads/main`]);
  for (const { relay } of servers) await relay.take(state(merge.hash));
  const push = (targetCloneUrls: string[]) =>
    pushRefUpdate(
      pool,
      [merge],
      { refName: "refs/heads/main", oldHash: tip, newHash: merge.hash },
      { targetCloneUrls, currentStateEvent: state(tip) },
    );
  // Another maintainer was faster: the servers that don't know yet must not take this push either.
  await expect(push(urls)).rejects.toMatchObject({ commitId: onTip });
  expect(await refsOn(servers[0])).toContain(onTip);
  // This server's relay has the state for the merge and would have taken it. That it is still
  // empty shows that the push stopped before sending anything.
  expect(await refsOn(servers[2])).toBe("");

  // Without the first server there is no rival built on the tip. The second one's odd commit now
  // costs only that server its push, and the third goes from nothing to the merge.
  const { outcomes } = await (await push(urls.slice(1))).settled;
  expect(outcomes.map(({ ok }) => ok)).toEqual([false, true]);
  expect(outcomes[0]?.message).toBe(
    `server's refs/heads/main is at ${onRoot.slice(0, 8)}, which differs from the signed ${tip.slice(0, 8)} and would be lost`,
  );
  expect(await refsOn(servers[1])).toContain(onRoot);
});

test("tells what each server refused, and refuses by itself what would drop commits", async () => {
  const merge = await childOf(tip);
  const refUpdate = { refName: branchRef("main"), oldHash: tip, newHash: merge.hash };
  const [, second] = servers;
  // The first server declines because no relay has taken a state for the merge; the second answers
  // with an HTTP error instead of a report.
  if (second) second.git.conduct.status = 503;
  // The rejection has only a general message, so what each server said can be learned from the
  // updates alone.
  let last: PushProgress | undefined;
  const options = {
    targetCloneUrls: urls.slice(0, 2),
    currentStateEvent: undefined as NostrEvent | undefined,
    onUpdate: (update: PushProgress) => {
      last = update;
    },
  };
  await expect(pushRefUpdate(pool, [merge], refUpdate, options)).rejects.toThrow(
    "Push failed to all Grasp servers.",
  );
  expect(last?.outcomes).toMatchObject([
    { ok: false, message: expect.stringMatching(/^refs\/heads\/main: .*declined/) },
    { ok: false, httpStatus: 503 },
  ]);

  // The three calls below must fail before they ask the first server anything, so this count has
  // to be the same at the end.
  const requests = servers[0]?.git.requests.length;
  // Built on root and so without tip among its ancestors: moving main from tip to it would drop
  // tip.
  const aside = await childOf(root);
  const update = { ...refUpdate, newHash: aside.hash };
  await expect(pushRefUpdate(pool, [aside], update, options)).rejects.toThrow(
    /^Refusing to push: the new tip/,
  );
  await expect(pushRefUpdate(pool, [merge], refUpdate, { ...options, targetCloneUrls: [] })).rejects.toThrow(
    "no Grasp servers to push to",
  );
  const signal = AbortSignal.abort();
  await expect(pushRefUpdate(pool, [merge], refUpdate, { ...options, signal })).rejects.toThrow(/abort/i);
  expect(servers[0]?.git.requests.length).toBe(requests);
});

test("finds what somebody else pushed to other servers at the same moment, and can give way to it", async () => {
  // Two siblings on the same tip, so neither contains the other and one has to give way.
  const [ours, theirs] = [
    await childOf(tip),
    await git(work, ["commit-tree", "-p", tip, "-m", "Else", `${tip}^{tree}`]),
  ];
  const [first, , third] = servers;
  await first?.relay.take(state(ours.hash));
  const late = (await third?.git.repository(path)) ?? "";
  // The third server starts out empty. With main at tip it looks up to date before the push, and
  // no rival is seen yet.
  await git(work, ["push", "-q", late, "main"]);
  await third?.relay.take(state(theirs)); // it refuses any other push, and theirs takes a while
  if (third)
    third.git.afterPush = async () => {
      // The timer isn't awaited, so the server's answer doesn't wait for it. The rival's commit
      // shows up 1.5 seconds later, and findRival has to wait long enough to see it.
      setTimeout(() => git(work, ["push", "-q", late, `${theirs}:refs/heads/main`]), 1_500);
    };
  const taken = await pushRefUpdate(
    pool,
    [ours],
    { refName: "refs/heads/main", oldHash: tip, newHash: ours.hash },
    { targetCloneUrls: [urls[0] ?? "", urls[2] ?? ""], currentStateEvent: state(tip) },
  );
  expect(taken.successCount).toBe(1);
  expect(await taken.findRival(() => undefined)).toBe(theirs);

  // The state comes first, as the server would decline the replacement otherwise, and giveWayTo
  // doesn't report failures.
  await first?.relay.take(state(theirs));
  await taken.giveWayTo(theirs);
  expect(await refsOn(first)).toContain(`refs/heads/main ${theirs}`);

  // A server that tells nothing hides it no longer once it was signed; who builds on the push is no rival.
  if (third) third.git.conduct.status = 503;
  const repository = (await first?.git.repository(path)) ?? "";
  const later = await git(repository, ["commit-tree", "-p", ours.hash, "-m", "Later", `${tip}^{tree}`]);
  // The ref makes the commit reachable on the server, so that its descent from the push can be
  // read there.
  await git(repository, ["update-ref", "refs/heads/later", later]);
  expect(await taken.findRival(() => theirs)).toBe(theirs);
  expect(await taken.findRival(() => later)).toBeUndefined();
});
