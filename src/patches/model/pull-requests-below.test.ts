/*
 * Checks which other pull requests one stands on, and which commits are left to it, on one small
 * history. Each row of the first table says who named which commit, and `look` turns that into
 * events, tips and summaries. It gets the commits to land from `findPullRequestStart`, passes them
 * to `findPullRequestsBelow` and condenses the answer into a line of text. The last table calls
 * `findClaimedParent` directly, which needs no commits.
 */
import { expect, test } from "vitest";
import { A, announcement, B, C, D, repositoryOf } from "@/events/authority/test-announcements";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import { PR_KIND } from "@/events/event-kinds";
import type { StatusName } from "@/events/items/status-event";
import { sampleEvent } from "@/events/sample-event";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { findPullRequestStart } from "./pull-request-start";
import { findClaimedParent, findPullRequestsBelow } from "./pull-requests-below";

/**
 * The judge entitles neither the colleague nor the stranger, so only the claim, the dates and the
 * status can tell their pull requests apart.
 */
const [maintainer, author, colleague, stranger] = [A, B, C, D];
const judge = judgeOfCode(repositoryOf(maintainer, announcement(maintainer, "M A")));
/**
 * `t2` merges `m2` into the branch, so against `m3` the base is `m2`, and the five commits from
 * `f1` to `t3` are to land. A claim of `m1` or `m2` lies outside these, so it marks no commit as
 * somebody else's.
 */
const pool = samplePool("m1", "m2: m1", "f1: m1", "f2: f1", "t1: f2", "t2: t1 m2", "t3: t2", "m3: m2");

type Other = [name: string, by: string, commit: string, status?: StatusName, at?: number];

/** What stands below the author's own pull request, the commit "t3", and with which commits that begins. */
async function look(claim: string | undefined, others: readonly Other[]): Promise<string> {
  const tip = { commitId: sampleId("t3"), explicitMergeBase: claim && sampleId(claim), cloneUrls: [] };
  const branch = { tip: tip.commitId, targetHead: sampleId("m3"), cloneUrls: [] };
  const toLand = await findPullRequestStart(pool, branch, new AbortController().signal);
  if (toLand?.status !== "unmerged") throw new Error("nothing to land");
  const own = sampleEvent({ kind: PR_KIND, pubkey: author });
  // The current version goes last, which makes it the newest unless a row sets a later time.
  const named = [...others, ["own", author, "t3"] as const].map(
    ([name, pubkey, commit, status = "open", at], i) => {
      // Rows called "own" share one event, so they are earlier versions of the same pull request
      // and not other ones.
      const pr = name === "own" ? own : sampleEvent({ kind: PR_KIND, pubkey });
      const known = { id: pr.id, status, currentSubject: name, originalSubject: "" };
      // Without a time of their own, tips are an hour apart in the order of the rows: after a
      // single other row at 3600, `t3` is named at 7200.
      return { tip: { pr, commitId: sampleId(commit), at: at ?? (i + 1) * 3600 }, known };
    },
  );
  const prs = new Map(named.map(({ known }) => [known.id, known]));
  const tips = named.map((one) => one.tip);
  const found = findPullRequestsBelow({ event: own, tip }, toLand, tips, prs, judge);
  const included = found.included.map(({ subject, status }) => `${subject} ${status}, `).join("");
  // "first" marks the one that has to land before this one; those that are merely included show
  // their status instead.
  const open = found.open ? `${found.open.subject} first, ` : "";
  const names = (ids: readonly string[]) => ids.map((id) => Buffer.from(id, "hex").toString().slice(0, 2));
  const commits = names(found.own.commits.map(({ hash }) => hash));
  return `${included}${open}${names(found.own.bases)}..${commits.sort()}`;
}

const ALONE = "m2..f1,f2,t1,t2,t3";
/**
 * `commitsAbove` puts `f2` before the bases that it keeps. `m2` stays, because it came in with
 * `t2` and `f2` doesn't stand on it.
 */
const ON_F2 = "f2,m2..t1,t2,t3";

// Where `below` names `f2` at 3600, `f1` is part of it since then, so a stranger's `f1` at 7200 is
// dropped as a copy. Where `lowest` names `f1` at 3600 and `second` names `f2` only at 7200,
// `lowest` was there before and has to land first. A time of 1 lies before the commit was made:
// such a copy is sorted behind the others, and gives no warning by itself.
test.each<[string, string | undefined, Other[], string]>([
  ["nothing", "m1", [], ALONE],
  ["the author's own one, whatever they claim", "m2", [["below", author, "f2"]], `below first, ${ON_F2}`],
  ["a maintainer's draft", undefined, [["below", maintainer, "f2", "draft"]], `below first, ${ON_F2}`],
  ["somebody else's, as the author says", "f2", [["below", colleague, "f2"]], `below first, ${ON_F2}`],
  [
    "somebody else's, and doesn't say so",
    "m1",
    [
      ["below", colleague, "f2"],
      ["own", author, "t1"],
      ["trick", stranger, "t1"],
    ],
    `below open, ${ALONE}`,
  ],
  [
    "nothing, though a stranger's copy of its first version seems hours older",
    "m1",
    [
      ["trick", stranger, "t1", "open", 1],
      ["own", author, "t1"],
    ],
    ALONE,
  ],
  ["one with the very same commit", "m1", [["same", author, "t3"]], ALONE],
  [
    "one that was built on it, and taken into it since",
    "m1",
    [
      ["own", author, "f2"],
      ["above", author, "t1"],
    ],
    `above open, ${ALONE}`,
  ],
  [
    "one that is called merged, without these commits",
    "f2",
    [["below", colleague, "f2", "resolved"]],
    `below resolved, ${ALONE}`,
  ],
  ["a closed one", "f2", [["below", author, "f2", "closed"]], `below closed, ${ALONE}`],
  [
    "a closed one between it and an open one",
    "f2",
    [
      ["lowest", author, "f1"],
      ["second", author, "f2", "closed"],
    ],
    "second closed, lowest first, f1,m2..f2,t1,t2,t3",
  ],
  [
    "an open one, though strangers with slow clocks seem to have named its commit before",
    "f2",
    [
      ["closed trick", stranger, "f2", "closed"],
      ["open trick", stranger, "f2"],
      ["below", author, "f2"],
    ],
    `below first, ${ON_F2}`,
  ],
  [
    "a closed one, and a stranger's copy of it that is open",
    "f2",
    [
      ["below", colleague, "f2", "closed"],
      ["trick", stranger, "f2"],
    ],
    `below closed, ${ALONE}`,
  ],
  [
    "a closed one that was pushed by a clock hours ahead",
    "f2",
    [["below", colleague, "f2", "closed", 9 * 3600]],
    `below closed, ${ALONE}`,
  ],
  [
    "a closed one, of which a stranger has copied a part",
    "f2",
    [
      ["below", colleague, "f2", "closed"],
      ["trick", stranger, "f1"],
    ],
    `below closed, ${ALONE}`,
  ],
  [
    "a closed one that stands on somebody else's",
    "f2",
    [
      ["lowest", stranger, "f1"],
      ["second", colleague, "f2", "closed"],
    ],
    "second closed, lowest first, f1,m2..f2,t1,t2,t3",
  ],
  [
    "a closed one whose author's clock is ahead, though a stranger's open copy of it seems older",
    "f2",
    [
      ["trick", stranger, "f2", "open", 1],
      ["below", colleague, "f2", "closed"],
    ],
    `below closed, ${ALONE}`,
  ],
  [
    "the author's own merged one, though a stranger's copy of it seems older",
    "f2",
    [
      ["trick", stranger, "f2"],
      ["below", author, "f2", "resolved"],
    ],
    `below resolved, ${ALONE}`,
  ],
  [
    "closed ones with commits that it had later, or already",
    undefined,
    [
      ["below", colleague, "f2", "closed"],
      ["own", author, "t2"],
      ["trick", stranger, "t1", "closed"],
    ],
    `below closed, ${ALONE}`,
  ],
])("a pull request stands on %s", async (_, claim, others, expected) => {
  expect(await look(claim, others)).toBe(expected);
});

test.each<[string, string, StatusName, boolean]>([
  ["the author's own open one", author, "open", true],
  ["a closed one", author, "closed", false],
  ["a stranger's, which may name any commit", stranger, "open", false],
])(
  "while no history can be read, one that says to begin at %s waits for it or not",
  (_, by, status, waits) => {
    const event = sampleEvent({ kind: PR_KIND, pubkey: author });
    const pr = sampleEvent({ kind: PR_KIND, pubkey: by });
    const known = { id: pr.id, status, currentSubject: "below", originalSubject: "" };
    // The tips have to be picked by the claimed commit beforehand: `findClaimedParent` compares
    // neither `commitId` nor `at`, only who opened it and its status.
    const tips = [{ pr, commitId: sampleId("f2"), at: 0 }];
    expect(findClaimedParent({ event }, tips, new Map([[pr.id, known]]), judge) !== null).toBe(waits);
  },
);
