import type { RepositoryState } from "@/events/repository/state-event";
import type { GitPoolState } from "@/git/pool/pool-state";

export interface DefaultBranch {
  readonly defaultBranchName: string | undefined;
  readonly defaultBranchHead: string | undefined;
}

/** The branch that the signed state names, and the commit it is at: a commit proven by servers comes first. */
export function resolveDefaultBranch(
  poolState: Pick<GitPoolState, "defaultBranch" | "authoritativeHead" | "latestCommit">,
  repoState: RepositoryState | null | undefined,
): DefaultBranch {
  return {
    defaultBranchName: repoState?.headBranch ?? poolState.defaultBranch,
    defaultBranchHead:
      poolState.authoritativeHead?.commitId ?? repoState?.headCommitId ?? poolState.latestCommit?.hash,
  };
}
