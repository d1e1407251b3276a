import type { GitServerPool } from "@/git/pool/git-server-pool";
import { countCommitsBehind } from "@/git/pool/history-queries";
import { useGitReadState } from "@/git/pool/use-git-read";
import type { PrCommitRange } from "./use-pr-commits";

/** How many commits a pull request and its target branch have added since they parted, as far as that is known. */
export interface PrDivergence {
  readonly ahead?: number;
  readonly behind?: number;
}

type BranchingPoint = Pick<PrCommitRange, "baseCommitId" | "fallbackUrls">;

/** Null when both parted too long ago to count, or in commits that the branch doesn't have. */
async function countBehind(
  pool: GitServerPool,
  { baseCommitId, fallbackUrls }: BranchingPoint,
  targetHead: string,
  signal: AbortSignal,
): Promise<number | null | undefined> {
  const behind = await countCommitsBehind(pool, baseCommitId.toLowerCase(), signal, targetHead, fallbackUrls);
  if (typeof behind === "number") return behind;
  return behind === "unread" || behind === "aborted" ? undefined : null;
}

/** Without a place on the branch, the number of commits would say nothing either. */
export function usePrDivergence(
  pool: GitServerPool | undefined,
  base: BranchingPoint | undefined,
  targetHead: string | undefined,
  ahead: number | undefined,
): PrDivergence {
  const { state } = useGitReadState(pool, base && targetHead && `${base.baseCommitId}..${targetHead}`, {
    read: async (pool, signal) =>
      base && targetHead ? countBehind(pool, base, targetHead, signal) : undefined,
  });
  const behind = state.status === "read" ? state.value : undefined;
  if (behind === null) return {};
  return { ...(ahead && { ahead }), ...(behind !== undefined && { behind }) };
}
