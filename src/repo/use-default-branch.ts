/*
 * Works out the default branch from the git pool's state together with the repository state. Name
 * and head are picked separately and joined in a memo, so a pool change that leaves both equal
 * doesn't give callers a new object.
 */
import { useMemo } from "react";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { type DefaultBranch, resolveDefaultBranch } from "./default-branch";
import { useRepoContext, useRepoState } from "./repo-context";

/** The default branch of the open repository; the same object until it changes. */
export function useDefaultBranch(): DefaultBranch {
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  const defaultBranchName = usePoolStatePart(
    git,
    (state) => resolveDefaultBranch(state, repoState).defaultBranchName,
  );
  const defaultBranchHead = usePoolStatePart(
    git,
    (state) => resolveDefaultBranch(state, repoState).defaultBranchHead,
  );
  return useMemo(() => ({ defaultBranchName, defaultBranchHead }), [defaultBranchName, defaultBranchHead]);
}
