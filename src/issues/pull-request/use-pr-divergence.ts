import type { GitServerPool } from "@/git/pool/git-server-pool";
import { countCommitsBehind } from "@/git/pool/history-queries";
import { useGitReadState } from "@/git/pool/use-git-read";
import type { MergeBase } from "@/patches/model/use-merge-base";

/** How many commits a pull request and its target branch have added since they parted, as far as that is known. */
interface PrDivergence {
  readonly ahead?: number;
  readonly behind?: number;
}

/** Null when both parted too long ago to count, or in commits that the branch doesn't have. */
async function countBehind(
  pool: GitServerPool,
  base: string,
  targetHead: string,
  fallbackUrls: readonly string[],
  signal: AbortSignal,
): Promise<number | null | undefined> {
  const behind = await countCommitsBehind(pool, base.toLowerCase(), signal, targetHead, fallbackUrls);
  if (typeof behind === "number") return behind;
  return behind === "unread" || behind === "aborted" ? undefined : null;
}

/** Without a place on the branch, the number of commits would say nothing either. */
export function usePrDivergence(
  pool: GitServerPool | undefined,
  { bases, behindCount }: MergeBase,
  fallbackUrls: readonly string[],
  targetHead: string | undefined,
  ahead: number | undefined,
): PrDivergence {
  const base = behindCount === undefined ? bases?.[0] : undefined;
  const { state } = useGitReadState(pool, base && targetHead && `${base}..${targetHead}`, {
    read: async (pool, signal) =>
      base && targetHead ? countBehind(pool, base, targetHead, fallbackUrls, signal) : undefined,
  });
  const behind = behindCount ?? (state.status === "read" ? state.value : undefined);
  if (behind === null) return {};
  return { ...(ahead && { ahead }), ...(behind !== undefined && { behind }) };
}
