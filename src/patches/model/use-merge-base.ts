import { useMemo } from "react";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import type { StackItem } from "@/events/threads/pull-request-stacks";
import type { MergeBases } from "@/git/commit-graph";
import { isConcluded } from "@/git/pool/pool-state";
import { type GitRead, useGitRead } from "@/git/pool/use-git-read";
import { hasGitServers, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import type { PrItem } from "./pull-request-model";
import { findPullRequestStart, type PullRequestStart, UNKNOWN_START } from "./pull-request-start";
import {
  type CommitsToLand,
  commitsAbove,
  findClaimedParent,
  findPullRequestsBelow,
  type IncludedPullRequest,
  type PullRequestsBelow,
} from "./pull-requests-below";
import { useNamedTips } from "./use-named-tips";
import type { TargetBranchInfo } from "./use-target-branch";

export interface MergeBase {
  /** What a pull request is shown against. */
  readonly bases: MergeBases | undefined;
  /** So many commits are its own; undefined until history has told. */
  readonly ownCount: number | undefined;
  /** Only its author says so, who may leave out commits: history hasn't told yet. */
  readonly isClaimed: boolean;
  /** Where it began, as history tells. */
  readonly start: GitRead<PullRequestStart>;
  /** The pull request that has to land first: null when there is none, undefined while it can't be known. */
  readonly openStackParent: StackItem | null | undefined;
  /** Those whose commits it would bring along. */
  readonly includedPrs: readonly IncludedPullRequest[];
  /** What the target has gained since, in commits; undefined while only its author tells where it began. */
  readonly behindCount: number | undefined;
  readonly computing: boolean;
  /** Undefined where no other try can help: there is no branch that it is for. */
  readonly recovery: RecoveryState | undefined;
}

/**
 * Where a pull request parted from its target branch: what its author says shows at once, until history tells. A false
 * claim would hide commits from those who review it. Only what stands on another open pull request is shown without
 * the commits of that one, which is reviewed by itself and has to land first.
 */
export function useMergeBase(
  pr: PrItem,
  { targetBranchHead: targetHead, isMissing }: Pick<TargetBranchInfo, "targetBranchHead" | "isMissing">,
): MergeBase {
  const { git } = useRepoContext();
  const isOver = usePoolStatePart(git, isConcluded);
  const { commitId, explicitMergeBase: claim, cloneUrls } = pr.tip;
  const isWanted = pr.itemType === "pr" && commitId !== undefined;
  const canRead = targetHead !== undefined || isOver;
  const { state, recovery } = useGitRead(
    git.pool,
    isWanted && canRead ? [targetHead, commitId, ...cloneUrls].join(" ") : undefined,
    {
      place: commitId ?? "",
      context: isMissing ? undefined : "availability",
      read: async (pool, signal) => {
        if (targetHead === undefined || commitId === undefined) return undefined;
        const start = await findPullRequestStart(pool, { tip: commitId, targetHead, cloneUrls }, signal);
        return start && { targetHead, start };
      },
    },
  );
  const told = isWanted && state.status === "read" ? state.value.start : undefined;
  const found = told?.status === "unknown" ? undefined : told;
  const toLand = found?.status === "unmerged" ? found : undefined;
  const below = usePullRequestsBelow(pr, toLand);
  const own = below?.own ?? (toLand && shownMeanwhile(toLand, claim));
  const bases = useSameBases(own?.bases ?? found?.bases ?? (claim ? [claim] : undefined));
  const isReading = state.status === "reading" && hasGitServers(git);
  const isUnreadable = isWanted && !found && !isReading;
  const claimedParent = useClaimedParent(pr, isUnreadable ? claim : undefined);
  return {
    bases,
    ownCount: own?.commits.length,
    isClaimed: isWanted && bases !== undefined && !found,
    start: startOf(state, targetHead),
    openStackParent: isWanted && (toLand || isReading) ? below?.open : claimedParent,
    includedPrs: below?.included ?? [],
    behindCount: toLand?.behindCount,
    computing: isWanted && !bases && isReading,
    recovery: isMissing ? undefined : recovery,
  };
}

/** Undefined while it may still be read, and when nobody says why it can't be. */
export function whyStartIsUnknown({ start, recovery }: MergeBase): string | undefined {
  if (!recovery) return "The branch that it is for does not exist.";
  if (start.status === "read" && start.value.status === "unknown") return UNKNOWN_START[start.value.reason];
  return start.status === "failed" ? start.reason : undefined;
}

/** It may stand on another pull request, of which nothing is known yet. */
function shownMeanwhile(toLand: CommitsToLand, claim: string | undefined): CommitsToLand {
  const isAmong = toLand.commits.some(({ hash }) => hash === claim);
  return claim && isAmong ? commitsAbove(claim, toLand) : toLand;
}

/** The same list as long as it names the same commits: all that is read of them hangs on it. */
function useSameBases(bases: MergeBases | undefined): MergeBases | undefined {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text names them
  return useMemo(() => bases, [bases?.join()]);
}

/** Undefined until it is known which other pull requests there are. */
function usePullRequestsBelow(pr: PrItem, toLand: CommitsToLand | undefined): PullRequestsBelow | undefined {
  const { repo } = useRepoContext();
  const named = useNamedTips(useMemo(() => toLand?.commits.map(({ hash }) => hash), [toLand]));
  const { event, tip } = pr;
  const { commitId, explicitMergeBase } = tip;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tip is another object with each answer to the item
  return useMemo(
    () =>
      toLand &&
      named &&
      findPullRequestsBelow({ event, tip }, toLand, named.tips, named.prs, judgeOfCode(repo)),
    [event, commitId, explicitMergeBase, toLand, named, repo],
  );
}

/** Null when there is none, undefined while it isn't known which other pull requests there are. */
function useClaimedParent({ event }: PrItem, claim: string | undefined): StackItem | null | undefined {
  const { repo } = useRepoContext();
  const named = useNamedTips(useMemo(() => (claim ? [claim] : undefined), [claim]));
  if (claim === undefined) return null;
  return named && findClaimedParent({ event }, named.tips, named.prs, judgeOfCode(repo));
}

/** What was found for an earlier commit of the target is still shown, but says nothing of a merge. */
function startOf(
  state: GitRead<{ targetHead: string; start: PullRequestStart }>,
  targetHead: string | undefined,
): GitRead<PullRequestStart> {
  if (state.status !== "read") return state;
  const { value } = state;
  return value.targetHead === targetHead ? { status: "read", value: value.start } : { status: "reading" };
}
