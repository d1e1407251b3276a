import { useMemo } from "react";
import type { StackItem } from "@/events/threads/pull-request-stacks";
import type { MergeBases } from "@/git/commit-graph";
import { isConcluded } from "@/git/pool/pool-state";
import { type GitRead, useGitRead } from "@/git/pool/use-git-read";
import { hasGitServers, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import type { PrItem } from "./pull-request-model";
import { findPullRequestStart, type PullRequestStart } from "./pull-request-start";

export interface MergeBase {
  /** What a pull request is shown against. */
  readonly bases: MergeBases | undefined;
  /** Only its author says so, who may leave out commits: history hasn't told yet. */
  readonly isClaimed: boolean;
  /** Where it began, as history tells. */
  readonly start: GitRead<PullRequestStart>;
  /** What the target has gained since, in commits; undefined while only its author tells where it began. */
  readonly behindCount: number | undefined;
  readonly computing: boolean;
  readonly recovery: RecoveryState;
}

/**
 * Where a pull request parted from its target branch: what its author says shows at once, until history tells. A false
 * claim would hide commits from those who review it. Only what stands on another open pull request is shown without
 * the commits of that one, which is reviewed by itself and has to land first.
 */
export function useMergeBase(
  { itemType, tip }: Pick<PrItem, "itemType" | "tip">,
  targetHead: string | undefined,
  openStackParent: StackItem | null | undefined,
): MergeBase {
  const { git } = useRepoContext();
  const isOver = usePoolStatePart(git, isConcluded);
  const { commitId, explicitMergeBase: claim, cloneUrls } = tip;
  const isClaimEnough = claim !== undefined && openStackParent !== null;
  const isWanted = itemType === "pr" && commitId !== undefined;
  const canRead = targetHead !== undefined || isOver;
  const { state, recovery } = useGitRead(
    git.pool,
    isWanted && canRead ? [targetHead, commitId, ...cloneUrls].join(" ") : undefined,
    {
      place: commitId ?? "",
      context: "availability",
      read: async (pool, signal) => {
        if (targetHead === undefined || commitId === undefined) return undefined;
        const start = await findPullRequestStart(pool, { tip: commitId, targetHead, cloneUrls }, signal);
        return start && { targetHead, start };
      },
    },
  );
  const found = isWanted && state.status === "read" && !isClaimEnough ? state.value.start : undefined;
  const claimed = useMemo((): MergeBases | undefined => (claim ? [claim] : undefined), [claim]);
  const bases = found?.bases ?? claimed;
  const isReading = state.status === "reading" && hasGitServers(git);
  return {
    bases,
    isClaimed: isWanted && bases !== undefined && !found && !openStackParent,
    start: startOf(state, targetHead),
    behindCount: found?.isMerged === false ? found.behindCount : undefined,
    computing: isWanted && !bases && isReading,
    recovery,
  };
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
