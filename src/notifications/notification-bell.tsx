import { BellButton } from "./bell-button";
import { useUnreadNotificationCount } from "./read-state/use-notifications";

/** The way to the inbox, with how much waits there. */
export function NotificationBell() {
  return <BellButton {...useUnreadNotificationCount()} />;
}
