/*
 * Reads the inbox query from the URL's search parameters and writes changes back by navigating, so
 * the address is the only state.
 */
import { useCallback } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { changeNotificationQuery, type NotificationQuery, readNotificationQuery } from "./notification-views";

type ChangeNotificationQuery = (changes: Partial<NotificationQuery>, options?: { replace?: boolean }) => void;

/** How somebody looks at the inbox, as the address says it. */
export function useNotificationQuery(): [NotificationQuery, ChangeNotificationQuery] {
  const [search] = useSearchParams();
  const navigate = useNavigate();
  const change = useCallback<ChangeNotificationQuery>(
    (changes, options) => {
      // Both sides are compared as text, so that a change without effect adds no entry to the
      // browser history.
      const changed = String(changeNotificationQuery(search, changes));
      if (changed !== String(search)) navigate({ search: changed }, options);
    },
    [search, navigate],
  );
  return [readNotificationQuery(search), change];
}
