import type { NostrEvent } from "applesauce-core/helpers/event";
import { relaysToName } from "@/events/relay-hints";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { useEventByPointer } from "@/nostr/use-event";
import { useActivityItemStatus } from "@/repo/items/use-item-status";
import type { NotificationItem } from "./model/notification-items";

/** Where the root of the thread may be: where its newest event came from, and where that says. */
function relaysOfRoot({ rootId, events: [newest] }: NotificationItem): string[] {
  if (!newest) return [];
  const hints = newest.tags.flatMap(([, id, relay]) => (id === rootId && relay ? relay : []));
  return [...relaysToName(newest), ...hints];
}

export interface NotificationRoot {
  event: NostrEvent | undefined;
  /** Its current title and status, once they are known. */
  summary: ItemSummary | undefined;
}

/** The issue, pull request or patch that a thread is about. Only rows on the screen look for theirs. */
export function useNotificationRoot(item: NotificationItem): NotificationRoot {
  const event = useEventByPointer(
    item.kind === "thread" ? { id: item.rootId, relays: relaysOfRoot(item) } : undefined,
  );
  return { event, summary: useActivityItemStatus(event) };
}
