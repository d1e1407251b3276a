import type { NotificationItem } from "./model/notification-items";
import type { NotificationActions } from "./read-state/use-notifications";

/** What can be done to what a row stands for. */
export interface RowMarks {
  read(): void;
  unread(): void;
  archive(): void;
  restore(): void;
}

export function marksOfEvents(actions: NotificationActions, eventIds: readonly string[]): RowMarks {
  return {
    read: () => actions.markEventsAsRead(eventIds),
    unread: () => actions.markEventsAsUnread(eventIds),
    archive: () => actions.markEventsAsArchived(eventIds),
    restore: () => actions.markEventsAsUnarchived(eventIds),
  };
}

/**
 * With `eventScoped` the row stands for just the events it shows: marks on the whole thread would reach others that the
 * person doesn't see. One star or zap may be shown by itself as well.
 */
export function marksOfItem(
  actions: NotificationActions,
  item: NotificationItem,
  eventScoped: boolean,
): RowMarks {
  const { rootId, events, kind } = item;
  if (eventScoped || (kind !== "thread" && events.length === 1))
    return marksOfEvents(
      actions,
      events.map(({ id }) => id),
    );
  return {
    read: () => actions.markAsRead(rootId),
    unread: () => actions.markAsUnread(rootId),
    archive: () => actions.markAsArchived(rootId),
    restore: () => actions.markAsUnarchived(rootId),
  };
}
