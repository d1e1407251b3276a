/*
 * Checks the words, amounts and addresses that notifications are given, with sample events of bare
 * kind numbers. The in-memory IndexedDB is imported first, so that it is in place before the
 * modules after it are loaded.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { generateSecretKey } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { sampleZapReceipt } from "@/events/discussion/sample-zap";
import { sampleEvent } from "@/events/sample-event";
import type { ThreadNotification } from "./model/notification-items";
import {
  notificationActivitySummary,
  notificationLink,
  notificationTitle,
  satsText,
} from "./notification-texts";

const rootId = "abcdef12".padEnd(64, "0");

/**
 * Everything is unread unless ids are given; an empty list makes a thread that was read.
 */
function thread(events: NostrEvent[], unreadEventIds = events.map(({ id }) => id)): ThreadNotification {
  return {
    kind: "thread",
    rootId,
    events,
    unread: unreadEventIds.length > 0,
    archived: false,
    archivedEventIds: [],
    latestActivity: 0,
    unreadEventIds,
  };
}
const event = (kind: number, content = "", ...tags: string[][]) => sampleEvent({ kind, content, tags });

// The first case puts a right-to-left override before the title, which must vanish. The emoji
// takes two UTF-16 units, the 80th and 81st, so a plain cut at 80 would split it.
it.each<[string, NostrEvent | undefined, string | undefined]>([
  ["its subject", event(1621, "Text", ["subject", "\u202eRain"]), "Rain"],
  [
    "the first line of a description",
    event(1621, "\nText", ["subject", ""], ["description", "Hail\nmore"]),
    "Hail",
  ],
  ["the beginning of a long text", event(1618, "x".repeat(100)), "x".repeat(80)],
  ["no half of an emoji", event(1618, `${"x".repeat(79)}🌧`), "x".repeat(79)],
  ["the title of a patch", event(1617, "Subject: [PATCH 1/2] Mend the roof\n\nText"), "Mend the roof"],
  ["nothing, when nothing names it", event(1621, "\nText"), undefined],
  ["the title of one of its events, without a root", undefined, "Later"],
])("calls a thread by %s", (_, root, title) => {
  // Without a root, the comment is passed over, as its kind has no title, and the next event gives
  // "Later".
  const later = root ? [] : [event(1111, "No title"), event(1618, "", ["subject", "Later"])];
  expect(notificationTitle(root, thread(later))).toBe(title);
});

it("says what is new in a thread, as far as it is unread and was done by somebody who may", () => {
  const zap = sampleZapReceipt({
    sender: generateSecretKey(),
    target: { id: rootId, pubkey: "a".repeat(64) },
    millisats: 2_100_000,
  });
  const [closing, merging] = [event(1632), event(1631)];
  // The merge is unread too, but only the closing is listed as valid below, so the merge must not
  // show. Kinds 1111 and 1622 make the "2 unread".
  const events = [merging, closing, event(1111), event(1622), event(1624), zap];
  expect(notificationActivitySummary(thread(events), "issue", [closing.id])).toEqual({
    unreadText: "closed · 2 unread · 1 cover note updated · 2.1k zapped",
    hasMerge: false,
    hasClosed: true,
  });
  // Holds both an update and the pull request itself: the latter decides the purpose.
  const merged = [merging, event(1619), event(1618)];
  expect(notificationActivitySummary(thread(merged), "pr", [merging.id])).toEqual({
    purpose: "new PR",
    unreadText: "merged · new revision",
    hasMerge: true,
    hasClosed: false,
  });
  expect(notificationActivitySummary(thread([merging]), "issue", [merging.id]).unreadText).toBe("resolved");
  // Nothing is unread here, yet the purpose stays.
  expect(notificationActivitySummary(thread([event(1619)], []), "pr").purpose).toBe("new commits pushed");
});

it("leads to the oldest of what is unread", () => {
  const [path, rest] = notificationLink(thread([]), ["1".repeat(64), "2".repeat(64)]).split("?");
  expect(path).toBe(notificationLink(thread([]), []));
  expect(rest).toBe(`unread=${"1".repeat(15)}%2C${"2".repeat(15)}#${"1".repeat(15)}`);
  // Of 2000 ids 100 are named: 1500 characters, and 99 encoded commas of three each.
  const ofBusyThread = notificationLink(thread([]), Array(2000).fill("1".repeat(64)));
  expect(ofBusyThread.length).toBeLessThan(4000); // servers refuse longer ones
});

it("writes amounts in few characters", () => {
  // 999,999 must be rounded down, or it would read 1000k.
  expect([999, 1000, 12_345, 999_999, 2_500_000, 3_000_000].map(satsText)).toEqual([
    "999",
    "1k",
    "12.3k",
    "999.9k",
    "2.5M",
    "3M",
  ]);
});
