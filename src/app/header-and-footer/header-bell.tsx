import { pageDrawn } from "@/lib/page-drawn";
import { BellButton } from "@/notifications/bell-button";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";

/** Nobody waits for the count before the page they came for stands. */
const notificationBell = new LazyPart(
  async () => {
    await pageDrawn();
    return (await import("@/notifications/notification-bell")).NotificationBell;
  },
  () => <BellButton unreadCount={0} loading />,
);

export function HeaderBell() {
  const NotificationBell = useLazyPart(notificationBell);
  return NotificationBell ? <NotificationBell /> : <BellButton unreadCount={0} loading />;
}
