import { commitDistances } from "@/git/commit-graph";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits } from "@/git/pool/history-queries";
import type { CommitsOrCount } from "@/git/wire/upload-pack";

/** More are not read to find out that a commit is on a branch after all. */
const MOST_COMMITS = 2_000;

/**
 * Whether a commit is known not to be in the history of a branch. What nobody can tell leaves no doubt. No server can hide
 * by itself that a commit is a stranger's, nor call one of the branch so while another shows how the branch leads there.
 */
export async function isKnownToBeElsewhere(
  pool: Pick<GitServerPool, "getCommitHistory" | "getSingleCommit" | "isWholeHistory" | "getCommitsBeyond">,
  commitId: string,
  head: string,
  signal?: AbortSignal,
): Promise<boolean> {
  let isTold = false;
  const isBeyondBranch = (answer: CommitsOrCount) => {
    isTold = true;
    return typeof answer === "number" || answer.some(({ hash }) => hash === commitId);
  };
  const leadsThere = (answer: CommitsOrCount) =>
    typeof answer === "object" &&
    commitDistances(head, new Map(answer.map((commit) => [commit.hash, commit]))).has(commitId);
  if (await pool.getCommitsBeyond([commitId], [head], MOST_COMMITS, signal, isBeyondBranch))
    return !(await pool.getCommitsBeyond([head], [commitId], MOST_COMMITS, signal, leadsThere));
  if (isTold) return false;
  const found = await compareCommits(pool, head, commitId, { signal, limit: MOST_COMMITS });
  if (typeof found === "string") return found === "unrelated";
  return found.isCertain && found.headOnlyCommits.length > 0;
}
