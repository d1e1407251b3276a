import type { Judge } from "@/events/authority/who-may-change-items";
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

/** One that landed without these commits, if at all: its author may have called it merged. */
export interface EndedPullRequest extends StackItem {
  readonly status: "closed" | "resolved";
}

/** The other pull requests that one stands on: their commits would come along. */
export interface PullRequestsBelow {
  /** The nearest that is open. It is reviewed by itself, and has to land first. */
  readonly open: StackItem | null;
  /** Those above that one which are no longer open. */
  readonly ended: readonly EndedPullRequest[];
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
  /** As far as clocks tell: they may be apart. */
  const wasBefore = ({ commitId, at }: NamedTip) =>
    !versions.some((own) => own.commits.has(commitId) && isDatedAhead({ created_at: at }, own.at));
  /** What was built on it, and taken into it since, waits for it. */
  const isBuiltOnIt = (id: string) => {
    const ancestors = withAncestors(id);
    return versions.some(({ commitId }) => commitId !== id && ancestors.has(commitId));
  };
  const statusOf = ({ pr }: NamedTip) => prs.get(pr.id)?.status;
  const isOpen = (other: NamedTip) => statusOf(other) === "open" || statusOf(other) === "draft";
  const itemOf = ({ pr: { id } }: NamedTip): StackItem => {
    const { currentSubject, originalSubject } = prs.get(id) ?? {};
    return { rootId: id, subject: currentSubject || originalSubject || "" };
  };

  const ended = new Map<string, EndedPullRequest>();
  for (const id of withAncestors(tip.commitId)) {
    const named = others.get(id) ?? [];
    const mayHaveToLand = [...named.filter(isEntitled), ...(ofOthers.has(id) ? named.slice(0, 1) : [])];
    const open = mayHaveToLand.find(isOpen);
    if (open && !isBuiltOnIt(id))
      return { open: itemOf(open), ended: [...ended.values()], own: commitsAbove(id, toLand) };
    for (const other of named) {
      const status = statusOf(other);
      if ((status === "closed" || status === "resolved") && (isEntitled(other) || wasBefore(other)))
        ended.set(other.pr.id, { ...itemOf(other), status });
    }
  }
  return { open: null, ended: [...ended.values()], own: toLand };
}
