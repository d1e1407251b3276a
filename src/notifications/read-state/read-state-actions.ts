import type { NostrEvent } from "applesauce-core/helpers/event";
import { allMarkedUntil } from "../trusted-times";
import { eventsOfOthers, eventsOfThread, eventsWithIds } from "./events-of-others";
import { type Marks, withAllMarked, withMarks, withoutMarks } from "./marks";
import { applyNotificationChange, type NotificationSession } from "./notification-session";
import { withChangedMarks } from "./read-state";

// What people do to their notifications: to an item as a whole, by the key of its thread, or to some of its events.

type ChangeMarks = (marks: Marks) => Marks;
const leaveAsIs: ChangeMarks = (marks) => marks;

function change(session: NotificationSession, read: ChangeMarks, archived: ChangeMarks): void {
  applyNotificationChange(session, (state) => withChangedMarks(state, read, archived));
}

const read = (session: NotificationSession, events: readonly NostrEvent[]) =>
  change(session, (marks) => withMarks(marks, events), leaveAsIs);
const unread = (session: NotificationSession, events: readonly NostrEvent[]) =>
  change(session, (marks) => withoutMarks(marks, events), leaveAsIs);
/** What is archived needs no reading any more. */
const archive = (session: NotificationSession, events: readonly NostrEvent[]) =>
  change(
    session,
    (marks) => withMarks(marks, events),
    (marks) => withMarks(marks, events),
  );
const unarchive = (session: NotificationSession, events: readonly NostrEvent[]) =>
  change(session, leaveAsIs, (marks) => withoutMarks(marks, events));

/** Relays may still hold back younger ones, which somebody should get to see. */
const ALL_BEFORE_S = 10 * 86_400;

function markAll(session: NotificationSession): ChangeMarks {
  const shown = session.inbox$.value?.items.flatMap(({ events }) => events); // the rest stays new, as below
  const events = shown ?? eventsOfOthers(session.pubkey, session.repoCoords$.value);
  const until = allMarkedUntil(events, ALL_BEFORE_S);
  return (marks) => withAllMarked(marks, until, events);
}

type Change<Target> = (session: NotificationSession, target: Target) => void;

const toThread =
  (make: Change<readonly NostrEvent[]>): Change<string> =>
  (session, key) => {
    // Statuses may wait for their time, or for their item to be found: what nobody has seen stays new.
    const shown = session.inbox$.value?.items.find(({ rootId }) => rootId === key);
    make(session, shown?.events ?? eventsOfThread(session.pubkey, session.repoCoords$.value, key));
  };
const toEvents =
  (make: Change<readonly NostrEvent[]>): Change<readonly string[]> =>
  (session, ids) =>
    make(session, eventsWithIds(session.pubkey, ids));
const toEvent =
  (make: Change<readonly NostrEvent[]>): Change<string> =>
  (session, id) =>
    make(session, eventsWithIds(session.pubkey, [id]));

export const markAsRead = toThread(read);
export const markEventsAsRead = toEvents(read);
export const markEventAsRead = toEvent(read);
export const markAsUnread = toThread(unread);
export const markEventsAsUnread = toEvents(unread);
export const markAsArchived = toThread(archive);
export const markEventsAsArchived = toEvents(archive);
export const markEventAsArchived = toEvent(archive);
export const markAsUnarchived = toThread(unarchive);
export const markEventsAsUnarchived = toEvents(unarchive);
export const markEventAsUnarchived = toEvent(unarchive);

export function markAllAsRead(session: NotificationSession): void {
  change(session, markAll(session), leaveAsIs);
}

export function markAllAsArchived(session: NotificationSession): void {
  const mark = markAll(session);
  change(session, mark, mark);
}
