/*
 * Shows the signed-in account its inbox, or a request to sign in when there is no account. The
 * items from useNotifications become rows by the view and grouping that useNotificationQuery
 * holds, and one page of these rows goes to NotificationList. What is chosen in the toolbar or the
 * pagination returns through changeQuery, so the query decides what is shown. Older notifications
 * come by history.loadMore, called by the button or by the automatic retry.
 */
import { Bell, CloudOff, LoaderCircle } from "lucide-react";
import { useEffect, useMemo } from "react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { Button } from "@/ui/controls/button";
import { ListRowSkeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type RecoveryState, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { PageHead } from "@/ui/page-head";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { unreadVisibleEventIds } from "./model/notification-items";
import { NotificationActivityRow } from "./notification-activity-row";
import { NotificationGroupRow } from "./notification-group-row";
import { notificationPageCount, notificationsOnPage } from "./notification-pages";
import { NotificationPagination } from "./notification-pagination";
import { NotificationRow } from "./notification-rows";
import {
  BulkActions,
  NotificationGroupingSwitch,
  NotificationSelects,
  NotificationTabs,
  VIEW_ICONS,
} from "./notification-toolbar";
import { type NotificationListRow, type NotificationView, notificationRows } from "./notification-views";
import { type NotificationActions, useNotifications } from "./read-state/use-notifications";
import { SyncPausedAlert } from "./sync-paused-alert";
import { useNotificationQuery } from "./use-notification-query";

export function NotificationsPage() {
  const pubkey = useActivePubkey();
  // With the account as key, React builds a new inbox when the account changes, so no component
  // state of one person is carried over to the next.
  if (pubkey !== undefined) return <NotificationInbox key={pubkey} />;
  return (
    <div className="flex min-h-[50dvh] flex-col items-center justify-center gap-3 px-4 text-center text-muted">
      <PageHead title="Notifications" description="Your notification inbox" />
      <Bell aria-hidden className="size-8" />
      <h1>Sign in to see your notifications</h1>
    </div>
  );
}

/**
 * Shown only for a list that is known to be empty: loading and an unanswered history have their
 * own displays in NotificationList.
 */
const EMPTY_TEXTS: Record<NotificationView, string> = {
  inbox: "Your inbox is empty. Notifications appear when someone interacts with your repositories.",
  unread: "You have no unread notifications.",
  archived: "No archived notifications.",
  all: "No notifications yet.",
};

/**
 * Needs an account, which is why it is a component apart from NotificationsPage. Rows that are
 * undefined mean "not known yet" and an empty array means "none so far"; the list, the bulk
 * actions and the retry all rely on that difference.
 */
function NotificationInbox() {
  const { items, unreadCount, discoveryLoading, actions, history, sync, retrySync } = useNotifications();
  const [{ view, group, page }, changeQuery] = useNotificationQuery();
  // The page is left out of the dependencies on purpose: turning pages cuts the same rows
  // elsewhere and needs no new grouping.
  const rows = useMemo(() => items && notificationRows(items, { view, group }), [items, view, group]);
  const pageCount = notificationPageCount(rows ?? []);
  // The query may name a page beyond the end. With page 5 and three pages so far, the third is
  // shown while the query still says 5, and the fifth appears by itself once enough rows have come
  // in. Only when loading is over does the effect below write 3 into the query.
  const shownPage = Math.min(page, pageCount);
  const isLoading = discoveryLoading || history.loading;

  useEffect(() => {
    // While notifications still come in, there may yet be as many pages as the address says.
    if (rows && !isLoading && page > pageCount) changeQuery({ page: pageCount }, { replace: true });
  }, [rows, isLoading, page, pageCount, changeQuery]);

  // An empty list proves nothing while too few have answered. Rows that are undefined make this
  // false as well, since only a real array has the length 0.
  const isUnknown = rows?.length === 0 && !isLoading && history.isUnanswered;
  // A retry is the same loadMore that the button calls. As soon as it runs, history.loading turns
  // isUnknown false, so the skeletons replace the alert until the attempt ends; busy tells the
  // hook that it is still under way.
  const recovery = useAutoRetry({
    resourceKey: "notifications",
    failed: isUnknown,
    busy: history.loading,
    onRetry: history.loadMore,
    policy: { mode: "read", requiresSigning: false, context: "connection" },
  });
  const listFrame = useKeptFocus();
  const turnTo = (chosen: number) => {
    changeQuery({ page: chosen });
    // The buttons are below the list: whoever presses one wants to read on from the first row.
    listFrame.ref.current?.focus({ preventScroll: true });
    // The focus call above is told not to scroll, so this is the only movement, and it goes to the
    // top of the page rather than to the edge of the list.
    window.scrollTo(0, 0);
  };
  // Bulk actions are offered in these two views only. They also stop offering "Load more" once the
  // history has reached the archive, while the archived and all views let one go on.
  const isForNow = view === "inbox" || view === "unread";
  // Taken from all items and not from the rows of the page, so "read all" on page 1 also reaches
  // what is on page 3. The unread view passes exactly these ids, where the inbox view calls the
  // actions for everything. It runs on the click, with the items of the latest render.
  const allUnreadIds = () => (items ?? []).flatMap(unreadVisibleEventIds);
  const choices = {
    view,
    group,
    unreadCount,
    // Another view or grouping gives other rows, so the old page number would mean nothing. Both
    // go into one change, or the new view would first be drawn at the old page.
    onView: (chosen: typeof view) => changeQuery({ view: chosen, page: 1 }),
    onGroup: (chosen: typeof group) => changeQuery({ group: chosen, page: 1 }),
  };

  return (
    <div className="mx-auto w-full max-w-5xl space-y-3 px-4 py-6">
      <PageHead
        title={unreadCount > 0 ? `(${unreadCount}) Notifications` : "Notifications"}
        description="Your notification inbox"
      />
      <div className="flex min-h-8 items-center gap-3">
        <h1 className="text-xl font-semibold">Notifications</h1>
        <span role="status" className="flex items-center gap-1.5 text-sm text-muted">
          {discoveryLoading && (
            <>
              <LoaderCircle aria-hidden className="size-4 animate-spin" />
              Loading…
            </>
          )}
        </span>
      </div>
      <NotificationTabs {...choices} />
      {sync?.status === "paused" && <SyncPausedAlert sync={sync} onRetry={retrySync} />}
      <div className="flex flex-wrap items-center gap-3">
        <NotificationSelects {...choices} />
        <NotificationGroupingSwitch {...choices} />
        {isForNow && rows && rows.length > 0 && (
          <BulkActions
            onReadAll={() =>
              view === "unread" ? actions.markEventsAsRead(allUnreadIds()) : actions.markAllAsRead()
            }
            onArchiveAll={() =>
              view === "unread" ? actions.markEventsAsArchived(allUnreadIds()) : actions.markAllAsArchived()
            }
          />
        )}
      </div>
      <NotificationList
        rows={rows && notificationsOnPage(rows, shownPage)}
        {...{ isLoading, view, actions }}
        frame={listFrame}
        recovery={isUnknown ? recovery : undefined}
      />
      {history.loading ? (
        <p role="status" className="flex items-center justify-center gap-2 text-sm text-muted">
          <LoaderCircle aria-hidden className="size-4 animate-spin" />
          Loading older notifications…
        </p>
      ) : (
        history.hasMore &&
        !isUnknown &&
        !(isForNow && history.reachedArchive) && (
          <div className="flex flex-col items-center gap-2 text-center text-sm text-muted">
            {history.isIncomplete && <p>Some relays haven’t answered yet. Notifications may be missing.</p>}
            <Button variant="outline" onClick={history.loadMore}>
              Load more
            </Button>
          </div>
        )
      )}
      {pageCount > 1 && <NotificationPagination page={shownPage} pageCount={pageCount} onPage={turnTo} />}
    </div>
  );
}

interface ListProps {
  /**
   * Spread onto the element around the list, which turnTo focuses through its ref.
   */
  frame: ReturnType<typeof useKeptFocus>;
  /** Those of the page; undefined until they are known. */
  rows: readonly NotificationListRow[] | undefined;
  /**
   * Brings skeletons only while there are no rows: those already known stay in sight while more
   * are loading.
   */
  isLoading: boolean;
  view: NotificationView;
  actions: NotificationActions;
  /** To read them again, when it can't be told whether there are any. */
  recovery: RecoveryState | undefined;
}

/**
 * The order of the cases matters. An offer to retry comes with an empty array, so it has to be
 * checked before the empty text, which would otherwise claim that there is nothing. The outer
 * element is the same in every case, so the focus has somewhere to stay when the content changes.
 */
function NotificationList({ frame, rows, isLoading, view, actions, recovery }: ListProps) {
  const Icon = VIEW_ICONS[view];
  return (
    <div {...frame} className="overflow-clip rounded-lg border bg-surface outline-none">
      {!rows || (rows.length === 0 && isLoading) ? (
        <>
          <ListRowSkeleton />
          <ListRowSkeleton />
        </>
      ) : recovery ? (
        <div className="flex flex-col items-center gap-3 px-4 py-14 text-center text-muted">
          <CloudOff aria-hidden className="size-8" />
          <p role="alert">Too few relays have answered to tell whether you have notifications.</p>
          <RetryControls recovery={recovery} />
        </div>
      ) : rows.length === 0 ? (
        <div className="flex flex-col items-center gap-3 px-4 py-14 text-center text-muted">
          <Icon aria-hidden className="size-8" />
          <p>{EMPTY_TEXTS[view]}</p>
        </div>
      ) : (
        <ul aria-label="Notifications">
          {rows.map((row) => (
            <li key={row.key} className="border-b last:border-b-0">
              <NotificationListEntry {...{ row, view, actions }} />
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function NotificationListEntry({
  row,
  view,
  actions,
}: Pick<ListProps, "view" | "actions"> & { row: NotificationListRow }) {
  const common = { actions, currentView: view };
  // The type decides which fields the row has: a group for "user", an item for the other two, and
  // an event beside it for "activity".
  switch (row.type) {
    case "item":
      return <NotificationRow item={row.item} eventScoped={view !== "all"} {...common} />;
    case "user":
      return <NotificationGroupRow group={row.group} {...common} />;
    case "activity":
      return <NotificationActivityRow item={row.item} event={row.event} {...common} />;
  }
}
