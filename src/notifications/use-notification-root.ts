import type { NostrEvent } from "applesauce-core/helpers/event";
import { useMemo } from "react";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { beginningOf } from "@/lib/excerpt";
import { missingEvent } from "@/nostr/loaders/missing-event";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { useEventByPointer } from "@/nostr/use-event";
import { useActivityItemStatus } from "@/repo/items/use-item-status";
import { useIsLate } from "@/ui/use-is-late";
import type { NotificationItem } from "./model/notification-items";
import { notificationTitle, untitledNotification } from "./notification-texts";

/** Some titles are a megabyte long, which no row can lay out in time. */
const LONGEST_TITLE = 300;

interface NotificationRoot {
  event: NostrEvent | undefined;
  /** Undefined while it may still come from the relays. */
  title: string | undefined;
  /** Its current state, once that is known. */
  summary: ItemSummary | undefined;
}

/** The issue, pull request or patch that a thread is about. Only rows on the screen look for theirs. */
export function useNotificationRoot(item: NotificationItem): NotificationRoot {
  const wanted = useMemo(
    () => (item.kind === "thread" ? missingEvent(item.rootId, item.events) : undefined),
    [item],
  );
  const event = useEventByPointer(wanted);
  const summary = useActivityItemStatus(event);
  const isLate = useIsLate(PATIENCE_MS);
  const untitled = event || isLate ? untitledNotification(item) : undefined;
  const title = summary?.currentSubject ?? notificationTitle(event, item) ?? untitled;
  return { event, summary, title: title && beginningOf(title, LONGEST_TITLE) };
}
