import type { Judge } from "@/events/authority/who-may-change-items";
import type { StatusName } from "@/events/items/status-event";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import type { NamedTip, StackItem } from "@/events/threads/pull-request-stacks";
import { commitDistances, type MergeBases } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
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

/**
 * Finds them by the commits that they end with, or once did. Anybody can open a pull request that names somebody else's
 * commit: only one of the author's own or of a maintainer has to land first, or the first that named a commit of which
 * the author says that it isn't theirs.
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
  const versions = tips
    .filter(({ pr }) => pr.id === event.id)
    .map(({ commitId, at }) => ({ commitId, at, commits: withAncestors(commitId) }));
  const others = groupBy(
    tips.filter(({ pr, commitId }) => pr.id !== event.id && commitId !== tip.commitId),
    ({ commitId }) => commitId,
  );

  const isEntitled = ({ pr }: NamedTip) => judge(pr, event);
  /** What was built on it, and taken into it since, waits for it. */
  const isBuiltOnIt = (id: string) => {
    const ancestors = withAncestors(id);
    return versions.some(({ commitId }) => commitId !== id && ancestors.has(commitId));
  };
  const statusOf = ({ pr }: NamedTip) => prs.get(pr.id)?.status;
  const isOpen = (other: NamedTip) => statusOf(other) === "open" || statusOf(other) === "draft";
  /** Whether it had the commit first. Clocks may be apart: nobody is warned of one that is open for a mere copy. */
  const wasBefore = (other: NamedTip) => {
    const own = versions.find(({ commits }) => commits.has(other.commitId))?.at ?? Infinity;
    return isOpen(other)
      ? isDatedAhead({ created_at: own }, other.at)
      : !isDatedAhead({ created_at: other.at }, own);
  };
  const itemOf = ({ pr: { id } }: NamedTip): StackItem => {
    const { currentSubject, originalSubject } = prs.get(id) ?? {};
    return { rootId: id, subject: currentSubject || originalSubject || "" };
  };

  const included = new Map<string, IncludedPullRequest>();
  for (const id of withAncestors(tip.commitId)) {
    const named = others.get(id) ?? [];
    const mayHaveToLand = [...named.filter(isEntitled), ...(ofOthers.has(id) ? named.slice(0, 1) : [])];
    const open = mayHaveToLand.find(isOpen);
    if (open && !isBuiltOnIt(id))
      return { open: itemOf(open), included: [...included.values()], own: commitsAbove(id, toLand) };
    const first = named.find((other) => (isEntitled(other) && !isOpen(other)) || wasBefore(other));
    const status = first && statusOf(first);
    if (status && status !== "deleted") included.set(first.pr.id, { ...itemOf(first), status });
  }
  return { open: null, included: [...included.values()], own: toLand };
}
