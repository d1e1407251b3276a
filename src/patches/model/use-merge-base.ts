import type { StackItem } from "@/events/threads/pull-request-stacks";
import { isConcluded } from "@/git/pool/pool-state";
import { useGitRead } from "@/git/pool/use-git-read";
import { hasGitServers, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { findMergeBase } from "./find-merge-base";
import type { PrItem } from "./pull-request-model";

export interface MergeBase {
  readonly mergeBase: string | undefined;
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
  const { commitId, explicitMergeBase, cloneUrls } = tip;
  const isClaimEnough = explicitMergeBase !== undefined && openStackParent !== null;
  const isWanted = itemType === "pr" && commitId !== undefined && !isClaimEnough;
  const canRead = targetHead !== undefined || isOver;
  const { state, recovery } = useGitRead(
    git.pool,
    isWanted && canRead ? [targetHead, commitId, ...cloneUrls].join(" ") : undefined,
    {
      place: commitId ?? "",
      context: "availability",
      read: async (pool, signal) => {
        if (targetHead === undefined || commitId === undefined) return undefined;
        return { found: await findMergeBase(pool, targetHead, commitId, cloneUrls, signal) };
      },
    },
  );
  const found = isWanted && state.status === "read" ? state.value.found : undefined;
  const mergeBase = found ?? explicitMergeBase;
  const isReading = state.status === "reading" && hasGitServers(git);
  return { mergeBase, computing: isWanted && !mergeBase && isReading, recovery };
}
