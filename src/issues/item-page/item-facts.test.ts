/*
 * Pins down who may do what to an item, where actions on it are sent, who is suggested for
 * mentions, and how its timeline and label origins are worked out. The repositories built at the
 * top are shared by the cases that follow and differ in members and privacy. The rights table runs
 * each visitor through `itemRights` and compares the granted names as one string. The remaining
 * cases feed small hand-made items to the other helpers and compare whole results, so order counts
 * as well as content.
 */
import { expect, it } from "vitest";
import {
  A as ADA,
  announcement,
  B as BEN,
  C as CLEO,
  D as DORA,
  E as EVE,
  repositoryOf,
} from "@/events/authority/test-announcements";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import type { ItemTimelineEntry } from "@/events/threads/item-timeline";
import { unixNow } from "@/lib/newest-first";
import { itemDestinations, itemRights, labelEventMap, mergeMentions, peopleNearItem } from "./item-facts";

/**
 * The labels stand on the entry alone, not in the event's tags, since `labelEventMap` reads them
 * from there. `authorised` defaults to true, so a case must ask for a label that doesn't count.
 */
function labelled(labels: string[], authorised = true): ItemTimelineEntry & { type: "label" } {
  const event = sampleEvent({ kind: 1985 });
  return { type: "label", event, labels, authorised, ts: event.created_at };
}

/** Maintained by Ben alone. */
const GARDEN = repositoryOf(BEN, announcement(BEN, ""));
const SECRET = repositoryOf(BEN, announcement(BEN, "private true"));
/** This device's clock is a minute slow: to it, the issue was opened, and Cleo's time ended before that, in the future. */
const opened = unixNow() + 60;
/**
 * With a device clock at 1000, the issue opens at 1060 and Cleo's time ends at 1030. By the clock
 * alone she would still be a moderator, so her row passes only if the item's own time is weighed
 * too.
 */
const TEAM = repositoryOf(
  BEN,
  announcement(BEN, `M B | o C 100 ${opened - 30} | o D | m E 100 200 | m A`),
  announcement(CLEO, "M B | o C"),
  announcement(DORA, "M B | o D"),
  announcement(EVE, "M B | m E"),
  announcement(ADA, "M B | m A | m E"),
);

it.each([
  ["a moderator", DORA, "open", TEAM, "isAuthorised canSetStatus canAnnotate"],
  ["a moderator who left before it was opened", CLEO, "open", TEAM, "none"],
  ["a maintainer whom only a colleague still lists", EVE, "open", TEAM, "canSayMerged"],
  ["a stranger", CLEO, "open", GARDEN, "none"],
  ["nobody", undefined, "open", GARDEN, "none"],
  ["a maintainer", BEN, "open", GARDEN, "isAuthorised canSetStatus canSayMerged canAnnotate"],
  ["a maintainer, of what is deleted", BEN, "deleted", GARDEN, "isAuthorised canSayMerged"],
  // Their relays take no labels and notes: what can never work isn't offered.
  ["a maintainer of a private repository", BEN, "open", SECRET, "isAuthorised canSetStatus canSayMerged"],
  ["its author", ADA, "open", GARDEN, "isAuthorised canSetStatus canAnnotate"],
  ["its author in a private repository", ADA, "open", SECRET, "isAuthorised canSetStatus"],
] as const)("tells what may be done by %s", (_, visitor, status, repository, expected) => {
  // Ada writes the item in every row, which is what makes her "its author" where she is the
  // visitor.
  const event = sampleEvent({ kind: 1621, pubkey: ADA, created_at: opened });
  const rights = itemRights({ event, status, repository }, visitor);
  // Keeps the names of the rights that are true, in the order in which `itemRights` lists them.
  // The expected strings must follow that order, or they fail with the right set of names.
  const given = Object.entries(rights).flatMap(([right, has]) => (has ? [right] : []));
  expect(given.join(" ") || "none").toBe(expected);
});

it("sends to all members' copies of the repository, or else to where the item was sent", () => {
  // Cleo is no member of GARDEN, so the first result shows that members' copies replace the
  // coordinates the item was sent to and aren't added to them.
  const repoCoords = [repoCoordinate(CLEO, "docs")];
  expect(itemDestinations({ repoCoords, repository: GARDEN })).toEqual([`30617:${BEN}:docs`]);
  expect(itemDestinations({ repoCoords, repository: undefined })).toEqual(repoCoords);
});

it("names the author first, then who takes part, then the other members", () => {
  // Cleo is both author and participant: Cleo, Cleo, Ada, Ben comes down to Cleo, Ada, Ben, as a
  // repeated key keeps its first place.
  const item = { pubkey: CLEO, participants: [CLEO, ADA], repository: GARDEN };
  expect(peopleNearItem(item)).toEqual([CLEO, ADA, BEN]);
});

it("lists mentions between the entries by time, after what happened in the same second", () => {
  const at = (ts: number) => ({ ...labelled(["x"]), ts });
  const mention = (created_at: number) => sampleEvent({ kind: 1111, created_at });
  // The mention at 20 ties with the label at 20. The sort is stable and mentions are appended
  // after the entries, so the label stays ahead.
  const merged = mergeMentions([at(10), at(20), at(30)], [mention(5), mention(20)]);
  expect(merged.map(({ type, ts }) => `${type} ${ts}`)).toEqual([
    "mention 5",
    "label 10",
    "label 20",
    "mention 20",
    "label 30",
  ]);
});

it("takes a label back from the oldest event that counts, but never what the item was written with", () => {
  const proposal = labelled(["bug"], false);
  const first = labelled(["bug", "written"]);
  const later = labelled(["bug", "late"]);
  const event = sampleEvent({ kind: 1621, tags: [["t", "written"]] });
  // The proposal comes first but isn't authorised, so "bug" falls to the next event, and the later
  // "bug" doesn't replace it. "written" gets no origin, being a tag of the item itself, yet it
  // stays in `eventLabels`, which holds all that the event gave.
  const origins = labelEventMap({ event, timelineNodes: [proposal, first, later] });
  expect([...origins].map(([label, origin]) => [label, origin.event.id, origin.eventLabels])).toEqual([
    ["bug", first.event.id, ["bug", "written"]],
    ["late", later.event.id, ["bug", "late"]],
  ]);
});
