/*
 * Checks what is counted for an issue or pull request: status, title, labels, comments, people,
 * zaps and cover notes. Events by the author, a maintainer and a stranger go into the summaries
 * together with a judge, which decides whose word counts. Many cases hang on dates and on ids
 * within one second, so both are set by hand where they matter. The issue is dated 100, and most
 * events about it come later.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { generateSecretKey } from "nostr-tools/pure";
import { describe, expect, it } from "vitest";
import { A, announcement, B, repositoryOf } from "@/events/authority/test-announcements";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { sampleZapReceipt } from "@/events/discussion/sample-zap";
import { sampleEvent } from "@/events/sample-event";
import {
  buildSubjectRenames,
  getCoverNotes,
  summarizeItem,
  summarizeItems,
  summarizePatchPrItems,
} from "./current-item-state";

const [author, maintainer, stranger] = ["a".repeat(64), "b".repeat(64), "c".repeat(64)];
const issue = sampleEvent({
  kind: 1621,
  pubkey: author,
  created_at: 100,
  tags: [
    ["subject", "First"],
    ["t", "own"],
  ],
});

/**
 * Without an id the spread adds nothing, and sampleEvent is left to supply one. Tests that depend
 * on a tie pass their own.
 */
const on = (kind: number, created_at: number, pubkey = author, tags: string[][] = [], id?: string) =>
  sampleEvent({ kind, created_at, pubkey, tags: [["e", issue.id, "", "root"], ...tags], ...(id && { id }) });
const comment = (created_at: number, pubkey: string) =>
  sampleEvent({
    kind: 1111,
    created_at,
    pubkey,
    tags: [
      ["E", issue.id],
      ["K", "1621"],
    ],
  });
/**
 * Accepts the maintainer besides the author of the item, but not the stranger.
 */
const ofMaintainer = judgeOf(repositoryOf(maintainer, announcement(maintainer, "M B")));
const summary = (essentials: NostrEvent[], judge = ofMaintainer) =>
  summarizeItem(issue, essentials, [], [], judge);

describe("status", () => {
  // Both are dated 200, so only the ids can decide: the smaller one, 1…, wins and closes the
  // issue. Two rows pass them in either order, because the result mustn't depend on which arrives
  // first.
  const one = on(1632, 200, author, [], "1".repeat(64));
  const two = on(1631, 200, maintainer, [], "2".repeat(64));
  // The kinds stand for open (1630), resolved (1631) and closed (1632), while 5 asks for deletion.
  // An issue without a status that counts is open, so "open" in a row means that the event was
  // ignored.
  it.each([
    ["newest of author and maintainer", [on(1631, 200, maintainer), on(1632, 150)], "resolved"],
    ["one with the smaller id in one second", [two, one], "closed"],
    ["same one, whichever is read first", [one, two], "closed"],
    ["not a stranger's", [on(1632, 150), on(1630, 200, stranger)], "closed"],
    [
      "not that of another item",
      [sampleEvent({ kind: 1632, pubkey: author, tags: [["e", "0".repeat(64)]] })],
      "open",
    ],
    ["deleted by the author", [on(5, 200), on(1632, 150)], "deleted"],
    ["not one from the future", [on(1632, 150, maintainer), on(1630, 4_000_000_000)], "closed"],
    ["not deleted by a maintainer", [on(5, 200, maintainer)], "open"],
    [
      "deleted together with others",
      [
        sampleEvent({
          kind: 5,
          pubkey: author,
          tags: [
            ["e", "0".repeat(64)],
            ["e", issue.id],
          ],
        }),
      ],
      "deleted",
    ],
  ])("is the %s", (_, essentials, status) => {
    expect(summary(essentials).status).toBe(status);
  });

  it("counts nobody but the author as long as the repository isn't known", () => {
    // The maintainer's status has no effect without a repository to vouch for it, but the author's
    // own does.
    expect(summary([on(1631, 200, maintainer)], judgeOf()).status).toBe("open");
    expect(summary([on(1631, 200)], judgeOf()).status).toBe("resolved");
  });

  it("judges by the time of writing", () => {
    const judge = judgeOf(repositoryOf(A, announcement(A, "M A | m B 300"), announcement(B, "m B | m A")));
    // The same status by the same person is refused at 200 and accepted at 400, so the judge goes
    // by the date of the event.
    expect(summary([on(1632, 200, maintainer)], judge).status).toBe("open");
    expect(summary([on(1632, 400, maintainer)], judge).status).toBe("closed");
  });

  it("takes nothing from former members that they date back to before the item", () => {
    const team = repositoryOf(A, announcement(A, "M A | m B 20 90"), announcement(B, "m B | m A"));
    // The status is dated 50, while the issue was written at 100.
    expect(summary([on(1631, 50, maintainer)], judgeOf(team)).status).toBe("open");
  });
});

it("takes the newest title and the labels of those who may set them", () => {
  const rename = (value: string, at: number, id: string, pubkey = author) =>
    on(1985, at, pubkey, [["l", value, "#subject"]], id);
  // Third and Second share a second, and the larger id, f…, is sorted last and gives the title.
  // The stranger's rename is newer but refused, and it doesn't count as activity either: the last
  // is the label at 250. The empty label is dropped.
  const essentials = [
    rename("Third", 200, "f".repeat(64)),
    rename("Second", 200, "e".repeat(64)),
    rename("Spam", 300, "d".repeat(64), stranger),
    on(1985, 250, maintainer, [
      ["l", "ui", "#t"],
      ["l", "bug", "#t"],
      ["l", "", "#t"],
    ]),
  ];
  const result = summary(essentials);
  expect(result).toMatchObject({
    originalSubject: "First",
    currentSubject: "Third",
    labels: ["bug", "own", "ui"],
    lastActivityAt: 250,
  });
  // Only the event of Third is passed. Second is left out, so Third appears to replace First
  // directly.
  expect(
    buildSubjectRenames("First", result.subjectRenames, essentials.slice(0, 1)).map((r) => [
      r.oldSubject,
      r.newSubject,
    ]),
  ).toEqual([["First", "Third"]]);
});

it("gives both issues the title and labels that name both", () => {
  const other = { ...issue, id: "e".repeat(64) };
  const tags = [
    ["e", other.id],
    ["l", "Both", "#subject"],
    ["l", "bug", "#t"],
  ];
  // One label event with two e tags has to count in full for each issue it names.
  const both = sampleEvent({ kind: 1985, pubkey: author, tags: [["e", issue.id], ...tags] });
  const summaries = summarizeItems([issue, other], [both], [], [], judgeOf());
  expect(summaries.map(({ currentSubject, labels }) => [currentSubject, ...labels])).toEqual([
    ["Both", "bug", "own"],
    ["Both", "bug", "own"],
  ]);
});

it("counts comments, people and zaps of each item, most recently active first", () => {
  const other = sampleEvent({ kind: 1621, created_at: 400 });
  const sender = generateSecretKey();
  // The sum is 2300 millisats, which makes 2 whole sats. Rounding each zap down first would give
  // 0.
  const zaps = [700, 900, 700].map((millisats) => sampleZapReceipt({ sender, target: issue, millisats }));
  // The event of kind 1 names the issue but isn't a comment, so the count stays at 3. The comment
  // at 450 lifts the issue above the other one, written at 400. The author leads the participants
  // although a stranger's comment is read first.
  const comments = [
    comment(450, stranger),
    comment(300, stranger),
    comment(200, author),
    sampleEvent({ kind: 1, tags: [["E", issue.id]] }),
  ];
  const summaries = summarizeItems([other, issue], [], comments, zaps, judgeOf());
  expect(summaries.map((s) => s.id)).toEqual([issue.id, other.id]);
  expect(summaries[0]).toMatchObject({
    commentCount: 3,
    participants: [author, stranger],
    zapTotal: 2,
    lastActivityAt: 450,
  });
  expect(summaries[1]).toMatchObject({ commentCount: 0, participants: [other.pubkey], zapTotal: 0 });
});

it("goes by the updates of a pull request that count", () => {
  const pr = sampleEvent({ kind: 1618, created_at: 100, pubkey: author, tags: [["b", "main"]] });
  const update = (created_at: number, pubkey: string) =>
    sampleEvent({ kind: 1619, created_at, pubkey, tags: [["E", pr.id]] });
  // The stranger's update at 900 is refused and mustn't move the last activity past 200.
  const updates = [update(200, author), update(900, stranger)];
  const [listed] = summarizePatchPrItems([pr], [], [], [], ofMaintainer, updates);
  expect(listed).toMatchObject({ lastActivityAt: 200, itemType: "pr", targetBranch: "main" });
});

it("orders cover notes newest first, then by the larger id", () => {
  // The dates are 300 for d and 200 for f and e, so d leads and the ids order the other two.
  const notes = ["d", "f", "e"].map((c, i) => on(1624, i === 0 ? 300 : 200, author, [], c.repeat(64)));
  const found = getCoverNotes(issue, [...notes, on(1624, 400, stranger)], ofMaintainer);
  expect(found.map((note) => note.id[0])).toEqual(["d", "f", "e"]);
});
