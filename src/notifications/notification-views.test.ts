/*
 * Checks which rows each view and grouping yields, in which order, and how the query is read from
 * and written to the address. Three items with interleaved times, by two people, serve most cases;
 * rows are boiled down to short texts for comparing.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { NotificationItem } from "./model/notification-items";
import {
  changeNotificationQuery,
  type NotificationListRow,
  notificationRows,
  readNotificationQuery,
} from "./notification-views";

const [BEN, CLEO] = ["b".repeat(64), "c".repeat(64)] as const;
const GARDEN = `30617:${"a".repeat(64)}:garden` as const;

const event = (id: string, kind: number, pubkey: string, created_at: number) =>
  sampleEvent({ id, kind, pubkey, created_at });

/** Of the events, given newest first, those named are unread and archived. */
function state(events: NostrEvent[], unread: string, archived: string) {
  // Ids are single letters, so a text serves as a set of them: "df" marks d and f, and its length
  // is their number. Unread ids are reversed to run oldest first.
  const ids = events.map(({ id }) => id);
  return {
    events,
    unread: unread !== "",
    archived: archived.length === events.length,
    unreadEventIds: ids.filter((id) => unread.includes(id)).reverse(),
    archivedEventIds: ids.filter((id) => archived.includes(id)),
    latestActivity: events[0]?.created_at ?? 0,
  };
}
/**
 * In the items below, d is both unread and archived: it must show among the archived and be
 * missing from inbox and unread.
 */
const thread = [event("d", 1111, BEN, 90), event("e", 1111, CLEO, 50), event("f", 1621, BEN, 40)];
const stars = [event("s", 7, CLEO, 80), event("t", 7, BEN, 20)];
const zaps = [event("y", 9735, CLEO, 70), event("z", 9735, BEN, 10)];
const items: NotificationItem[] = [
  { kind: "thread", rootId: "thread", ...state(thread, "df", "d") },
  { kind: "repo-star", rootId: "stars", repoCoord: GARDEN, ...state(stars, "", "") },
  { kind: "repo-zap", rootId: "zaps", repoCoord: GARDEN, totalSats: 3, ...state(zaps, "z", "") },
];

function brief(row: NotificationListRow): string {
  if (row.type === "activity") return row.event.id;
  if (row.type === "item") return `${row.item.kind}:${row.item.events.map(({ id }) => id).join("")}`;
  // Reads as person, events, unread events and number of items. With nothing unread, two spaces
  // meet.
  const { eventIds, unreadEventIds, rootCount } = row.group;
  return `${row.group.pubkey[0]}:${eventIds.join("")} ${unreadEventIds.join("")} in ${rootCount}`;
}

// By user, Ben has z at 10, t at 20, f at 40 and d at 90, hence "ztfd"; his 90 puts him before
// Cleo's 80. By activity, the two stars stay one row while the zaps are parted.
it.each([
  ["inbox", "root", ["thread:ef", "repo-star:st", "repo-zap:yz"]],
  ["unread", "root", ["thread:f", "repo-zap:z"]],
  ["archived", "root", ["thread:d"]],
  ["all", "user", ["b:ztfd zfd in 3", "c:eys  in 3"]],
  ["unread", "user", ["b:zf zf in 2"]],
  ["inbox", "activity", ["repo-star:st", "repo-zap:y", "e", "f", "repo-zap:z"]],
] as const)("shows in %s, by %s, what belongs there", (view, group, expected) => {
  expect(notificationRows(items, { view, group }).map(brief)).toEqual(expected);
});

it("keeps nobody at the top for something dated years ahead", () => {
  // The time 4e9 lies decades ahead. Ben must still come after Cleo, whose event is at 60.
  const events = [event("future", 1111, BEN, 4e9), event("new", 1111, CLEO, 60), event("old", 1111, BEN, 50)];
  const item: NotificationItem = { kind: "thread", rootId: "thread", ...state(events, "", "") };
  const groups = notificationRows([item], { view: "all", group: "user" });
  expect(groups.map(({ key }) => key)).toEqual([CLEO, BEN]);
});

it("keeps how somebody looks at the inbox in the address, in as few words as it takes", () => {
  const start = new URLSearchParams("view=foo&group=bar&page=1.5&other=x");
  expect(readNotificationQuery(start)).toEqual({ view: "inbox", group: "root", page: 1 });
  // The unknown grouping reads as the default and so disappears, while the foreign parameter
  // stays.
  const changed = changeNotificationQuery(start, { view: "unread", page: 3 });
  expect(String(changed)).toBe("view=unread&page=3&other=x");
  expect(String(changeNotificationQuery(changed, { view: "inbox", page: 1 }))).toBe("other=x");
});
