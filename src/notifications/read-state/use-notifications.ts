import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useMemo, useState } from "react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { Notifications } from "../model/notifications-model";
import {
  acquireNotificationSession,
  HISTORY_PAGE_LIMIT,
  type NotificationSession,
  releaseNotificationSession,
} from "./notification-session";
import * as actions from "./read-state-actions";
import type { NotificationSyncStatus } from "./sync-status";

/** The session of whoever is signed in. */
export function useNotificationSession(): NotificationSession | undefined {
  const pubkey = useActivePubkey();
  const [session, setSession] = useState<NotificationSession>();
  useEffect(() => {
    if (pubkey === undefined) return;
    setSession(acquireNotificationSession(pubkey));
    return () => releaseNotificationSession(pubkey);
  }, [pubkey]);
  return session?.pubkey === pubkey ? session : undefined;
}

function useInbox(session: NotificationSession | undefined): Notifications | undefined {
  return use$(session?.inbox$);
}

type Action<Target extends unknown[]> = (session: NotificationSession, ...target: Target) => void;

/** What people can do to their notifications; without a session nothing happens. */
function actionsOn(session: NotificationSession | undefined) {
  const on =
    <Target extends unknown[]>(action: Action<Target>) =>
    (...target: Target) => {
      if (session) action(session, ...target);
    };
  return {
    markAsRead: on(actions.markAsRead),
    markEventsAsRead: on(actions.markEventsAsRead),
    markEventAsRead: on(actions.markEventAsRead),
    markAsUnread: on(actions.markAsUnread),
    markEventsAsUnread: on(actions.markEventsAsUnread),
    markAsArchived: on(actions.markAsArchived),
    markEventsAsArchived: on(actions.markEventsAsArchived),
    markEventAsArchived: on(actions.markEventAsArchived),
    markAsUnarchived: on(actions.markAsUnarchived),
    markEventsAsUnarchived: on(actions.markEventsAsUnarchived),
    markEventAsUnarchived: on(actions.markEventAsUnarchived),
    markAllAsRead: on(actions.markAllAsRead),
    markAllAsArchived: on(actions.markAllAsArchived),
  };
}

export type NotificationActions = ReturnType<typeof actionsOn>;

/** How much is there beyond the newest notifications, which relays are asked for a page at a time. */
interface NotificationHistory {
  loading: boolean;
  hasMore: boolean;
  /** Everything older is archived. */
  reachedArchive: boolean;
  /** Too few relays have answered to say that there is nothing. */
  isUnanswered: boolean;
  /** Some relays were too slow: what they have may be missing anywhere in the list. */
  isIncomplete: boolean;
  loadMore: () => void;
}

function useHistory(session: NotificationSession | undefined): NotificationHistory {
  const loader = session?.historyLoader;
  const loading = use$(loader?.historyLoading$) ?? false;
  return {
    loading,
    hasMore: use$(loader?.historyHasMore$) ?? false,
    reachedArchive: use$(loader?.historyReachedArchive$) ?? false,
    isUnanswered: loader !== undefined && !loading && !loader.hasQuorum(),
    isIncomplete: loader !== undefined && !loading && loader.wasCutShort(),
    loadMore: () => loader?.loadMore(HISTORY_PAGE_LIMIT),
  };
}

interface NotificationsInUse {
  /** Undefined until they have first been put together. */
  items: Notifications["items"] | undefined;
  unreadCount: number;
  /** Relays are still sending what they hold. */
  discoveryLoading: boolean;
  actions: NotificationActions;
  history: NotificationHistory;
  /** Undefined while nobody is signed in. */
  sync: NotificationSyncStatus | undefined;
  retrySync: () => void;
}

/** The whole inbox of whoever is signed in, older notifications too. */
export function useNotifications(): NotificationsInUse {
  const session = useNotificationSession();
  const inbox = useInbox(session);
  useEffect(() => session?.historyLoader.open(HISTORY_PAGE_LIMIT), [session]);
  return {
    items: inbox?.items,
    unreadCount: inbox?.unreadCount ?? 0,
    discoveryLoading: use$(session?.discoveryLoading$) ?? false,
    actions: useMemo(() => actionsOn(session), [session]),
    history: useHistory(session),
    sync: use$(session?.notificationSync.state$),
    retrySync: () => session?.notificationSync.retry(),
  };
}

/** How many notifications ask for attention. */
export function useUnreadNotificationCount(): { unreadCount: number; loading: boolean } {
  const session = useNotificationSession();
  const inbox = useInbox(session);
  return {
    unreadCount: inbox?.unreadCount ?? 0,
    loading: use$(session?.discoveryLoading$) ?? false,
  };
}
