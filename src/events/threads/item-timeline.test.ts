/*
 * Checks which entries the timeline of an item contains and in what order. Comments, status and
 * label events, zaps and patch versions are passed in as separate lists, and the result must be
 * one sequence by time. Most expectations compare short lines of text made from the entries, so a
 * failure shows the whole story at once.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { generateSecretKey } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { sampleZapReceipt } from "@/events/discussion/sample-zap";
import { sampleEvent } from "@/events/sample-event";
import { buildItemTimeline, type ItemTimelineEntry } from "./item-timeline";

const [author, stranger] = ["a".repeat(64), "c".repeat(64)];
const root = (kind: number) =>
  sampleEvent({
    kind,
    pubkey: author,
    created_at: 100,
    tags: [
      ["subject", "First"],
      ["description", "First"],
    ],
  });
/**
 * The content names the date of its target, so the expected lines show which version a comment was
 * made on.
 */
const comment = (target: NostrEvent, created_at: number) =>
  sampleEvent({
    kind: 1111,
    created_at,
    content: `on ${target.created_at}`,
    tags: [
      ["E", target.id],
      ["e", target.id],
    ],
  });
/**
 * One line for an entry: time, type, and what matters for that type. The last part appears only on
 * entries that have `authorised`.
 */
const labels = (entry: ItemTimelineEntry) =>
  `${entry.ts} ${entry.type}` +
  (entry.type === "rename" ? ` ${entry.oldSubject}→${entry.newSubject}` : "") +
  (entry.type === "thread" ? ` ${entry.node.event.content}` : "") +
  ("authorised" in entry ? ` ${entry.authorised}` : "");

it("tells the story of an issue in order", () => {
  const issue = root(1621);
  const on = (kind: number, created_at: number, pubkey: string, tags: string[][] = []) =>
    sampleEvent({ kind, created_at, pubkey, tags: [["e", issue.id], ...tags] });
  // The renames are passed out of order, yet each must show the title it replaced. The one dated
  // far ahead is left out. The event at 300 sets a title and a label and so yields two entries,
  // and the stranger's status is shown, but as not authorised.
  const entries = buildItemTimeline({
    rootEvent: issue,
    comments: [comment(issue, 200)],
    essentials: [
      on(1985, 400, author, [["l", "Third", "#subject"]]),
      on(1985, 4_000_000_000, author, [["l", "Title for good", "#subject"]]),
      on(1985, 300, author, [
        ["l", "Second", "#subject"],
        ["l", "bug", "#t"],
      ]),
      on(1631, 200, author),
      on(1632, 500, stranger),
    ],
    zaps: [],
    judge: judgeOf(),
  });
  expect(entries.map(labels)).toEqual([
    "200 status true",
    "200 thread on 100",
    "300 rename First→Second",
    "300 label true",
    "400 rename Second→Third",
    "500 status false",
  ]);
});

it("shows zaps that say or give something", () => {
  const issue = root(1621);
  const sender = generateSecretKey();
  // Either the amount or the message can earn a place: 499 sats with 18 characters is dropped, 19
  // characters are enough, and so are 500 sats without a message.
  const zaps = [
    { millisats: 499_000, message: "x".repeat(18) },
    { millisats: 499_000, message: "x".repeat(19) },
    { millisats: 500_000 },
  ].map((zap) => sampleZapReceipt({ sender, target: issue, ...zap }));
  const entries = buildItemTimeline({
    rootEvent: issue,
    comments: [],
    essentials: [],
    zaps,
    judge: judgeOf(),
  });
  // An entry of another type would become false here and fail the comparison.
  expect(entries.map((entry) => entry.type === "zap" && entry.event)).toEqual(zaps.slice(1));
});

it("puts comments on each version of a patch beside that version", () => {
  // The versions date from 100 and 300, so the first version's comment at 200 falls between them.
  // At 300 a version and a comment on it coincide, and the version has to come first.
  const [first, second] = [root(1617), { ...root(1617), created_at: 300 }];
  const entries = buildItemTimeline({
    rootEvent: first,
    comments: [comment(first, 200), comment(second, 300), comment(second, 400)],
    essentials: [],
    zaps: [],
    judge: judgeOf(),
    revisions: [first, second].map((patch) => ({ createdAt: patch.created_at, events: [patch] })),
  });
  expect(entries.map(labels)).toEqual([
    "100 revision",
    "200 thread on 100",
    "300 revision",
    "300 thread on 300",
    "400 thread on 300",
  ]);
});
