import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits } from "@/git/pool/history-queries";

type Pool = Pick<GitServerPool, "getCommitHistory" | "isWholeHistory" | "getSingleCommit">;

const MOST_COMMITS_APART = 5_000;

/**
 * Where a pull request parted from its target. Once it is merged, that is where it had parted before; undefined when
 * that can't be told, as after a fast-forward. Fails when too little of the histories can be read.
 */
export async function findMergeBase(
  pool: Pool,
  targetHead: string,
  tip: string,
  fallbackUrls: readonly string[],
  signal: AbortSignal,
): Promise<string | undefined> {
  const options = { signal, fallbackUrls, limit: MOST_COMMITS_APART };
  for (let target: string | undefined = targetHead; target !== undefined; ) {
    const comparison = await compareCommits(pool, target, tip, options);
    if (typeof comparison === "string")
      throw new Error("No git server has the commits since it was branched off.");
    if (comparison.mergeBaseId !== tip) return comparison.mergeBaseId;
    const merge = comparison.baseOnlyCommits.findLast(({ parents }) => parents.indexOf(tip) > 0);
    target = merge?.parents[0];
  }
  return undefined;
}
