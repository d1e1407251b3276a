import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RoleHistory } from "@/events/authority/role-history";
import { tagValue } from "@/events/tag-values";
import { isMaintainerForItem, type RootItem } from "@/events/threads/who-may-change-items";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime } from "@/lib/newest-first";
import type { ItemEventLists } from "./item-events";
import { isPatchEvent, type PatchEvent, patchEvent } from "./patch-event";

/** One version of a patch series. */
export interface PatchRevisionChain {
  readonly rootPatch: PatchEvent;
  /** The patches in the order in which they apply, the root first. */
  readonly chain: readonly PatchEvent[];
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

/** A pull request and those of its updates that count, oldest first. */
export function pullRequestVersions(
  root: NostrEvent,
  updates: readonly NostrEvent[],
  authority: PatchAuthority,
): NostrEvent[] {
  return [
    root,
    ...updates.filter((update) => mayReviseItem(update, root, authority)).sort(compareEventsByTime),
  ];
}

/** The commit that the newest version of a pull request or patch series ends with, as far as it names any. */
export function tipCommitOf(
  root: NostrEvent,
  related: (id: string) => Pick<ItemEventLists, "patches" | "prUpdateEvents">,
  authority: PatchAuthority,
): string | undefined {
  if (isPatchEvent(root)) {
    const patchesNaming = (id: string) => related(id).patches.map(patchEvent);
    return buildPatchRevisions(patchEvent(root), patchesNaming, authority).at(-1)?.chain.at(-1)?.commitId;
  }
  // An update may leave out what has stayed the same.
  return pullRequestVersions(root, related(root.id).prUpdateEvents, authority)
    .map(prTipCommit)
    .findLast((commitId) => commitId !== undefined);
}

/** What a pull request, or an update of one, ends with. */
export function prTipCommit(event: NostrEvent): string | undefined {
  return tagValue(event, "c")?.toLowerCase() || undefined;
}

/** The versions of a series, oldest first. Each patch belongs to one of them at most. */
export function buildPatchRevisions(
  rootPatch: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  authority: PatchAuthority,
): PatchRevisionChain[] {
  const laterPatches = patchesAfter(rootPatch, patchesNaming, authority);
  const children = groupBy(laterPatches, ({ replyToId }) => replyToId);
  const laterRoots = laterPatches.filter(({ isRootRevision }) => isRootRevision).sort(newestFirst);
  const visited = new Set<string>();
  return [rootPatch, ...laterRoots.reverse()].map((root) => ({
    rootPatch: root,
    chain: followPatchChain(root, children, visited),
  }));
}

/**
 * Follows the answers from patch to patch, as those of a series needn't name its first. What others sent leads nowhere.
 */
function patchesAfter(
  rootPatch: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  authority: PatchAuthority,
): PatchEvent[] {
  const series = new Set([rootPatch]);
  for (const { id } of series) // those added on the way have their turn too
    for (const patch of patchesNaming(id))
      if (patch.replyToId === id && mayReviseItem(patch.event, rootPatch.event, authority)) series.add(patch);
  series.delete(rootPatch);
  return [...series];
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
