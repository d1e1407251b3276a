/*
 * Previews the inbox on the dashboard: up to five notifications that are not archived, with the
 * unread count and a way to mark all as read. Items, count and actions come from one hook, and
 * each row gets the same actions, so the card keeps no state of its own. It shows one of three
 * bodies: skeletons, a sentence for an empty inbox, or the rows.
 */
import { Bell, Inbox } from "lucide-react";
import { Link } from "react-router";
import { formatCount } from "@/lib/number-text";
import { NotificationRow } from "@/notifications/notification-rows";
import { useNotifications } from "@/notifications/read-state/use-notifications";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { ListRowSkeleton } from "@/ui/controls/skeleton";

/**
 * Limits the rows and also sets the number of skeletons, so that a full list takes the place of as
 * many placeholders.
 */
const DASHBOARD_NOTIFICATION_LIMIT = 5;

/** The newest of what concerns whoever is signed in. */
export function NotificationsCard() {
  const { items, unreadCount, history, actions } = useNotifications();
  // Stays undefined while the items are, which keeps "not known yet" apart from "none".
  const inbox = items?.filter(({ archived }) => !archived);
  // An empty inbox counts as loading as long as the history is still being read, so that "Your
  // inbox is empty" is not said too early. One item is enough to end the loading state, even if
  // more history is to come.
  const isLoading = inbox === undefined || (inbox.length === 0 && history.loading);
  // With 7 items in the inbox, 5 rows are shown and the link at the foot appears; with exactly 5
  // it does not. An empty inbox is called empty only if history.isUnanswered is false; otherwise
  // the text says that too few relays have answered.
  return (
    <section aria-labelledby="dashboard-notifications">
      <div className="mb-2 flex flex-wrap items-center gap-2">
        <h2 id="dashboard-notifications" className="flex items-center gap-1.5 text-base font-semibold">
          <Bell className="size-4 text-muted" aria-hidden />
          Notifications
        </h2>
        {unreadCount > 0 && <Badge>{formatCount(unreadCount)}</Badge>}
        <span className="ml-auto flex flex-wrap justify-end gap-1">
          {unreadCount > 0 && (
            <Button variant="ghost" size="sm" onClick={() => actions.markAllAsRead()}>
              Mark all read
            </Button>
          )}
          <Button variant="ghost" size="sm" asChild>
            <Link to="/notifications">View all</Link>
          </Button>
        </span>
      </div>
      <div className="overflow-clip rounded-lg border bg-surface">
        {isLoading ? (
          <div role="status" aria-label="Loading notifications">
            {Array.from({ length: DASHBOARD_NOTIFICATION_LIMIT }, (_, row) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same
              <ListRowSkeleton key={row} />
            ))}
          </div>
        ) : inbox.length === 0 ? (
          <div className="flex flex-col items-center gap-2 px-4 py-10 text-center text-muted">
            <Inbox className="size-6" aria-hidden />
            <p>
              {history.isUnanswered
                ? "Too few relays have answered to tell whether you have notifications."
                : "Your inbox is empty"}
            </p>
          </div>
        ) : (
          <>
            <ul aria-label="Notifications">
              {inbox.slice(0, DASHBOARD_NOTIFICATION_LIMIT).map((item) => (
                <li key={item.rootId} className="border-b last:border-b-0">
                  <NotificationRow item={item} actions={actions} compact />
                </li>
              ))}
            </ul>
            {inbox.length > DASHBOARD_NOTIFICATION_LIMIT && (
              <Link
                to="/notifications"
                className="block border-t px-4 py-2 text-sm text-muted hover:bg-raised hover:text-ink focus-visible:-outline-offset-2 max-md:py-3"
              >
                View all notifications
              </Link>
            )}
          </>
        )}
      </div>
    </section>
  );
}
