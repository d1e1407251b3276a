import { useEffect, useMemo } from "react";
import { getStateCommit } from "@/events/repository/state-event";
import { commitOn } from "@/git/pool/clone-url-tracker";
import { areRefsKnown, isConcluded } from "@/git/pool/pool-state";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { branchRef, isValidGitRefName } from "@/lib/ref-name";
import { findBranchHead } from "@/repo/default-branch";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { useDefaultBranch } from "@/repo/use-default-branch";
import { findUnmovedBranch, type MergeAttempt, type UnmovedBranch } from "../merge/merge-attempts";

/** The branch that a pull request is to land on. */
export interface TargetBranchInfo {
  /** Undefined while nobody has told which branch is the default one. */
  readonly targetBranchName: string | undefined;
  /** A stranger may have named a branch that git doesn't allow. */
  readonly targetBranchValid: boolean;
  /** The commit it is at; undefined while that isn't known. */
  readonly targetBranchHead: string | undefined;
  /** There is no such branch, rather than that nobody has told yet. */
  readonly isMissing: boolean;
  /** Set after a merge on this page whose push came to nothing. */
  readonly unmovedBranch: UnmovedBranch | undefined;
  readonly defaultBranchName: string | undefined;
  readonly targetIsDefaultBranch: boolean;
}

/** A pull request that names no branch is meant for the default one. */
export function useTargetBranch(
  prTargetBranch: string | undefined,
  attempt: MergeAttempt | undefined,
): TargetBranchInfo {
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  const { defaultBranchName } = useDefaultBranch();
  const targetBranchName = prTargetBranch ?? defaultBranchName;
  const targetBranchValid = targetBranchName === undefined || isValidGitRefName(targetBranchName);
  const targetIsDefaultBranch = prTargetBranch === undefined || prTargetBranch === defaultBranchName;
  const refName = targetBranchName === undefined ? undefined : branchRef(targetBranchName);

  const { pool } = git;
  useEffect(() => {
    if (refName && targetBranchValid) pool?.resolveRef(refName);
  }, [pool, targetBranchValid, refName]);

  const knownHead = usePoolStatePart(git, (refs) =>
    targetBranchValid ? findBranchHead(refs, repoState, targetBranchName) : undefined,
  );
  const signedHead = refName && getStateCommit(repoState?.event, refName);
  const hasArrived = usePoolStatePart(git, ({ urls }) =>
    [...urls.values()].some((server) => refName && signedHead && commitOn(server, refName) === signedHead),
  );
  const unmovedBranch = findUnmovedBranch(attempt, repoState?.event, hasArrived);
  const targetBranchHead = unmovedBranch?.head ?? knownHead;
  const areBranchesKnown = usePoolStatePart(git, (state) => isConcluded(state) && areRefsKnown(state));
  const isMissing = areBranchesKnown && targetBranchHead === undefined;
  return useMemo(
    () => ({
      targetBranchName,
      targetBranchValid,
      targetBranchHead,
      isMissing,
      unmovedBranch,
      defaultBranchName,
      targetIsDefaultBranch,
    }),
    [
      targetBranchName,
      targetBranchValid,
      targetBranchHead,
      isMissing,
      unmovedBranch,
      defaultBranchName,
      targetIsDefaultBranch,
    ],
  );
}
