import type { GitServerPool } from "@/git/pool/git-server-pool";
import { countCommitsBehind } from "@/git/pool/history-queries";
import { type GitRead, useGitReadState } from "@/git/pool/use-git-read";
import type { PrCommitRange } from "./use-pr-commits";

/** How the commit that a pull request was branched off from stands to its target branch. */
export type PrDivergence =
  /** So many commits have been added to the branch since. */
  | { readonly kind: "behind"; readonly count: number }
  /** The branch doesn't have it. */
  | { readonly kind: "apart" }
  /** They parted too long ago to count, or in commits that no server has. */
  | { readonly kind: "unknown" };

/** Undefined when the servers didn't answer. */
export async function measureDivergence(
  pool: Parameters<typeof countCommitsBehind>[0],
  { baseCommitId, fallbackUrls }: Pick<PrCommitRange, "baseCommitId" | "fallbackUrls">,
  targetHead: string,
  signal: AbortSignal,
): Promise<PrDivergence | undefined> {
  const base = baseCommitId.toLowerCase();
  const behind = await countCommitsBehind(pool, base, signal, targetHead, fallbackUrls);
  if (typeof behind === "number") return { kind: "behind", count: behind };
  if (behind === undefined || behind === "unrelated") return { kind: "apart" };
  return behind === "too-far" || behind === "missing" ? { kind: "unknown" } : undefined;
}

/** Counts anew whenever either commit is another one; waits while one of them is unknown. */
export function usePrDivergence(
  pool: GitServerPool | undefined,
  base: Pick<PrCommitRange, "baseCommitId" | "fallbackUrls"> | undefined,
  targetHead: string | undefined,
): GitRead<PrDivergence> {
  const { state } = useGitReadState<PrDivergence>(
    pool,
    base && targetHead && `${base.baseCommitId}..${targetHead}`,
    {
      read: async (pool, signal) =>
        base && targetHead ? measureDivergence(pool, base, targetHead, signal) : undefined,
    },
  );
  return state;
}
