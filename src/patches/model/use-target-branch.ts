import { useEffect } from "react";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import { isValidGitRefName } from "@/git/ref-name";
import { resolveDefaultBranch } from "@/repo/default-branch";
import { useRepoContext, useRepoState } from "@/repo/repo-context";

/** The branch that a pull request is to land on. */
export interface TargetBranchInfo {
  /** Undefined while nobody has told which branch is the default one. */
  readonly targetBranchName: string | undefined;
  /** A stranger may have named a branch that git doesn't allow. */
  readonly targetBranchValid: boolean;
  /** The commit it is at; undefined while that isn't known. */
  readonly targetBranchHead: string | undefined;
  readonly defaultBranchName: string | undefined;
  readonly targetIsDefaultBranch: boolean;
}

/** A pull request that names no branch is meant for the default one. */
export function useTargetBranch(prTargetBranch: string | undefined): TargetBranchInfo {
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  const poolState = usePoolState(git);
  const { authoritativeRefs } = poolState;
  const { defaultBranchName, defaultBranchHead } = resolveDefaultBranch(poolState, repoState);
  const targetBranchName = prTargetBranch ?? defaultBranchName;
  const targetBranchValid = targetBranchName === undefined || isValidGitRefName(targetBranchName);
  const targetIsDefaultBranch = prTargetBranch === undefined || prTargetBranch === defaultBranchName;
  const ref = !targetIsDefaultBranch && targetBranchValid ? `refs/heads/${targetBranchName}` : undefined;

  const { pool } = git;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other refs are a reason to ask again
  useEffect(() => {
    if (ref !== undefined) void pool?.resolveRef(ref);
  }, [pool, ref, authoritativeRefs]);

  const ownHead = ref === undefined ? undefined : authoritativeRefs.get(ref)?.commitId;
  return {
    targetBranchName,
    targetBranchValid,
    targetBranchHead: targetIsDefaultBranch && targetBranchValid ? defaultBranchHead : ownHead,
    defaultBranchName,
    targetIsDefaultBranch,
  };
}
