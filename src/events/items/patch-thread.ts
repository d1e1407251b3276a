import type { Judge } from "@/events/authority/who-may-change-items";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime } from "@/lib/newest-first";
import { itemsOf } from "./item-events";
import type { PatchEvent } from "./patch-event";

/** A patch that the author of a series or a maintainer sent into its thread. */
export interface SentPatch {
  readonly patch: PatchEvent;
  /** The one of these patches that it answers, be it by way of what others sent; undefined where that isn't there. */
  readonly answered: PatchEvent | undefined;
  /** The one that it stands on, by its commit, or else by its number in the same mailing. */
  readonly previous: PatchEvent | undefined;
}

/** Mailings are sent within so long. */
const MAILING_SECONDS = 60;

/**
 * The patches of a thread that may change its series, in the order in which they were sent. Answers are followed through
 * patches of anybody; those to something else, such as a comment, say which thread they belong to.
 */
export function patchesOfThread(
  root: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  judge: Judge,
): SentPatch[] {
  // The author's own are looked at whatever their date.
  const isEntitled = ({ event }: PatchEvent) => event.pubkey === root.pubkey || judge(event, root.event);
  const followed = new Map([[root.id, root]]);
  const entitled = new Set([root]);
  for (const [id, answered] of followed) // those added on the way have their turn too
    for (const patch of patchesNaming(id)) {
      if (followed.has(patch.id)) continue;
      // Strangers could answer in two threads at once, and so lead patches from one into the other.
      const isSure = patch.replyToId === id && entitled.has(answered) && isEntitled(patch);
      if (!isSure && !followed.has(itemsOf(patch.event)[0] ?? "")) continue;
      followed.set(patch.id, patch);
      if (isEntitled(patch)) entitled.add(patch);
    }
  const byTime = [...entitled].sort((a, b) => compareEventsByTime(a.event, b.event));
  const previousOf = findPrevious(byTime);
  const sent = byTime.map((patch): SentPatch => {
    let answered = followed.get(patch.replyToId ?? "");
    while (answered && !entitled.has(answered)) answered = followed.get(answered.replyToId ?? "");
    return { patch, answered, previous: previousOf(patch) };
  });
  return inSendingOrder(root, sent);
}

/** What patches stand on that are given oldest first. A commit may have been sent several times, for several versions. */
function findPrevious(byTime: readonly PatchEvent[]): (patch: PatchEvent) => PatchEvent | undefined {
  // Some programs give a cover letter the commit that its series ends with.
  const patches = byTime.filter(({ isCoverLetter }) => !isCoverLetter);
  const byCommit = groupBy(patches, ({ commitId }) => commitId);
  const byNumber = groupBy(patches, (patch) => placeInMailing(patch, 0));
  return (patch) => {
    if (patch.isCoverLetter) return undefined;
    const { commitId, parentCommitId, createdAt } = patch;
    const isNamed = commitId !== undefined && parentCommitId !== undefined;
    const sendings = isNamed ? byCommit.get(parentCommitId) : byNumber.get(placeInMailing(patch, -1));
    const latest = sendings?.findLast((other) => other.createdAt <= createdAt);
    return latest ?? sendings?.find((other) => isNamed || other.createdAt <= createdAt + MAILING_SECONDS);
  };
}

/** Within seconds, times tell little: a patch comes after the one that it answers, and the one that it stands on. */
function inSendingOrder(root: PatchEvent, byTime: readonly SentPatch[]): SentPatch[] {
  const sent = new Map(byTime.map((one) => [one.patch, one]));
  const ordered = new Set([root]);
  const begun = new Set([root]);
  for (const { patch } of byTime) {
    const waiting = [patch];
    for (let last = waiting.at(-1); last; last = waiting.at(-1)) {
      begun.add(last);
      const { answered, previous } = sent.get(last) ?? {};
      const earlier = [answered, previous].find((other) => other && !begun.has(other));
      if (earlier) waiting.push(earlier);
      else ordered.add(waiting.pop() ?? last);
    }
  }
  return [...ordered].flatMap((patch) => sent.get(patch) ?? []);
}

/** Such as "v2 1/3" for a patch, or for the one so many places behind it. Subjects without numbers tell none. */
function placeInMailing({ id, patchNumber, version }: PatchEvent, offset: number): string {
  const number = (patchNumber?.number ?? 0) + offset;
  return patchNumber && number > 0 ? `v${version} ${number}/${patchNumber.total}` : `${id} ${offset}`;
}
