import type { NotificationListRow } from "./notification-views";

/** How many notifications a page of the inbox holds. */
const NOTIFICATIONS_PAGE_SIZE = 10;

export function notificationPageCount(rows: readonly NotificationListRow[]): number {
  return Math.max(1, Math.ceil(rows.length / NOTIFICATIONS_PAGE_SIZE));
}

/** Those of one page; the first is 1. */
export function notificationsOnPage(
  rows: readonly NotificationListRow[],
  page: number,
): readonly NotificationListRow[] {
  return rows.slice((page - 1) * NOTIFICATIONS_PAGE_SIZE, page * NOTIFICATIONS_PAGE_SIZE);
}
