import { useEffect, useMemo } from "react";
import { distinctUntilChanged, map } from "rxjs";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { isValidGitRefName } from "@/git/ref-name";
import { useRepoContext } from "@/repo/repo-context";
import { useDefaultBranch } from "@/repo/use-default-branch";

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
  const targetBranchHead = targetIsDefaultBranch && targetBranchValid ? defaultBranchHead : ownHead;
  return useMemo(
    () => ({
      targetBranchName,
      targetBranchValid,
      targetBranchHead,
      defaultBranchName,
      targetIsDefaultBranch,
    }),
    [targetBranchName, targetBranchValid, targetBranchHead, defaultBranchName, targetIsDefaultBranch],
  );
}
