import type { NostrEvent } from "nostr-tools/pure";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { StatusName } from "@/events/items/status-event";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import type { NamedTip, StackItem } from "@/events/threads/pull-request-stacks";
import { commitDistances, type MergeBases } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp } from "@/git/objects/commit-text";
import { groupBy } from "@/lib/group-by";
import { isDatedAhead } from "@/lib/newest-first";
import type { PrItem } from "./pull-request-model";

/** What a merge would bring to the target branch, as history tells. */
export interface CommitsToLand {
  /** Where they begin. */
  readonly bases: MergeBases;
  readonly commits: readonly GitCommit[];
}

/** One whose commits land with another one. A merged one landed without them, if at all: its author may just say so. */
export interface IncludedPullRequest extends StackItem {
  readonly status: StatusName;
}

/** The other pull requests that one stands on: their commits would come along. */
export interface PullRequestsBelow {
  /** The nearest that is open. It is reviewed by itself, and has to land first. */
  readonly open: StackItem | null;
  /** Those above that one that needn't land first. */
  readonly included: readonly IncludedPullRequest[];
  /** What is left to be reviewed with this one. */
  readonly own: CommitsToLand;
}

/** Leaves out a commit with all that it stands on. */
export function commitsAbove(id: string, { bases, commits }: CommitsToLand): CommitsToLand {
  const below = commitDistances(id, new Map(commits.map((commit) => [commit.hash, commit])));
  return {
    bases: [id, ...bases.filter((base) => !below.has(base))],
    commits: commits.filter(({ hash }) => !below.has(hash)),
  };
}

type KnownPr = Pick<PatchPrSummary, "id" | "status" | "currentSubject" | "originalSubject">;

/** Another pull request, at a commit that it ends with, or once did. */
interface Other extends IncludedPullRequest {
  readonly commitId: string;
  /** Since when, in unix seconds. */
  readonly at: number;
  /** Whether the author or a maintainer opened it. Anybody can name somebody else's commit. */
  readonly isEntitled: boolean;
}

function othersAmong(
  tips: readonly NamedTip[],
  event: NostrEvent,
  prs: ReadonlyMap<string, KnownPr>,
  judge: Judge,
): Other[] {
  return tips.flatMap(({ pr, commitId, at }) => {
    const { status, currentSubject, originalSubject } = prs.get(pr.id) ?? {};
    if (pr.id === event.id || !status || status === "deleted") return [];
    const subject = currentSubject || originalSubject || "";
    return { rootId: pr.id, subject, status, commitId, at, isEntitled: judge(pr, event) };
  });
}

const isOpen = ({ status }: Other) => status === "open" || status === "draft";

/** Whoever named a commit before it was made has copied it from somebody whose clock is ahead. */
const isTooEarly = ({ at }: Other, commit: GitCommit | undefined) => at < (commitTimestamp(commit) ?? 0);

/** Clocks may be apart. Nobody is warned of an open one that may be a mere copy. */
function wasBefore(other: Other, time: number, commit: GitCommit | undefined): boolean {
  return isOpen(other)
    ? isDatedAhead({ created_at: time }, other.at) && !isTooEarly(other, commit)
    : !isDatedAhead({ created_at: other.at }, time);
}

function copiesLast(others: readonly Other[], commit: GitCommit | undefined): Other[] {
  return others.toSorted((a, b) => Number(isTooEarly(a, commit)) - Number(isTooEarly(b, commit)));
}

/**
 * Finds them by the commits that they end with, nearest first. One that the author or a maintainer opened has to land
 * first; so has the first that named a commit of which the author says that it isn't theirs.
 */
export function findPullRequestsBelow(
  { event, tip }: Pick<PrItem, "event" | "tip">,
  toLand: CommitsToLand,
  /** Oldest first. */
  tips: readonly NamedTip[],
  prs: ReadonlyMap<string, KnownPr>,
  judge: Judge,
): PullRequestsBelow {
  const byId = new Map(toLand.commits.map((commit) => [commit.hash, commit]));
  const withAncestors = (id: string | undefined): ReadonlySet<string> =>
    new Set(id && byId.has(id) ? commitDistances(id, byId).keys() : []);

  const ofOthers = withAncestors(tip.explicitMergeBase);
  const othersAt = groupBy(othersAmong(tips, event, prs, judge), ({ commitId }) => commitId);
  const versions = tips
    .filter(({ pr }) => pr.id === event.id)
    .map(({ commitId, at }) => ({ commitId, at, commits: withAncestors(commitId) }));
  /** What was built on it, and taken into it since, waits for it. */
  const isBuiltOnIt = (id: string) => {
    const ancestors = withAncestors(id);
    return versions.some(({ commitId }) => commitId !== id && ancestors.has(commitId));
  };

  const included = new Map<string, IncludedPullRequest>();
  /** Since when commits have been part of another one that ends above them: whoever names one later has copied it. */
  const partSince = new Map<string, number>();
  for (const id of withAncestors(tip.commitId)) {
    const commit = byId.get(id);
    const named = id === tip.commitId ? [] : (othersAt.get(id) ?? []);
    const entitled = named.filter(({ isEntitled }) => isEntitled);
    const since = partSince.get(id) ?? Infinity;
    const strangers = named.filter(({ at, isEntitled }) => !isEntitled && at <= since);
    const others = entitled.length > 0 ? entitled : copiesLast(strangers, commit);
    const mayHaveToLand = ofOthers.has(id) ? others.slice(0, 1) : [];
    const open = [...entitled, ...mayHaveToLand].find(isOpen);
    if (open && !isBuiltOnIt(id))
      return { open, included: [...included.values()], own: commitsAbove(id, toLand) };
    const ownSince = versions.find(({ commits }) => commits.has(id))?.at ?? Infinity;
    const first = others.find(
      (other) =>
        (!isOpen(other) && (other.isEntitled || ofOthers.has(id))) || wasBefore(other, ownSince, commit),
    );
    if (first) included.set(first.rootId, first);
    const [owner] = others;
    if (!owner || isTooEarly(owner, commit)) continue;
    for (const part of withAncestors(id))
      partSince.set(part, Math.min(partSince.get(part) ?? Infinity, owner.at));
  }
  return { open: null, included: [...included.values()], own: toLand };
}

/**
 * The open pull request at whose commit another one began, as its author says: enough to wait for it while no history can
 * be read.
 */
export function findClaimedParent(
  { event }: Pick<PrItem, "event">,
  /** Those with that commit. */
  tips: readonly NamedTip[],
  prs: ReadonlyMap<string, KnownPr>,
  judge: Judge,
): StackItem | null {
  return othersAmong(tips, event, prs, judge).find((other) => other.isEntitled && isOpen(other)) ?? null;
}
