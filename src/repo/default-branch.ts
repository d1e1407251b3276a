import type { RepositoryState } from "@/events/repository/state-event";
import type { GitPoolState } from "@/git/pool/pool-state";

export interface DefaultBranch {
  readonly defaultBranchName: string | undefined;
  readonly defaultBranchHead: string | undefined;
}

/** The default branch and the commit it is at, whatever source pages show; as signed, where no git server can be asked. */
export function resolveDefaultBranch(
  { headRef, authoritativeHead }: Pick<GitPoolState, "headRef" | "authoritativeHead">,
  repoState: RepositoryState | null | undefined,
): DefaultBranch {
  if (headRef === undefined)
    return { defaultBranchName: repoState?.headBranch, defaultBranchHead: repoState?.headCommitId };
  return {
    defaultBranchName: headRef.replace(/^refs\/heads\//, ""),
    defaultBranchHead: authoritativeHead?.commitId,
  };
}
