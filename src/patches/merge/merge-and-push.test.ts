/*
 * Runs whole merges with callbacks that write what they are asked to do into one shared log, so
 * that the tests can check the order of signing, pushing and telling as well as the results. A
 * merge helper builds the flow anew for each call, and a test overrides just the callbacks or
 * fields it is about. Several overrides read the log to decide when another person's state comes
 * to light, which places that event at an exact moment of the merge. The log and the pushed tip
 * are made anew before each test; the event store is not.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { beforeEach, expect, test, vi } from "vitest";
import { makeCommitObject, parseCommitObject } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { mergeWithLocalMergeCommit } from "./merge-and-push";
import type { MergeFlow } from "./merge-flow";

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
const repository = `30617:${ada.pubkey}:garden` as const;
const now = Math.floor(Date.now() / 1000);
const committer = { name: "Ada", email: "ada@example.org", timestamp: now, timezone: "+0000" };
const [head, tree] = ["a".repeat(40), "b".repeat(40)];
const MAIN = { name: "main", head, isDefault: true };
const item = ben.sign({ kind: 1618, tags: [["a", repository]], content: "Add a parser" });
const issue = ben.sign({ kind: 1621, tags: [["a", repository]], content: "No parser" });
const message = { rootEventId: item.id, title: "Add a parser", nevent: "nevent1", authorPubkey: ben.pubkey };

/**
 * With a date 500 seconds ahead, a new state stamped with the present time would lose to this one.
 * The merge has to date its own at now + 501.
 */
const previous = ada.sign({
  kind: 30618,
  created_at: now + 500, // another device's clock runs ahead
  tags: [
    ["d", "garden"],
    ["refs/heads/main", head],
    ["refs/tags/v1", head],
  ],
});
let tip: PackableObject;
let log: string[];

// Tests replace both variables, so they are set again here. The callbacks read log when they run,
// not when the flow is made, and so write to whichever array is current.
beforeEach(async () => {
  log = [];
  tip = await makeCommitObject({
    treeHash: tree,
    parentHashes: [head],
    author: committer,
    committer,
    message: `Parse\n\nFixes #${issue.id.slice(0, 8)}`,
  });
});

const flow = (changes: Partial<MergeFlow> = {}): MergeFlow => {
  const tell = (what: string) => async (event: NostrEvent) => void log.push(`${what} ${event.kind}`);
  return {
    identifier: "garden",
    branch: MAIN,
    currentStateEvent: previous,
    account: {
      self: ada.pubkey,
      // Logged before signing, so a findStates that waits for this line already sees it when the
      // signed state is checked for rivals.
      sign: async (template) => {
        log.push(`sign ${template.kind}`);
        return ada.sign(template);
      },
    },
    rootEventId: item.id,
    rootAuthorPubkey: ben.pubkey,
    rootKind: item.kind,
    itemCoords: [repository],
    memberCoords: [repository, `30617:${cleo.pubkey}:garden`],
    issueAutoResolve: {
      issues: [{ id: issue.id, pubkey: ben.pubkey, status: "open" }],
      earlierCommits: [],
      publishIssueStatus: tell("issue"),
    },
    // The state that the merge starts from isn't newer than itself, so by default no rival is
    // found.
    findStates: () => [previous],
    publishStateToGrasp: tell("grasp"),
    // The flag at the end tells whether the push expects the branch at its old head. The count
    // tells a merge, which adds its own commit to the tip, from a push of the tip alone.
    pushObjects: async (objects, { refName, oldHash }) =>
      void log.push(`push ${objects.length} ${refName} ${oldHash === head}`),
    outlastRivals: async () => {},
    publishStatusBroadly: tell("status"),
    broadcastStateBroadly: tell("broadcast"),
    onEvent: (event) => void log.push(`show ${event.kind}`),
    onStep: (step) => void log.push(`- ${step}`),
    ...changes,
  };
};
/**
 * The target head is separate from the branch's head in the flow, so that a test can let the two
 * disagree.
 */
const merge = (changes?: Partial<MergeFlow>, targetHead = head) =>
  mergeWithLocalMergeCommit(
    flow(changes),
    { tree, targetHead, mergedTip: tip.hash, objects: [tip] },
    committer,
    message,
  );

// Cleo's repository is among the member coordinates, and her status lies 100 seconds ahead. The
// merged status has to come after it, at now + 101, or hers would still count as the latest.
test("a merge is signed, pushed and told in this order, and the new state shows once its commits are there", async () => {
  eventStore.add(
    cleo.sign({ kind: 1630, created_at: now + 100, tags: [["e", item.id, "", "root"]], content: "" }),
  );
  const { state, status, issueStatuses, mergeCommit } = await merge();
  expect(log).toEqual([
    "- building",
    "sign 30618",
    "- publishing-state",
    "grasp 30618",
    "- pushing",
    "push 2 refs/heads/main true",
    "show 30618",
    "- publishing-status",
    "sign 1631",
    "status 1631",
    "show 1631",
    "sign 1631",
    "issue 1631",
    "show 1631",
    "- broadcasting-state",
    "broadcast 30618",
    "- done",
  ]);
  expect(state.created_at).toBe(now + 501);
  // The tag is carried over from the previous state while main moves to the merge commit. HEAD is
  // written because main is the default branch and no other state came in between.
  expect(state.tags).toEqual([
    ["d", "garden"],
    ["refs/tags/v1", head],
    ["refs/heads/main", mergeCommit.hash],
    ["HEAD", "ref: refs/heads/main"],
  ]);
  expect(status.created_at).toBe(now + 101);
  expect(status.tags).toContainEqual(["merge-commit", mergeCommit.hash]);
  expect(issueStatuses[0]?.content).toBe(
    `Fixes #${issue.id.slice(0, 8)}\n\nresolved by commit ${tip.hash}, when merged in commit ${mergeCommit.hash}`,
  );
  expect(issueStatuses[0]?.tags).toContainEqual(["q", item.id, "", ben.pubkey]);
});

test("nothing is signed for a merge that must not be, and nothing shows that no server took", async () => {
  await expect(
    merge({ branch: { ...MAIN, isDefault: false }, currentStateEvent: undefined }),
  ).rejects.toThrow("Cannot safely update a non-default branch");
  // Somebody pushed since the merge was prepared.
  await expect(merge({ branch: { ...MAIN, head: "c".repeat(40) } })).rejects.toThrow("Refusing to push");
  // Both attempts end while the merge is being built, before any signature is asked for.
  expect(log).toEqual(["- building", "- building"]);

  const pushObjects = vi.fn().mockRejectedValue(new Error("Push failed to all Grasp servers."));
  await expect(merge({ pushObjects })).rejects.toThrow("Push failed");
  expect(log.some((line) => line.startsWith("show") || line.startsWith("status"))).toBe(false);

  // A lost race is noticed only after the push. The pattern leaves out "show 30618" and "sign
  // 1631", so it forbids telling anybody of the merge, not showing the state or asking for a
  // signature.
  const outlastRivals = vi.fn().mockRejectedValue(new Error("Somebody else changed main"));
  await expect(merge({ outlastRivals })).rejects.toThrow("Somebody else");
  expect(log.some((line) => /^(status|issue|broadcast|show 1631)/.test(line))).toBe(false);
});

test("what others sign during a merge is kept, whenever it comes to light", async () => {
  const stateAt = (created_at: number, branch: string, tag: string) =>
    ben.sign({
      kind: 30618,
      created_at,
      tags: [
        ["d", "garden"],
        ["refs/heads/main", branch],
        [`refs/tags/${tag}`, head],
      ],
    });
  const currentStateEvent = stateAt(now - 100, head, "v1");
  // The other state appears after signing, after the servers were told, or after the push. In each
  // case the final state is built on it: it has tag v2 instead of v1, and no HEAD, which is set
  // only on top of the state that the merge started from.
  for (const moment of ["sign 30618", "told 30618", "push 2 refs/heads/main true"]) {
    log = [];
    const told: NostrEvent[] = [];
    const { state, mergeCommit } = await merge({
      currentStateEvent,
      // Own states come back from relays like those of others.
      findStates: () => [
        log.includes(moment) ? stateAt(now - 50, head, "v2") : currentStateEvent,
        ...told.slice(-1),
      ],
      publishStateToGrasp: async (event) => {
        told.push(event);
        log.push(`told ${event.kind}`);
      },
    });
    expect([moment, state.tags]).toEqual([
      moment,
      [
        ["d", "garden"],
        ["refs/tags/v2", head],
        ["refs/heads/main", mergeCommit.hash],
      ],
    ]);
    const times = told.map(({ created_at }) => created_at);
    expect(times).toEqual([...new Set(times)].sort()); // of two states of one second, either may count
    expect(log.slice(-2)).toEqual(["broadcast 30618", "- done"]);
  }
  log = [];
  // This state is newer than the current one and puts main at neither the old head nor the new
  // tip. The merge gives up right after signing, before its state is published.
  const findStates = () => [stateAt(now + 600, "c".repeat(40), "v2")];
  await expect(merge({ findStates })).rejects.toThrow("Nothing was pushed: main has moved to cccccccc");
  expect(log).toEqual(["- building", "sign 30618"]);

  // After the push, somebody signs a tag, and another commit while that is being kept.
  log = [];
  const findLater = () => {
    const shownAt = log.indexOf("show 30618");
    if (shownAt < 0) return [];
    // The search starts at the point where the state was shown, because the first signature is in
    // the log as well. Only the second one, made to keep the tag, brings up the state that moves
    // main.
    const isSignedAgain = log.includes("sign 30618", shownAt);
    return [isSignedAgain ? stateAt(now + 700, "c".repeat(40), "v2") : stateAt(now + 600, head, "v2")];
  };
  await expect(merge({ findStates: findLater })).rejects.toThrow("Somebody else changed main");
});

test("a branch that git servers have taken back is where a former maintainer had pushed it before anything is merged", async () => {
  // The servers are still at the old head, so this commit is pushed from there and announced
  // first. The merge then stops with an error, since it was prepared for a branch that has now
  // moved on.
  const lostHead = { commitId: "c".repeat(40), objects: [tip] };
  await expect(merge({ lostHead })).rejects.toThrow("had moved main on to cccccccc");
  expect(log).toEqual([
    "- building",
    "sign 30618",
    "- publishing-state",
    "grasp 30618",
    "- pushing",
    "push 1 refs/heads/main true",
    "show 30618",
    "broadcast 30618",
  ]);

  // As with a merge, somebody may sign or push something else at the same moment.
  log = [];
  const told: NostrEvent[] = [];
  const withTag = ben.sign({
    ...previous,
    created_at: now + 600,
    tags: [...previous.tags, ["refs/tags/v2", head]],
  });
  // The tag comes to light only after the push and leaves main at its old head. That is no rival
  // move, so the restored branch is announced again on top of it.
  const findStates = () => (log.includes("show 30618") ? [withTag] : []);
  const broadcastStateBroadly = async (state: NostrEvent) => void told.push(state);
  await expect(merge({ lostHead, findStates, broadcastStateBroadly })).rejects.toThrow("It does again");
  expect(told[0]?.tags).toContainEqual(["refs/tags/v2", head]);
  const outlastRivals = vi.fn().mockRejectedValue(new Error("Somebody else changed main"));
  await expect(merge({ lostHead, outlastRivals })).rejects.toThrow("Somebody else");
});

test("a merge that its maintainer doesn't sign as merged is on the branch, and everybody gets the new state", async () => {
  const refusing = flow().account;
  // Refuses only the merged status. The state is signed as usual, so the push goes through before
  // the refusal matters.
  const sign: typeof refusing.sign = async (template) => {
    if (template.kind === 1631) throw new Error("User rejected");
    return refusing.sign(template);
  };
  await expect(merge({ account: { ...refusing, sign } })).rejects.toThrow(
    "This is on main now, but isn't marked as merged: User rejected",
  );
  expect(log.at(-1)).toBe("broadcast 30618");

  // Nothing of it is on the branch when somebody else was as quick.
  const outlastRivals = vi.fn().mockRejectedValue(new Error("Somebody else changed main"));
  // When both fail, the lost race is what gets reported: to say that the merge is on main would be
  // untrue.
  await expect(merge({ account: { ...refusing, sign }, outlastRivals })).rejects.toThrow("Somebody else");
});

// The merge still resolves and reaches its last step; the failed issue is merely absent from the
// result.
test("an issue that can't be closed doesn't undo the merge", async () => {
  const publishIssueStatus = vi.fn().mockRejectedValue(new Error("no relay"));
  const issues = [{ id: issue.id, pubkey: ben.pubkey, status: "open" }];
  const issueAutoResolve = { issues, earlierCommits: [], publishIssueStatus };
  expect((await merge({ issueAutoResolve })).issueStatuses).toEqual([]);
  expect(publishIssueStatus).toHaveBeenCalledOnce();
  expect(log.at(-1)).toBe("- done");
});

test("commits that came to the branch after its last signed state close issues as well", async () => {
  // The tip's content is read as if it were the commit at the branch's head, with a parent further
  // back. It carries the closing line, and the tip is then remade without one, so only this
  // earlier commit can close the issue.
  const earlier = { ...parseCommitObject(tip.data, head), parents: ["d".repeat(40)] };
  const currentStateEvent = ada.sign({
    kind: 30618,
    tags: [
      ["d", "garden"],
      ["refs/heads/main", "d".repeat(40)],
    ],
  });
  tip = await makeCommitObject({ ...earlier, treeHash: tree, parentHashes: [head], message: "Nothing" });
  const issueAutoResolve = {
    issues: [{ id: issue.id, pubkey: ben.pubkey, status: "open" }],
    earlierCommits: [earlier],
    publishIssueStatus: async () => {},
  };
  // Here the last signed state already has main at the head, so the earlier commit isn't new.
  // Below, the signed position is its parent, the branch lags by one commit, and the issue is
  // closed with the head as its source.
  expect((await merge({ issueAutoResolve })).issueStatuses).toEqual([]);
  const { issueStatuses } = await merge({ issueAutoResolve, currentStateEvent });
  expect(issueStatuses[0]?.tags).toContainEqual(["c", head]);
});
