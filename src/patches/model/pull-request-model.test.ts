/*
 * Checks what `prItemModel` makes of a pull request or patch series and the events that answer it.
 * `read` puts the events of a case into a store of its own and takes the one item that the model
 * gives at once. The cases differ in who sent an event, when it is dated and which tags it has,
 * and look at the resulting tip, revisions and timeline.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { A, announcement, B, C, D, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { tagValue } from "@/events/tag-values";
import { unixNow } from "@/lib/newest-first";
import { type PrItem, prItemModel } from "./pull-request-model";

/** Ada and Ben maintain it, Cleo opens pull requests, and Dan is a stranger. */
const docs = repositoryOf(A, announcement(A, "maintainers B"), announcement(B, "maintainers A"));
/**
 * Lies far in the past, so that events dated shortly after it are never ahead of the real clock,
 * which the model is also tested against.
 */
const NOW = 2000;

function read(root: NostrEvent, others: NostrEvent[] = [], repository = docs, lastPush?: NostrEvent): PrItem {
  const store = new EventStore();
  // Lets the store take sample events without valid signatures.
  store.verifyEvent = () => true;
  // The root goes in last, after the events that refer to it.
  for (const event of [...others, root]) store.add(event);
  let item: PrItem | undefined;
  // Unsubscribing right away leaves only what the model emits synchronously; if that is nothing,
  // `read` throws.
  store
    .model(prItemModel, root.id, repository, lastPush?.id)
    .subscribe((value) => {
      item = value;
    })
    .unsubscribe();
  if (!item) throw new Error("nothing read");
  return item;
}

const event = (kind: number, pubkey: string, created_at: number, ...tags: string[][]) =>
  sampleEvent({ kind, pubkey, created_at, tags });

it("follows a pull request through the updates of those who may push to it", () => {
  const pr = event(
    1618,
    C,
    NOW,
    ["c", "one"],
    ["merge-base", "base"],
    ["clone", "https://a.example", "https://b.example"],
  );
  const update = (by: string, at: number, ...tags: string[][]) => event(1619, by, at, ["E", pr.id], ...tags);
  expect(read(pr)).toMatchObject({
    itemType: "pr",
    revisions: [],
    tip: {
      commitId: "one",
      explicitMergeBase: "base",
      cloneUrls: ["https://a.example", "https://b.example"],
    },
  });

  // For a private repository, the addresses that the event names are not taken over.
  expect(read(pr, [], { ...docs, isPrivate: true }).tip.cloneUrls).toEqual([]);

  // The stranger's update has the latest date of the three, so it would win if dates alone
  // decided.
  const stranger = update(D, NOW + 30, ["c", "evil"]);
  const moved = update(C, NOW + 10, ["c", "two"], ["clone", "https://b.example", "https://c.example"]);
  const mended = update(B, NOW + 20, ["c", "three"], ["merge-base", "newer base"]);
  // Passed out of order on purpose: the revisions have to come out by date.
  const item = read(pr, [stranger, mended, moved]);
  expect(item.revisions.map(({ tipCommitId, superseded }) => [tipCommitId, superseded])).toEqual([
    ["two", true],
    ["three", false],
  ]);
  // Commit and merge base come from the maintainer's update. It names no addresses, and those of
  // the pull request itself stand, not the ones of the superseded update.
  expect(item.tip).toEqual({
    commitId: "three",
    explicitMergeBase: "newer base",
    cloneUrls: ["https://a.example", "https://b.example"],
  });
  // Given the id of the last push, the tip is the commit of that update, even with a later one in
  // the store.
  expect(read(pr, [mended, moved], docs, moved).tip.commitId).toBe("two");
  // An update without a commit changes the merge base and leaves the commit as it was.
  const withoutCommit = update(C, NOW + 30, ["merge-base", "newest base"]);
  expect(read(pr, [moved, mended, withoutCommit]).tip).toMatchObject({
    commitId: "three",
    explicitMergeBase: "newest base",
  });
  // A date one hour ahead still counts, as clocks differ; one decades ahead is ignored, or nobody
  // could ever supersede it.
  const seenOnSlowClock = update(C, unixNow() + 3600, ["c", "four"]);
  expect(read(pr, [mended, seenOnSlowClock]).tip.commitId).toBe("four");
  const datedAhead = update(C, 4_000_000_000, ["c", "for good"]);
  expect(read(pr, [mended, datedAhead]).tip.commitId).toBe("three");
  expect(item.participants).toEqual([C, B]);
  expect(item.timelineNodes.map(({ type }) => type)).toEqual(["revision", "revision"]);
});

it("joins the versions of a patch series, whose patches may name only the one before, with what was said to each", () => {
  // A patch without marks names the commit of the patch it replies to as its parent, so "two" has
  // the parent "one". Marked patches begin a version and get a parent of their own: "one again"
  // replies to the root, but its parent is "before one again".
  const patch = (by: string, at: number, commit: string, replyTo?: NostrEvent, ...marks: string[]) =>
    event(
      1617,
      by,
      at,
      ["commit", commit],
      ["parent-commit", (marks.length === 0 && replyTo && tagValue(replyTo, "commit")) || `before ${commit}`],
      ...(replyTo ? [["e", replyTo.id, "", "reply"]] : []),
      ...marks.map((mark) => ["t", mark]),
    );
  const root = patch(C, NOW, "one", undefined, "root");
  // Both come within 60 seconds of the root and are read with it as one first version. The last
  // check sends a patch after 61 seconds, and then there are no `initialPatchCommits`.
  const second = patch(C, NOW + 59, "two", root);
  const third = patch(C, NOW + 60, "three", second);
  const revision = patch(C, NOW + 500, "one again", root, "root-revision");
  const mended = patch(C, NOW + 510, "two again", revision);
  const last = patch(C, NOW + 520, "three again", mended);
  // One tries to begin a version and the other to extend the latest; both are newer than all other
  // patches and still must not show up.
  const strangers = [patch(D, NOW + 600, "evil", root, "root-revision"), patch(D, NOW + 600, "worse", last)];
  const comment = (on: NostrEvent, at: number) => event(1111, D, at, ["E", on.id], ["e", on.id]);

  const item = read(root, [
    ...strangers,
    last,
    revision,
    mended,
    third,
    second,
    comment(root, NOW + 5),
    comment(second, NOW + 70),
    comment(revision, NOW + 700),
  ]);
  // A version runs from the parent of its first patch to the commit of its last, though only
  // neighbours are linked by replies.
  expect(
    item.revisions.map((version) => [
      version.type,
      version.tipCommitId,
      version.mergeBase,
      version.superseded,
    ]),
  ).toEqual([
    ["patch-set", "three", "before one", true],
    ["patch-set", "three again", "before one again", false],
  ]);
  expect(item.tip).toMatchObject({ commitId: "three again", explicitMergeBase: "before one again" });
  expect(item.initialPatchCommits?.map(({ commitId }) => commitId)).toEqual(["one", "two", "three"]);
  // Comments count whoever wrote them, and whichever patch they are on. The first version stands
  // before the comment at NOW + 5, although its last patch came at NOW + 60.
  expect([item.commentCount, item.timelineNodes.map(({ type }) => type)]).toEqual([
    3,
    ["revision", "thread", "thread", "revision", "thread"],
  ]);

  // Sent one after the other, the first version is shown by itself.
  expect(read(root, [patch(C, NOW + 61, "two", root)]).initialPatchCommits).toBeUndefined();
});
