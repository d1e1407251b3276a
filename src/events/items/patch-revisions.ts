import type { Judge } from "@/events/authority/who-may-change-items";
import { groupBy } from "@/lib/group-by";
import { isDatedAhead } from "@/lib/newest-first";
import { itemsOf } from "./item-events";
import type { PatchEvent } from "./patch-event";
import { UNTITLED } from "./patch-message";

/** One version of a patch series. */
export interface PatchRevisionChain {
  readonly rootPatch: PatchEvent;
  /** The patches in the order in which they apply. */
  readonly chain: readonly PatchEvent[];
  /** All that was sent for this version, with what newer forms have replaced. */
  readonly sent: readonly PatchEvent[];
  /** What was sent for this version too, and has no place in it: whoever merged the chain would lose that. */
  readonly leftOut: readonly PatchEvent[];
}

const MAX_SERIES_LENGTH = 500;

/** The versions of a series, oldest first. Each patch belongs to one of them. */
export function buildPatchRevisions(
  rootPatch: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  judge: Judge,
): PatchRevisionChain[] {
  const versions = patchesByVersion(rootPatch, patchesNaming, judge);
  const laterRoots = [...versions.keys()].filter((root) => root !== rootPatch).sort(newestFirst);
  return [rootPatch, ...laterRoots.reverse()].map((root) => {
    const sent = versions.get(root) ?? [];
    // Those by a clock that is ahead have no place yet, and would be lost all the same.
    const dated = sent.filter(({ event }) => !isDatedAhead(event));
    const chain = [...followPatchChain(root, dated)];
    const isSentAgain = (patch: PatchEvent) => chain.some((other) => isOlderForm(patch, other));
    const others = sent.filter((patch) => !chain.includes(patch) && !patch.isCoverLetter);
    return { rootPatch: root, chain, sent, leftOut: others.filter((patch) => !isSentAgain(patch)) };
  });
}

/**
 * Follows the answers from patch to patch, as those of a series needn't name its first. What others sent leads nowhere.
 * Patches whose predecessor isn't there say themselves which thread they belong to.
 */
function patchesByVersion(
  rootPatch: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  judge: Judge,
): Map<PatchEvent, [PatchEvent, ...PatchEvent[]]> {
  const versionOf = new Map([[rootPatch, rootPatch]]);
  const astray = new Set<PatchEvent>();
  // The author's own are looked at whatever their date.
  const isEntitled = ({ event }: PatchEvent) =>
    event.pubkey === rootPatch.pubkey || judge(event, rootPatch.event);
  for (const [{ id }, version] of versionOf) // those added on the way have their turn too
    for (const patch of patchesNaming(id)) {
      if (versionOf.has(patch) || !isEntitled(patch)) continue;
      const isAnswer = patch.replyToId === id;
      const isOfThread = itemsOf(patch.event)[0] === id;
      const beginsVersion = patch.isRootRevision && !isDatedAhead(patch.event);
      if (beginsVersion && (isAnswer || isOfThread)) versionOf.set(patch, patch);
      else if (isAnswer) versionOf.set(patch, version);
      else if (isOfThread) astray.add(patch);
    }
  const roots = [...new Set(versionOf.values())].sort(newestFirst);
  for (const patch of astray) {
    if (versionOf.has(patch)) continue;
    versionOf.set(patch, roots.find((root) => root.createdAt <= patch.createdAt) ?? rootPatch);
  }
  return groupBy(versionOf.keys(), (patch) => versionOf.get(patch) ?? rootPatch);
}

/** Each patch answers the one before it or, as git sends them unless told otherwise, all answer the first. */
function followPatchChain(start: PatchEvent, patches: readonly PatchEvent[]): Set<PatchEvent> {
  const answers = groupBy(patches, ({ replyToId }) => replyToId);
  const chain = new Set([start]);
  const followed = new Set([start]);
  const isLeft = (patch: PatchEvent) => !followed.has(patch);
  for (let last = start; followed.size < MAX_SERIES_LENGTH; ) {
    // What followed a patch that was sent again still follows, where it says so itself.
    const next =
      nextInSeries((answers.get(last.id) ?? []).filter(isLeft)) ??
      nextInSeries(patches.filter((patch) => isLeft(patch) && isLater(patch, last)));
    if (!next) break;
    if (takesPlaceOf(next, last)) chain.delete(last);
    chain.add(next);
    followed.add(next);
    last = next;
  }
  return chain;
}

/** A patch may have been sent again: the newest counts, unless others say that they come before it. */
function nextInSeries(candidates: readonly PatchEvent[]): PatchEvent | undefined {
  const left = candidates.toSorted(newestFirst);
  let next = left.shift();
  for (;;) {
    const earlier = left.findIndex((patch) => next && isLater(next, patch));
    if (earlier < 0) return next;
    [next] = left.splice(earlier, 1);
  }
}

/** Whether a patch says that it comes after another: by the number in its subject, or by the commit it was made on. */
function isLater(a: PatchEvent, b: PatchEvent): boolean {
  const [number, other] = [a.patchNumber, b.patchNumber];
  if (number && other && number.total === other.total) return number.number > other.number;
  return a.parentCommitId !== undefined && a.parentCommitId === b.commitId;
}

/** Whether a patch is an older form of another one, which was sent in its place. */
function isOlderForm(old: PatchEvent, patch: PatchEvent): boolean {
  if (old.createdAt > patch.createdAt) return false;
  const [number, other] = [old.patchNumber, patch.patchNumber];
  if (number && other && number.total === other.total) return number.number === other.number;
  return old.subject === patch.subject && old.subject !== UNTITLED;
}

/** Whether a patch answers another one as its newer form, in place of standing on its commit. */
function takesPlaceOf(patch: PatchEvent, old: PatchEvent): boolean {
  const { subject, parentCommitId } = patch;
  const isElsewhere = parentCommitId !== undefined && parentCommitId !== old.commitId;
  return isElsewhere && subject === old.subject && isOlderForm(old, patch);
}

/** Two of the same second stand in the same order for everybody, whichever arrived first. */
function newestFirst(a: PatchEvent, b: PatchEvent): number {
  return b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1);
}
