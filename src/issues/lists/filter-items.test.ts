/*
 * Lays a few filters at a time over four fixed items and compares what filterItems gives back.
 * Each outcome is written as one line: the accepted ids, a bar, the unconfirmed ids and, if there
 * are some, the number outside the filters. The order of the ids counts as much as their presence,
 * so ranking is tested along with filtering.
 */
import { expect, test } from "vitest";
import { A, announcement, B, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { filterItems, type ItemFilters } from "./filter-items";

const repo = repositoryOf(A, announcement(A, "M A"));

/**
 * The id is filled up to 64 characters; its first three tell the items apart in the expected
 * lines. Given fields are spread last and win over the defaults.
 */
function item(id: string, fields: Partial<ItemSummary> = {}): ItemSummary {
  return {
    id: id.padEnd(64, "0"),
    pubkey: A,
    event: sampleEvent({ kind: 1621 }),
    originalSubject: "",
    currentSubject: "",
    content: "",
    createdAt: 0,
    lastActivityAt: 0,
    status: "open",
    labels: [],
    repoCoords: [`30617:${A}:docs`],
    commentCount: 0,
    participants: [],
    zapTotal: 0,
    validStatusEventIds: [],
    subjectRenames: [],
    ...fields,
  };
}

/**
 * Only dd4 is sent to B's repository, hence its place behind the bar. ab2 was active last (9) but
 * has the word menu in its text alone, so a search puts it behind aa1 (3) and cc3 (0).
 */
const items = [
  item("aa1", { currentSubject: "Café menu is empty", lastActivityAt: 3 }),
  item("ab2", { currentSubject: "Crash", content: "after the menu closes", lastActivityAt: 9 }),
  item("cc3", { currentSubject: "Menu forgets its place", status: "closed", labels: ["bug"], pubkey: B }),
  item("dd4", { currentSubject: "Elsewhere", repoCoords: [`30617:${B}:docs`], labels: ["bug"] }),
];

const none: ItemFilters = { statusFilter: [], labelFilter: [], searchQuery: "", typeFilter: [] };

test("what a list shows", () => {
  const cases: [name: string, Partial<ItemFilters>, expected: string][] = [
    ["everything, the most recently active first", {}, "ab2 aa1 cc3 | dd4"],
    ["by status", { statusFilter: ["open"] }, "ab2 aa1 | dd4"],
    ["by label", { labelFilter: ["bug", "other"] }, "cc3 | dd4"],
    ["titles before texts, without accents", { searchQuery: "MENU" }, "aa1 cc3 ab2 | "],
    ["every word", { searchQuery: "cafe menu" }, "aa1 | "],
    ["mistyped", { searchQuery: "its forgetts mneu" }, "cc3 | "],
    [
      "by number, whatever the filters say",
      { searchQuery: "#cc3", statusFilter: ["open"] },
      "cc3 |  1 outside",
    ],
    ["by author", { searchQuery: `nostr:${B}` }, "cc3 | "],
  ];
  for (const [name, filters, expected] of cases) {
    const { accepted, unconfirmed, outsideFilters } = filterItems(
      items,
      repo,
      { ...none, ...filters },
      "activity-desc",
    );
    const ids = (list: readonly ItemSummary[]) => list.map(({ id }) => id.slice(0, 3)).join(" ");
    // The count brings its own space, which makes two after the bar when no id is unconfirmed.
    const shown = `${ids(accepted)} | ${ids(unconfirmed)}${outsideFilters ? ` ${outsideFilters} outside` : ""}`;
    // A soft expectation lets the remaining cases run after one has failed.
    expect.soft(shown, name).toBe(expected);
  }
});
