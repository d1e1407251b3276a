/*
 * Reads the inbox's query from its address, writes it back, and turns notification items into the
 * rows of the list. Rows are made in two steps: the view decides which events of an item count,
 * then the function chosen by the grouping folds them into rows by item, person or event. Text
 * from the address that fits no known choice falls back to a default. The rows come back for all
 * pages, so cutting out the page of the query is left to the caller.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { groupBy } from "@/lib/group-by";
import { notificationActor } from "./model/notification-events";
import {
  byLatestActivity,
  type NotificationItem,
  narrowNotificationItem,
  type ThreadNotification,
} from "./model/notification-items";
import { lastActivity } from "./trusted-times";

// What the inbox shows of all notifications, by the view, the grouping and the page that its address names.

export const NOTIFICATION_VIEWS = ["inbox", "unread", "archived", "all"] as const;
/**
 * Derived from the list, so a view added there widens the type, and records keyed by it must
 * follow.
 */
export type NotificationView = (typeof NOTIFICATION_VIEWS)[number];

export const NOTIFICATION_GROUPINGS = ["root", "user", "activity"] as const;
export type NotificationGrouping = (typeof NOTIFICATION_GROUPINGS)[number];

export interface NotificationQuery {
  view: NotificationView;
  group: NotificationGrouping;
  page: number;
}

/**
 * These values are also what a missing parameter means, so changing one changes what existing
 * short addresses show.
 */
const DEFAULT_QUERY: NotificationQuery = { view: "inbox", group: "root", page: 1 };

export function parseNotificationView(text: string | null): NotificationView {
  return NOTIFICATION_VIEWS.find((view) => view === text) ?? DEFAULT_QUERY.view;
}

export function parseNotificationGroup(text: string | null): NotificationGrouping {
  return NOTIFICATION_GROUPINGS.find((grouping) => grouping === text) ?? DEFAULT_QUERY.group;
}

function parseNotificationPage(text: string | null): number {
  // A missing or empty parameter becomes 0 and "x" becomes NaN; like 1.5 and -2 they give page 1.
  // There is no upper bound, as the number of rows isn't known here.
  const page = Number(text);
  return Number.isSafeInteger(page) && page > 0 ? page : DEFAULT_QUERY.page;
}

export function readNotificationQuery(search: URLSearchParams): NotificationQuery {
  return {
    view: parseNotificationView(search.get("view")),
    group: parseNotificationGroup(search.get("group")),
    page: parseNotificationPage(search.get("page")),
  };
}

/** The query with some of it changed: defaults aren't written, and what belongs to others stays. */
export function changeNotificationQuery(
  search: URLSearchParams,
  changes: Partial<NotificationQuery>,
): URLSearchParams {
  // Works on a copy, so the caller's parameters stay as they were.
  const changed = new URLSearchParams(search);
  // The page stays unless `changes` names it: whoever changes the view and wants to start at the
  // top passes page 1 too.
  const query = { ...readNotificationQuery(search), ...changes };
  for (const name of ["view", "group", "page"] as const) {
    if (query[name] === DEFAULT_QUERY[name]) changed.delete(name);
    else changed.set(name, String(query[name]));
  }
  return changed;
}

/** One event of an item. */
export interface NotificationActivity {
  item: NotificationItem;
  event: NostrEvent;
}

/** All that one person did. */
export interface NotificationUserGroup {
  pubkey: string;
  eventIds: string[];
  unreadEventIds: string[];
  /**
   * Counts items, not events: three comments in one thread make 1.
   */
  rootCount: number;
  latestActivity: number;
  /** Oldest first. */
  activities: NotificationActivity[];
}

/**
 * The key is the root id for a whole item, the pubkey for a person and the event id for a single
 * event.
 */
export type NotificationListRow = { key: string } & (
  | { type: "item"; item: NotificationItem }
  | { type: "user"; group: NotificationUserGroup }
  | { type: "activity"; item: ThreadNotification; event: NostrEvent }
);

/**
 * Archived goes before unread: an event that is both shows under "archived" and "all", but not
 * under "unread".
 */
function eventsInView(item: NotificationItem, view: NotificationView): readonly NostrEvent[] {
  if (view === "all") return item.events;
  const archived = new Set(item.archivedEventIds);
  if (view === "archived") return item.events.filter(({ id }) => archived.has(id));
  const unread = view === "unread" ? new Set(item.unreadEventIds) : undefined;
  return item.events.filter(({ id }) => !archived.has(id) && (!unread || unread.has(id)));
}

/** One row for each item, with those of its events that the view shows. */
function rowsByItem(items: readonly NotificationItem[], view: NotificationView): NotificationListRow[] {
  return items.flatMap((item) => {
    const events = eventsInView(item, view);
    if (events.length === 0) return [];
    // Filtering can only remove, so an equal length means that nothing is missing and the item
    // itself can be used. Rows keep the order of the items.
    const shown = events.length === item.events.length ? item : narrowNotificationItem(item, events);
    return { type: "item", key: item.rootId, item: shown };
  });
}

function rowsByUser(items: readonly NotificationItem[], view: NotificationView): NotificationListRow[] {
  const shown = items.flatMap((item) => eventsInView(item, view).map((event) => ({ item, event })));
  const unreadIds = new Set(items.flatMap(({ unreadEventIds }) => unreadEventIds));
  const groups = Array.from(
    groupBy(shown, ({ event }) => notificationActor(event)),
    ([pubkey, ofUser]): NotificationUserGroup => {
      // Sorts in place, but just the list made for this person; the events of the items keep their
      // order.
      const activities = ofUser.sort((a, b) => a.event.created_at - b.event.created_at);
      const eventIds = activities.map(({ event }) => event.id);
      // The latest activity is found from the events newest first; `map` makes the copy that gets
      // reversed, so `activities` stays oldest first.
      return {
        pubkey,
        eventIds,
        unreadEventIds: eventIds.filter((id) => unreadIds.has(id)),
        rootCount: new Set(ofUser.map(({ item }) => item.rootId)).size,
        latestActivity: lastActivity(activities.map(({ event }) => event).reverse()),
        activities,
      };
    },
  );
  return byLatestActivity(groups).map((group) => ({ type: "user", key: group.pubkey, group }));
}

/**
 * Adds the time to sort by, which the type of the returned rows doesn't mention.
 */
type DatedRow = NotificationListRow & { latestActivity: number };

/** One row for each event; the stars of a repository stay together. */
function rowsByActivity(items: readonly NotificationItem[], view: NotificationView): NotificationListRow[] {
  const rows = items.flatMap((item): DatedRow[] => {
    const events = eventsInView(item, view);
    if (item.kind === "repo-star" && events.length > 0) {
      const shown = narrowNotificationItem(item, events);
      return [{ type: "item", key: item.rootId, item: shown, latestActivity: shown.latestActivity }];
    }
    // A zap becomes an item narrowed to that one event, keyed by the event's id because the root
    // id would repeat. A thread's row carries the whole item beside its event.
    return events.map((event) => {
      const { id: key, created_at: latestActivity } = event;
      return item.kind === "thread"
        ? { type: "activity", key, item, event, latestActivity }
        : { type: "item", key, item: narrowNotificationItem(item, [event]), latestActivity };
    });
  });
  return byLatestActivity(rows);
}

const ROWS_BY_GROUPING = { root: rowsByItem, user: rowsByUser, activity: rowsByActivity };

/** The rows of all pages. */
export function notificationRows(
  items: readonly NotificationItem[],
  { view, group }: Pick<NotificationQuery, "view" | "group">,
): NotificationListRow[] {
  return ROWS_BY_GROUPING[group](items, view);
}
