import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RoleHistory } from "@/events/authority/role-history";
import { isMaintainerForItem, type RootItem } from "@/events/threads/who-may-change-items";
import { groupBy } from "@/lib/group-by";
import type { PatchEvent } from "./patch-event";

/** One version of a patch series. */
export interface PatchRevisionChain {
  readonly rootPatch: PatchEvent;
  /** The patches in the order in which they apply, the root first. */
  readonly chain: readonly PatchEvent[];
  /** Whether it replaces an earlier version. */
  readonly isRevision: boolean;
}

/** Who maintains the repository that the patches are for. */
export interface PatchAuthority {
  readonly maintainers: ReadonlySet<string>;
  readonly roleHistory?: RoleHistory | undefined;
}

const MAX_SERIES_LENGTH = 500;

/**
 * Whether the event may add to, or replace, what the author of the root proposed. Anybody can reply to a patch; what is
 * merged under its title is its author's and the maintainers' only. While no maintainer is known, it is the author's.
 */
export function mayReviseItem(
  event: NostrEvent,
  root: RootItem,
  { maintainers, roleHistory }: PatchAuthority,
): boolean {
  if (event.pubkey !== root.pubkey && !roleHistory && maintainers.size === 0) return false;
  return isMaintainerForItem(event, root, maintainers, roleHistory);
}

/** The versions of a series, oldest first; none while its root is missing. Each patch belongs to one of them at most. */
export function buildPatchRevisions(
  rootPatchId: string,
  patches: readonly PatchEvent[],
  authority: PatchAuthority,
): PatchRevisionChain[] {
  const rootPatch = patches.find(({ id }) => id === rootPatchId);
  if (!rootPatch) return [];
  const counted = patches.filter(({ event }) => mayReviseItem(event, rootPatch.event, authority));
  const children = groupBy(counted, ({ replyToId }) => replyToId);
  const visited = new Set<string>();

  const revisions = [{ rootPatch, chain: followPatchChain(rootPatch, children, visited), isRevision: false }];
  const laterRoots = (children.get(rootPatchId) ?? []).filter(({ isRootRevision }) => isRootRevision);
  for (const root of laterRoots.sort((a, b) => -newestFirst(a, b)))
    if (!visited.has(root.id))
      revisions.push({ rootPatch: root, chain: followPatchChain(root, children, visited), isRevision: true });
  return revisions;
}

/** Each patch answers the one before it or, as git sends them unless told otherwise, all answer the first. */
function followPatchChain(
  start: PatchEvent,
  children: ReadonlyMap<string | undefined, readonly PatchEvent[]>,
  visited: Set<string>,
): PatchEvent[] {
  const chain = [start];
  visited.add(start.id);
  const repliesTo = ({ id }: PatchEvent) =>
    (children.get(id) ?? []).filter((patch) => !patch.isRootRevision && !visited.has(patch.id));
  for (let last = start; chain.length < MAX_SERIES_LENGTH; ) {
    const next =
      nextInSeries(repliesTo(last)) ?? nextInSeries(repliesTo(start).filter((patch) => isLater(patch, last)));
    if (!next) break;
    visited.add(next.id);
    chain.push(next);
    last = next;
  }
  return chain;
}

/** A patch may have been sent again: the newest counts, unless its number says that others come before it. */
function nextInSeries(replies: readonly PatchEvent[]): PatchEvent | undefined {
  const [newest, ...others] = [...replies].sort(newestFirst);
  return others.reduce((next, patch) => (next && isLater(next, patch) ? patch : next), newest);
}

/** Whether the numbers in their subjects put a patch after another one of the same series. */
function isLater({ patchNumber: a }: PatchEvent, { patchNumber: b }: PatchEvent): boolean {
  return a !== undefined && b !== undefined && a.total === b.total && a.number > b.number;
}

/** Two of the same second stand in the same order for everybody, whichever arrived first. */
function newestFirst(a: PatchEvent, b: PatchEvent): number {
  return b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1);
}
