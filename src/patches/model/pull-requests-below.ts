import type { Judge } from "@/events/authority/who-may-change-items";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import type { NamedTip, StackItem } from "@/events/threads/pull-request-stacks";
import { commitDistances, type MergeBases } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { groupBy } from "@/lib/group-by";
import type { PrItem } from "./pull-request-model";

/** What a merge would bring to the target branch, as history tells. */
export interface CommitsToLand {
  /** Where they begin. */
  readonly bases: MergeBases;
  readonly commits: readonly GitCommit[];
}

/** The other pull requests that one stands on: their commits would come along. */
export interface PullRequestsBelow {
  /** The nearest that is open. It is reviewed by itself, and has to land first. */
  readonly open: StackItem | null;
  /** Those above that one which were closed. */
  readonly closed: readonly StackItem[];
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
 * commit: only one of the author's own or of a maintainer has to land first, or one of whose commit the author says that
 * it isn't theirs. Of several that name the same commit, the first has proposed it.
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
  const ancestorsOf = (id: string | undefined) =>
    id && byId.has(id) ? commitDistances(id, byId) : undefined;
  const ofOthers = ancestorsOf(tip.explicitMergeBase);
  const ownTips = tips.filter(({ pr }) => pr.id === event.id);
  const ownSince = new Map<string, number>();
  for (const { commitId, at } of ownTips)
    for (const id of ancestorsOf(commitId)?.keys() ?? []) if (!ownSince.has(id)) ownSince.set(id, at);
  /** What was built on it, and taken into it since, would wait for it as well. */
  const isBuiltOnIt = (id: string) => {
    const ancestors = ancestorsOf(id);
    return ownTips.some(({ commitId }) => commitId !== id && ancestors?.has(commitId));
  };

  const statusOf = ({ pr }: NamedTip) => prs.get(pr.id)?.status;
  const isOpen = (named: NamedTip) => statusOf(named) === "open" || statusOf(named) === "draft";
  const isEntitled = ({ pr }: NamedTip) => judge(pr, event);
  const tipsAt = groupBy(
    tips.filter(({ pr, commitId }) => pr.id !== event.id && commitId !== tip.commitId),
    ({ commitId }) => commitId,
  );
  const closed = new Map<string, StackItem>();
  for (const id of ancestorsOf(tip.commitId)?.keys() ?? []) {
    const named = tipsAt.get(id) ?? [];
    const [first] = ofOthers?.has(id) ? named : [];
    const open =
      named.find((other) => isOpen(other) && isEntitled(other)) ??
      (first && isOpen(first) ? first : undefined);
    if (open && !isBuiltOnIt(id))
      return { open: itemOf(open), closed: [...closed.values()], own: commitsAbove(id, toLand) };
    const before = named.find((other) => other === first || other.at < (ownSince.get(id) ?? 0));
    if (before && statusOf(before) === "closed") closed.set(before.pr.id, itemOf(before));
  }
  return { open: null, closed: [...closed.values()], own: toLand };

  function itemOf({ pr: { id } }: NamedTip): StackItem {
    const { currentSubject, originalSubject } = prs.get(id) ?? {};
    return { rootId: id, subject: currentSubject || originalSubject || "" };
  }
}
