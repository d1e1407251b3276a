import type { NostrEvent } from "applesauce-core/helpers/event";
import { STATUS_KIND_SET } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { isDatedAhead } from "@/lib/newest-first";
import { isAuthorisedAt, isMaintainerAt } from "./authority-at-time";
import type { RoleHistory } from "./role-history";

type Pubkeys = ReadonlySet<string>;

/** The issue, patch or pull request that an event is about. */
export type RootItem = Pick<NostrEvent, "pubkey" | "created_at">;

/**
 * When the event was written. Nobody speaks of an item before it is there: former members who date an event back to
 * their time would otherwise decide about items that were opened long after it.
 */
function timeOfWriting(event: NostrEvent, root: RootItem): number {
  return Math.max(event.created_at, root.created_at);
}

/**
 * Whether what the event says about an item counts. The item's author always counts; others do when they were
 * members of the repository at the time they wrote, or, without a role history, when they are now. A time that no clock
 * shows yet counts for nobody.
 */
export function isAuthorisedForItem(
  event: NostrEvent,
  root: RootItem,
  authorised: Pubkeys,
  roleHistory?: RoleHistory,
  emptySetAllowsAll = true,
): boolean {
  if (isDatedAhead(event)) return false;
  if (event.pubkey === root.pubkey) return true;
  if (roleHistory) return isAuthorisedAt(roleHistory, event.pubkey, timeOfWriting(event, root));
  return (emptySetAllowsAll && authorised.size === 0) || authorised.has(event.pubkey);
}

export function isMaintainerForItem(
  event: NostrEvent,
  root: RootItem,
  maintainers: Pubkeys,
  roleHistory?: RoleHistory,
): boolean {
  if (isDatedAhead(event)) return false;
  if (event.pubkey === root.pubkey) return true;
  if (roleHistory) return isMaintainerAt(roleHistory, event.pubkey, timeOfWriting(event, root));
  return maintainers.size === 0 || maintainers.has(event.pubkey);
}

export function isValidStatusEvent(
  event: NostrEvent,
  root: RootItem & { id: string },
  authorised: Pubkeys,
  roleHistory?: RoleHistory,
): boolean {
  return (
    STATUS_KIND_SET.has(event.kind) &&
    itemsOf(event).includes(root.id) &&
    isAuthorisedForItem(event, root, authorised, roleHistory, false)
  );
}
