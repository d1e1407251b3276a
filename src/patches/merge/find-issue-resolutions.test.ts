/*
 * Checks in two stages how commit messages close issues. The first test passes single messages to
 * the parser and compares the references it finds, in order. The second runs the whole search over
 * a small commit graph, where graph position, issue status and ambiguous ids decide what is left.
 */
import { neventEncode, noteEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import type { GitCommit } from "@/git/objects/commit-objects";
import { extractClosingMentions } from "./closing-mentions";
import { findIssueResolutions } from "./find-issue-resolutions";

const author = { name: "Ada", email: "ada@example.org", timestamp: 1, timezone: "+0000" };
const commit = (hash: string, parents: string, message = ""): GitCommit => ({
  hash,
  parents: parents.split(" ").filter(Boolean),
  message,
  tree: "t",
  author,
  committer: author,
});
const [one, two, other, draft, closed] = ["1a2b3c4d", "1a2b3c4e", "99999999", "dddddddd", "cccccccc"].map(
  (start) => start.padEnd(64, "0"),
) as [string, string, string, string, string];
/**
 * Differs from other in the last digit only, so #99999999 fits two issues and closes neither.
 */
const twin = other.replace(/0$/, "1");

// A verb counts only for its own line and only for what follows it, so "Fix" above a line of
// references closes nothing. The brackets form one word of 300,001 characters, which is dropped
// for its length before the edge patterns see it.
test.each([
  [`Fixes #1A2B3C4D, closes nostr:${neventEncode({ id: two })}`, [one.slice(0, 8), two]],
  ["(Closes: the crash in #1a2b3c4d)", ["1a2b3c4d"]],
  [`Tidy up\n\n  fix: <${two.toUpperCase()}>. Also ${noteEncode(one)}`, [two, one]],
  ["prefix #1a2b3c4d", []],
  ["#1a2b3c4d fixed", []],
  ["Fix\n#1a2b3c4d #1a2b3c4 #1a2b3c4d5", []],
  [`Fixes ${"(".repeat(300_000)}a`, []],
])("what closes an issue: %.40s", (message, expected) => {
  const references = extractClosingMentions(message).flatMap((mention) => mention.references);
  expect(
    references.map((reference) => (reference.type === "full" ? reference.id : reference.prefix)),
  ).toEqual(expected);
});

test("new commits close what their messages name, once, and none where it is uncertain which is meant", () => {
  const issues = [
    { id: one, status: "open" },
    { id: two, status: "open" },
    { id: other, status: "open" },
    { id: twin, status: "closed" },
    { id: draft, status: "draft" },
    { id: closed, status: "closed" },
  ].map((issue) => ({ ...issue, pubkey: "reporter" }));
  // The walk from merge stops at head, where the branch was, and at base, which was signed last.
  // What these two name is therefore not closed, although other is open and given by its full id.
  const commits = [
    commit("merge", "head inner", "Merge\n\nCloses #dddddddd"),
    commit("inner", "late early", "Merge branch"),
    commit("late", "base", "Fixes #1a2b3c4d"),
    commit("early", "base", "Fixes #1a2b3c4d and #1a2b3c4e, #99999999, #cccccccc"),
    commit("head", "elsewhere", `Fixes ${other}`),
    commit("base", "", `Fixes ${twin}`),
  ];
  const resolutions = findIssueResolutions({
    commits,
    newTipHash: "merge",
    branchHead: "head",
    signedHead: "base",
    issues,
  }).map(({ issue, phrase, sourceCommit, mergeCommit }) => [issue.id, phrase, sourceCommit, mergeCommit]);
  // Late is reached before early and so gets issue one, leaving two to early. Both came in through
  // inner, the merge farthest from the tip. The draft is closed by the tip's own message, so no
  // separate merge is given.
  expect(resolutions).toEqual([
    [draft, "Closes #dddddddd", "merge", undefined],
    [one, "Fixes #1a2b3c4d", "late", "inner"],
    [two, "Fixes #1a2b3c4d and #1a2b3c4e, #99999999, #cccccccc", "early", "inner"],
  ]);
});
