import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits } from "@/git/pool/history-queries";

/** More are not read to find out that a commit is on a branch after all. */
const MOST_COMMITS = 2_000;

/** Whether a commit is known not to be in the history of a branch. What nobody can tell leaves no doubt. */
export async function isKnownToBeElsewhere(
  pool: Pick<GitServerPool, "getCommitHistory" | "getSingleCommit" | "isWholeHistory" | "getCommitsBeyond">,
  commitId: string,
  head: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const beyondBranch = await pool.getCommitsBeyond([commitId], [head], MOST_COMMITS, signal);
  if (beyondBranch === undefined) {
    const found = await compareCommits(pool, head, commitId, { signal, limit: MOST_COMMITS });
    if (typeof found === "string") return found === "unrelated";
    return found.isCertain && found.headOnlyCommits.length > 0;
  }
  if (typeof beyondBranch === "object" && !beyondBranch.some(({ hash }) => hash === commitId)) return false;
  // Some servers send more than was asked for: the commits that lead there prove them wrong.
  const sinceCommit = await pool.getCommitsBeyond([head], [commitId], MOST_COMMITS, signal);
  return typeof sinceCommit !== "object" || !sinceCommit.some(({ parents }) => parents.includes(commitId));
}
