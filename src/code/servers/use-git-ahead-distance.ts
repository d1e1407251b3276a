import { commitTimestamp } from "@/git/objects/commit-text";
import { isBeyondSigned } from "@/git/pool/pool-state";
import { useSingleCommit } from "@/git/pool/use-commit";
import { formatTimeBetween } from "@/lib/time-text";
import { useRepoState } from "@/repo/repo-context";
import type { GitPage } from "../git-page-frame";

/** By how much servers are ahead of the signed state on the default branch, in words. */
export function useGitAheadDistance({
  pool,
  poolState,
}: Pick<GitPage, "pool" | "poolState">): string | undefined {
  const { repoState } = useRepoState();
  const { authoritativeHead: head } = poolState;
  const time = commitTimestamp(useSingleCommit(pool, head?.commitId, !isBeyondSigned(head)));
  if (time === undefined || !repoState) return undefined;
  return formatTimeBetween(time, repoState.event.created_at) ?? undefined;
}
