import type { AUTO_RETRY_SCHEDULES, RecoveryState } from "@/ui/feedback/use-auto-retry";
import type { GitCommit } from "../objects/commit-objects";
import type { GitServerPool } from "./git-server-pool";
import { type GitRead, type GitReading, useGitRead, useGitReadState } from "./use-git-read";

function commitReading(id = "", fallbackUrls?: readonly string[]): GitReading<GitCommit> {
  return {
    peek: (pool) => pool.cache.commits.peek(id.toLowerCase()),
    read: (pool, signal) => pool.getSingleCommit(id, signal, fallbackUrls),
  };
}

export function useCommit(
  pool: GitServerPool | undefined,
  id: string,
  {
    fallbackUrls = [],
    context,
  }: {
    /** Further servers that may have the commit. */
    fallbackUrls?: readonly string[] | undefined;
    context?: keyof typeof AUTO_RETRY_SCHEDULES;
  } = {},
): { state: GitRead<GitCommit>; recovery: RecoveryState } {
  return useGitRead(pool, [id, ...fallbackUrls].join("\n"), { ...commitReading(id, fallbackUrls), context });
}

/** One commit for a row of a list. With `skip` it isn't asked for. */
export function useCommitState(
  pool: GitServerPool | undefined,
  id: string | undefined,
  skip = false,
): GitRead<GitCommit> {
  return useGitReadState(pool, skip ? undefined : id, commitReading(id)).state;
}

/** The same for those that do without it while it is unknown. */
export function useSingleCommit(...request: Parameters<typeof useCommitState>): GitCommit | undefined {
  const state = useCommitState(...request);
  return state.status === "read" ? state.value : undefined;
}
