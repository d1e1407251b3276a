import type { RepositoryState } from "@/events/repository/state-event";
import type { GitPoolState } from "@/git/pool/pool-state";

export interface DefaultBranch {
  readonly defaultBranchName: string | undefined;
  readonly defaultBranchHead: string | undefined;
}

/** What most servers have in place of a signed commit that none of them has, as after a push that all refused. */
export function substituteHead({ warning }: Pick<GitPoolState, "warning">): string | undefined {
  return warning?.kind === "state-commit-unavailable" ? warning.substituteCommitId : undefined;
}

/** The branch that the signed state names, and the commit it is at: a commit proven by servers comes first. */
export function resolveDefaultBranch(
  poolState: Pick<GitPoolState, "defaultBranch" | "authoritativeHead" | "latestCommit" | "warning">,
  repoState: RepositoryState | null | undefined,
): DefaultBranch {
  return {
    defaultBranchName: repoState?.headBranch ?? poolState.defaultBranch,
    defaultBranchHead:
      substituteHead(poolState) ??
      poolState.authoritativeHead?.commitId ??
      repoState?.headCommitId ??
      poolState.latestCommit?.hash,
  };
}
