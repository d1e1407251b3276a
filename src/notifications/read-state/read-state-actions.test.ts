// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { setTimeout } from "node:timers/promises";
import { afterEach, expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import {
  acquireNotificationSession,
  type NotificationSession,
  releaseNotificationSession,
} from "./notification-session";
import { isNotificationArchived, isNotificationRead } from "./read-state";
import {
  markAllAsArchived,
  markAllAsRead,
  markAsArchived,
  markAsRead,
  markAsUnarchived,
  markAsUnread,
  markEventAsRead,
} from "./read-state-actions";

const DAY = 86_400;
const [ada, ben] = [person("ada"), person("ben")];
/**
 * A negative count gives a time still to come: ago(-5) lies five days ahead.
 */
const ago = (days: number) => unixNow() - days * DAY;
/**
 * Ada is named in the p tag even of issues she signs herself, so the author alone tells her own
 * from those of others.
 */
const issueOf = (author: typeof ada, days: number) =>
  author.sign({ kind: 1621, content: `${days}`, created_at: ago(days), tags: [["p", ada.pubkey]] });

for (const relays of [extraRelaysSetting, gitIndexRelaysSetting]) relays.next([]);

// The tests share one pubkey, so a session has to go before the next is acquired. The wait gives
// timers and promises that are already due a turn before the next test writes its own state.
afterEach(async () => {
  releaseNotificationSession(ada.pubkey);
  await setTimeout();
});

/**
 * Storage and store are filled before the session is acquired, so that it can start from them.
 * Fields that `state` leaves out stay zero or empty.
 */
function sessionWith(state: object, ...events: ReturnType<typeof issueOf>[]): NotificationSession {
  localStorage.setItem(
    `notifications_state:${ada.pubkey}`,
    JSON.stringify({ rb: 0, ri: [], ab: 0, ai: [], ...state }),
  );
  for (const event of events) eventStore.add(event);
  return acquireNotificationSession(ada.pubkey);
}

const isRead = ({ readState$: { value } }: NotificationSession, event: ReturnType<typeof issueOf>) =>
  isNotificationRead(event, value, new Set(value.ri));
const isArchived = ({ readState$: { value } }: NotificationSession, event: ReturnType<typeof issueOf>) =>
  isNotificationArchived(event, value, new Set(value.ai));

it("marks a thread, and takes that back for this thread alone", () => {
  const [older, newer] = [issueOf(ben, 6), issueOf(ben, 5)];
  // Both issues lie before the bounds of four days ago, so they start as read and archived without
  // being named.
  const session = sessionWith({ rb: ago(4), ab: ago(4) }, older, newer);
  markAsUnread(session, older.id);
  markAsUnarchived(session, older.id);
  expect([older, newer].map((event) => isRead(session, event))).toEqual([false, true]);
  expect([older, newer].map((event) => isArchived(session, event))).toEqual([false, true]);
  // Archiving alone has to bring back both marks, since it adds the events on either side.
  markAsArchived(session, older.id);
  expect([isRead(session, older), isArchived(session, older)]).toEqual([true, true]);
});

it("marks only what the inbox shows: a status waits for its time, or for its item to be found", async () => {
  const issue = issueOf(ben, 3);
  const tags = [
    ["e", issue.id, "", "root"],
    ["p", ada.pubkey],
  ];
  const closing = ben.sign({ kind: 1632, created_at: ago(-5), tags });
  const session = sessionWith({}, issue, closing);
  const isShown = () => session.inbox$.value?.items.some(({ rootId }) => rootId === issue.id);
  // While the inbox has no such item, marking falls back on the events of the thread, and the
  // status might be marked with them.
  await expect.poll(isShown).toBe(true);
  markAsRead(session, issue.id);
  expect([issue, closing].map((event) => isRead(session, event))).toEqual([true, false]);
  markAllAsRead(session);
  expect(isRead(session, closing)).toBe(false);
});

it("changes nothing about what is read already, or one's own", () => {
  const [own, known] = [issueOf(ada, 1), issueOf(ben, 2)];
  const session = sessionWith({ ri: [known.id] }, own, known);
  // Compared by identity below: an action without effect has to leave the very same object.
  const before = session.readState$.value;
  markAsRead(session, known.id);
  markEventAsRead(session, own.id);
  expect(session.readState$.value).toBe(before);
});

// A comment that was read on another device, and isn't loaded here, would turn unread.
it("never goes back behind what is read and archived already", () => {
  // Just the two bounds are compared below: the lists may gain the issue of one day ago.
  const known = { rb: ago(3), ab: ago(3) };
  const session = sessionWith(known, issueOf(ben, 1));
  markAllAsRead(session);
  markAllAsArchived(session);
  expect(session.readState$.value).toMatchObject(known);
});
