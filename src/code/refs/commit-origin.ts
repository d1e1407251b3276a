import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits, MOST_COMMITS_APART } from "@/git/pool/history-queries";

/** Whether a commit is proven to lead to another. Who hides the commits between them proves nothing. */
export async function isProvenToLeadTo(
  pool: Pick<GitServerPool, "getCommitHistory" | "getSingleCommit" | "isWholeHistory">,
  ancestor: string,
  head: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const found = await compareCommits(pool, head, ancestor, { signal });
  if (typeof found !== "string") return found.headOnlyCommits.length === 0;
  // Shallow copies end too early to compare the two, yet may hold all that lies between them.
  const history = await pool.getCommitHistory(head, MOST_COMMITS_APART, signal);
  return history?.some(({ hash }) => hash === ancestor) ?? false;
}
