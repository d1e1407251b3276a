import { useEffect, useMemo } from "react";
import { distinctUntilChanged, map } from "rxjs";
import { getStateCommit } from "@/events/repository/state-event";
import { commitOn } from "@/git/pool/clone-url-tracker";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { isValidGitRefName } from "@/git/ref-name";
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
  const { defaultBranchName, defaultBranchHead } = useDefaultBranch();
  const targetBranchName = prTargetBranch ?? defaultBranchName;
  const targetBranchValid = targetBranchName === undefined || isValidGitRefName(targetBranchName);
  const targetIsDefaultBranch = prTargetBranch === undefined || prTargetBranch === defaultBranchName;
  const ref = !targetIsDefaultBranch && targetBranchValid ? `refs/heads/${targetBranchName}` : undefined;

  const { pool } = git;
  useEffect(() => {
    if (!pool || ref === undefined) return;
    // Other refs are a reason to ask again.
    const refs$ = pool.observable.pipe(
      map(({ authoritativeRefs }) => authoritativeRefs),
      distinctUntilChanged(),
    );
    const asking = refs$.subscribe(() => void pool.resolveRef(ref));
    return () => asking.unsubscribe();
  }, [pool, ref]);

  const ownHead = usePoolStatePart(git, ({ authoritativeRefs }) =>
    ref === undefined ? undefined : authoritativeRefs.get(ref)?.commitId,
  );
  const refName = `refs/heads/${targetBranchName}`;
  const signedHead = getStateCommit(repoState?.event, refName);
  const hasArrived = usePoolStatePart(git, ({ urls }) =>
    [...urls.values()].some((server) => signedHead && commitOn(server, refName) === signedHead),
  );
  const unmovedBranch = findUnmovedBranch(attempt, repoState?.event, hasArrived);
  const knownHead = targetIsDefaultBranch && targetBranchValid ? defaultBranchHead : ownHead;
  const targetBranchHead = unmovedBranch?.head ?? knownHead;
  return useMemo(
    () => ({
      targetBranchName,
      targetBranchValid,
      targetBranchHead,
      unmovedBranch,
      defaultBranchName,
      targetIsDefaultBranch,
    }),
    [
      targetBranchName,
      targetBranchValid,
      targetBranchHead,
      unmovedBranch,
      defaultBranchName,
      targetIsDefaultBranch,
    ],
  );
}
