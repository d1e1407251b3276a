import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RoleHistory } from "@/events/authority/role-history";
import { isMaintainerForItem, type RootItem } from "@/events/authority/who-may-change-items";

/** Who maintains the repository that a pull request or patch series is for. */
export interface RevisionAuthority {
  readonly maintainers: ReadonlySet<string>;
  readonly roleHistory?: RoleHistory | undefined;
}

/**
 * Whether the event may add to, or replace, what the author of the root proposed. Anybody can reply to it; what is
 * merged under its title is its author's and the maintainers' only. While no maintainer is known, it is the author's.
 */
export function mayReviseItem(
  event: NostrEvent,
  root: RootItem,
  { maintainers, roleHistory }: RevisionAuthority,
): boolean {
  if (event.pubkey !== root.pubkey && !roleHistory && maintainers.size === 0) return false;
  return isMaintainerForItem(event, root, maintainers, roleHistory);
}
