/*
 * Covers both ends of a merge commit: the message written for it, and the searches that find it
 * again in a history. The first table hands each message straight to findMergeCommitInBatch, so
 * wording that the search can't read fails here too. The last one runs findMergeCommitForItem over
 * an invented history of 450 commits, where c300 is the merge. A test in between covers the
 * committer's time zone.
 */
import { neventEncode, npubEncode } from "nostr-tools/nip19";
import { afterEach, expect, test, vi } from "vitest";
import type { GitCommit } from "@/git/objects/commit-objects";
import { findMergeCommitForItem, findMergeCommitInBatch } from "./find-merge-commit";
import { buildMergeCommitMessage, makeCommitterIdentity } from "./merge-commit";

const rootEventId = "1a2b3c4d".padEnd(64, "0");
const authorPubkey = "ab".repeat(32);
const nevent = neventEncode({ id: rootEventId });
const item = { rootEventId, authorPubkey, nevent };
const npub = npubEncode(authorPubkey);

// "Merge #1a2b3c4d: " takes 17 of 72 characters and leaves 55. The second title has 60, so 54 are
// kept, the space at their end goes and "…" follows; the whole title then gets its own paragraph.
// The third has exactly 55 and stays. The line break in the name becomes a space, so "Fixes" can't
// begin a line, and a cover note displaces the description.
test.each([
  [
    { title: " Add a parser " },
    `Merge #1a2b3c4d: Add a parser\n\nnostr:${nevent}\n\nPR-Author:\nnostr:${npub}`,
  ],
  [
    {
      title: `${"🌱".repeat(53)} ${"x".repeat(6)}`,
      authorName: "Ada\nFixes #11111111",
      description: "Why\n",
    },
    `Merge #1a2b3c4d: ${"🌱".repeat(53)}…\n\n${"🌱".repeat(53)} xxxxxx\n\nnostr:${nevent}\n\n` +
      `PR-Author: Ada Fixes #11111111\nnostr:${npub}\n\nPR description:\n\nWhy`,
  ],
  [
    { title: "x".repeat(55), authorName: "Ada", coverNote: "Read this", description: "Not this" },
    `Merge #1a2b3c4d: ${"x".repeat(55)}\n\nnostr:${nevent}\n\nPR-Author: Ada\nnostr:${npub}\n\nCoverNote:\n\nRead this`,
  ],
])("a merge commit tells what it merges", (input, expected) => {
  const message = buildMergeCommitMessage({ ...item, ...input });
  expect(message).toBe(expected);
  const merge = { ...commit("merge", 1), parents: ["head", "tip"], message };
  expect(findMergeCommitInBatch([merge], rootEventId, "tip")?.hash).toBe("merge");
});

afterEach(() => vi.unstubAllEnvs());

// Hours and minutes come from the offset without its sign: 210 minutes west give 03 and 30, where
// rounding -3.5 down would give -4.
test.each([
  ["Asia/Kathmandu", "+0545"],
  ["America/St_Johns", "-0330"],
  ["UTC", "+0000"],
])("a commit has the time zone of the device: %s", (zone, expected) => {
  vi.stubEnv("TZ", zone);
  vi.setSystemTime(new Date("2026-01-15T12:00:00Z"));
  expect(makeCommitterIdentity("Ada", "a@b")).toMatchObject({ timestamp: 1768478400, timezone: expected });
  vi.useRealTimers();
});

const person = { name: "Ada", email: "a@b", timestamp: 1, timezone: "+0000" };
/**
 * The parent of each commit is the next one in the list: c0 is the newest, and c449 is the root
 * without parents.
 */
const commit = (hash: string, index: number): GitCommit => ({
  hash,
  parents: index === 449 ? [] : [`c${index + 1}`],
  tree: "t",
  author: person,
  committer: person,
  message: "Work",
});
const history = Array.from({ length: 450 }, (_, index) => commit(`c${index}`, index));
const pool = (commits: readonly GitCommit[]) => ({
  getCommitHistory: async (_: string, length: number) => commits.slice(0, length),
  isWholeHistory: (some: readonly GitCommit[]) => some.length === commits.length,
});
/**
 * Puts another commit in place of c300, in a copy, so that the rows don't disturb each other. The
 * usual message mentions the item but lacks the subject of a merge.
 */
const merged = (parents: string[], message = `See nostr:${nevent}, please`) =>
  history.with(300, { ...commit("c300", 300), parents, message });

/** The branch of somebody else, merged by c299. */
const stranger = merged(["c301", "tip"]).with(299, { ...commit("c299", 299), parents: ["c301", "c300"] });

// For the stranger, c299 has c301 as its first parent and c300 as its second, so c300 is off the
// first-parent line: its mention of the item doesn't count, but the item's own tip does. The stop
// at c250 makes 251 commits with c0, and a limit of 300 ends at c299, just before the merge.
test.each([
  ["by its reference", merged(["c301", "tip"]), {}, { commit: { hash: "c300" }, scannedCount: 400 }],
  [
    "not with one parent",
    merged(["c301"]),
    {},
    { commit: undefined, reachedHistoryRoot: true, scannedCount: 450 },
  ],
  [
    "not where the merge of another one speaks of it",
    merged(["c301", "tip"], `Merge #99999999: Follow up\n\nAs promised in nostr:${nevent}`),
    {},
    { commit: undefined },
  ],
  ["not where a stranger claims it", stranger, {}, { commit: undefined, scannedCount: 450 }],
  ["wherever its tip was merged", stranger, { tipCommitId: "tip" }, { commit: { hash: "c300" } }],
  ["not of another tip", merged(["c301", "old"]), { tipCommitId: "tip" }, { commit: undefined }],
  [
    "not behind the stop",
    merged(["c301", "tip"]),
    { stopCommit: "c250" },
    { reachedStopCommit: true, scannedCount: 251 },
  ],
  ["not behind the limit", merged(["c301", "tip"]), { maxTotal: 300 }, { hitLimit: true, scannedCount: 300 }],
])("an item's merge is found %s", async (_, commits, query, expected) => {
  const search = { startCommit: "c0", rootEventId, maxTotal: 500, ...query };
  const found = await findMergeCommitForItem(pool(commits), search, new AbortController().signal);
  expect(found).toMatchObject(expected);
  // Rows about a stop or a limit name no commit, and then none may be found.
  if (!("commit" in expected)) expect(found.commit).toBeUndefined();
});
