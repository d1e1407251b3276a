import type { CommitRange } from "@/diff/commit-diff";
import { excludeCommitsReachableFrom } from "@/git/commit-graph";
import { isFullCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { comparedCommit, compareHistories } from "@/git/pool/history-queries";
import { type GitRead, useGitRead } from "@/git/pool/use-git-read";
import { explainNoAnswer } from "@/patches/model/pull-request-start";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";

/** The commits between two others never change, so whoever comes back to them has them at once. */
const known = new WeakMap<GitServerPool, Map<string, readonly GitCommit[]>>();

const keyOf = ({ tipCommitId, bases }: CommitRange) => `${bases}..${tipCommitId}`.toLowerCase();

type Pool = Pick<GitServerPool, "getCommitHistory" | "isWholeHistory">;

/** All commits that the tip has and the bases lack, oldest first. Undefined when no server gave them. */
export async function readPrCommits(
  pool: Pool,
  { tipCommitId, bases, fallbackUrls }: CommitRange,
  signal: AbortSignal,
): Promise<readonly GitCommit[] | undefined> {
  const ids = [tipCommitId, ...bases].map((id) => id.toLowerCase());
  const [tip, base, ...otherBases] = ids;
  if (base === tip) return [];
  if (!ids.every(isFullCommitId)) throw new Error("This pull request names no full commit ID.");
  // The base too may be with its author only: the tip of another pull request.
  const [to, from] = ids.map((id) => comparedCommit(pool, id, signal, fallbackUrls));
  const found = from && to && (await compareHistories(from, to, { signal }));
  if (!found || typeof found === "string") return found && explainNoAnswer(found);
  return excludeCommitsReachableFrom(found.headOnlyCommits, otherBases).toReversed();
}

/** The commits of a version, oldest first, and the offer to read them again when that failed. */
export function usePrCommits(
  pool: GitServerPool | undefined,
  range: CommitRange | undefined,
): { state: GitRead<readonly GitCommit[]>; recovery: RecoveryState } {
  return useGitRead(pool, range && keyOf(range), {
    peek: (pool) => range && known.get(pool)?.get(keyOf(range)),
    read: async (pool, signal) => {
      const commits = range && (await readPrCommits(pool, range, signal));
      if (!range || !commits) return undefined;
      const ofPool = known.get(pool) ?? new Map<string, readonly GitCommit[]>();
      known.set(pool, ofPool.set(keyOf(range), commits));
      return commits;
    },
    context: "availability",
  });
}
