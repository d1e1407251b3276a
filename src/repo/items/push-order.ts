import type { NostrEvent } from "applesauce-core/helpers/event";
import { PR_UPDATE_KIND } from "@/events/event-kinds";
import { codeOfVersion } from "@/events/items/pull-request-versions";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp } from "@/git/objects/commit-text";
import { comparedCommit, compareHistories, type HistoryReader } from "@/git/pool/history-queries";
import { compareEventsByTime, isDatedBeyondError, latestEventByPubkey } from "@/lib/newest-first";

// Pushes are ordered by what the clocks of their authors showed. One that runs ahead dates its owner's push after what
// somebody else pushes later, which would be lost.

interface DatedPush {
  readonly id: string;
  readonly pubkey: string;
  /** What its clock showed. */
  readonly shown: number;
  /** The same, until that clock turns out to have been ahead. */
  readonly created_at: number;
  readonly tip: string;
}

/** What may have been pushed after what is dated last. */
export interface PushesInDoubt {
  readonly newest: DatedPush;
  /** Oldest first. */
  readonly earlier: readonly DatedPush[];
}

/**
 * From the versions of a pull request that count. Undefined when there are none. Clocks may show other time zones; whoever
 * asks about many pull requests may go without reading all that one person pushed in a day.
 */
export function findPushesInDoubt(
  versions: readonly NostrEvent[],
  isOwnInOrder = isDatedBeyondError,
): PushesInDoubt | undefined {
  const pushes = versions
    .flatMap((version): DatedPush[] => {
      const { tipCommitId } = codeOfVersion(version);
      if (version.kind !== PR_UPDATE_KIND || !tipCommitId) return [];
      const { id, pubkey, created_at } = version;
      return [{ id, pubkey, shown: created_at, created_at, tip: tipCommitId }];
    })
    .sort(compareEventsByTime);
  const newest = pushes.at(-1);
  if (!newest) return undefined;
  const earlier = pushes.filter((push) => {
    const isInOrder = push.pubkey === newest.pubkey ? isOwnInOrder : isDatedBeyondError;
    return push !== newest && !isInOrder(newest, push.created_at);
  });
  return earlier.length > 0 ? { newest, earlier } : undefined;
}

export interface LeftOutPush {
  readonly pubkey: string;
  /** Newest first; undefined when they can't be read. */
  readonly commits: readonly GitCommit[] | undefined;
}

export interface PushOrder {
  /** The push that is the last one, though it isn't dated so. */
  readonly lastId?: string | undefined;
  /** What the last one lacks. */
  readonly leftOut: readonly LeftOutPush[];
}

/**
 * What stands on a commit that is dated after the push itself came later, and the other clock is ahead. Where dates leave
 * it open, somebody may as well have taken commits out: people do that to their own all the time, and only a commit that
 * is dated after its own push tells of two clocks.
 */
export async function findPushOrder(
  pool: HistoryReader,
  { newest, earlier }: PushesInDoubt,
  cloneUrls: readonly string[],
  signal: AbortSignal,
  /** Of the branch that all of it is for. */
  targetHead?: string | undefined,
): Promise<PushOrder> {
  const sideOf = ({ tip }: DatedPush) => comparedCommit(pool, tip, signal, cloneUrls);
  const compared = new Map<string, ReturnType<typeof compareHistories>>();
  const compare = (last: DatedPush, other: DatedPush) => {
    const key = `${last.tip} ${other.tip}`;
    const found = compared.get(key) ?? compareHistories(sideOf(last), sideOf(other), { signal });
    compared.set(key, found);
    return found;
  };
  /**
   * Whether a push has commits that are dated after it, which only a clock ahead of its own can have made. Of two in one
   * second, the one that stands on the other came later.
   */
  const hintOf = async (last: DatedPush, push: DatedPush) => {
    const found = await compare(last, push);
    if (typeof found === "string") return undefined;
    const isOnLast = found.mergeBases[0] === last.tip;
    const isLater = push.shown === last.shown || (commitTimestamp(found.baseCommit) ?? 0) > push.shown;
    if (isOnLast && isLater) return "stands on the last";
    return isOfTwoClocks(push, found.headOnlyCommits) ? "has such commits" : undefined;
  };

  let byTime = [...earlier, newest];
  let last = newest;
  const datedAhead = new Set<string>();
  for (const _ of earlier) {
    const [from, others] = [last, byTime.slice(0, -1)];
    const hints = await Promise.all(others.map((push) => hintOf(from, push)));
    const later = others[hints.indexOf("stands on the last")];
    if (!later) break;
    const ofClocksBehind = new Set(others.filter((_, i) => hints[i] !== undefined));
    datedAhead.add(last.id);
    byTime = setBack(byTime, last, later, ofClocksBehind);
    last = byTime.at(-1) ?? last;
  }

  /** What the last push lacks of another, but for what that had only merged in from the branch; undefined when unread. */
  const findLacking = async (push: DatedPush): Promise<readonly GitCommit[] | undefined> => {
    const found = await compare(last, push);
    if (typeof found === "string") return undefined;
    const { headOnlyCommits } = found;
    if (headOnlyCommits.length === 0 || !targetHead) return headOnlyCommits;
    const target = comparedCommit(pool, targetHead, signal);
    const unlanded = await compareHistories(target, sideOf(push), { signal });
    if (typeof unlanded === "string") return headOnlyCommits;
    const ids = new Set(unlanded.headOnlyCommits.map(({ hash }) => hash));
    const lacking = headOnlyCommits.filter(({ hash }) => ids.has(hash));
    const isOnlyMerges = lacking.every(({ parents }) => parents.length > 1);
    return isOnlyMerges ? [] : lacking;
  };

  const others = byTime.slice(0, -1);
  const leftOut: LeftOutPush[] = [];
  const ofOthers = others.filter(({ pubkey }) => pubkey !== last.pubkey);
  // Set back with those that were dated ahead, though it may have come by another clock, and last.
  const inDoubt = ofOthers.filter((push) => push.created_at !== push.shown && !datedAhead.has(push.id));
  for (const push of [ofOthers, inDoubt].flatMap((pushes) => [...latestEventByPubkey(pushes).values()])) {
    if (leftOut.some(({ pubkey }) => pubkey === push.pubkey)) continue;
    const commits = await findLacking(push);
    if (commits?.length !== 0) leftOut.push({ pubkey: push.pubkey, commits });
  }
  if (last.id !== newest.id) return { lastId: last.id, leftOut };
  for (const push of others.filter(({ pubkey }) => pubkey === last.pubkey).reverse()) {
    const found = await compare(last, push);
    if (typeof found === "string" || !isOfTwoClocks(push, found.headOnlyCommits)) continue;
    return { leftOut: [...leftOut, { pubkey: push.pubkey, commits: found.headOnlyCommits }] };
  }
  return { leftOut };
}

function isOfTwoClocks({ shown }: DatedPush, commits: readonly GitCommit[]): boolean {
  return commits.some(({ author }) => (author.timestamp ?? 0) > shown);
}

/**
 * Dates what came by a clock that is ahead to before the push that is known to have come later. Its owner may have others
 * that aren't.
 */
function setBack(
  byTime: readonly DatedPush[],
  last: DatedPush,
  later: DatedPush,
  ofClocksBehind: ReadonlySet<DatedPush>,
): DatedPush[] {
  const lead = last.created_at - later.created_at + 1;
  return byTime
    .map((push) =>
      push.pubkey === last.pubkey && !ofClocksBehind.has(push) && push.created_at >= later.created_at
        ? { ...push, created_at: push.created_at - lead }
        : push,
    )
    .sort(compareEventsByTime);
}
