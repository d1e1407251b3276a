/*
 * Works out which branch of a repository is the default one and which commit it is at, from what
 * git servers report or from the signed state event. `resolveDefaultBranch` settles the name first
 * and hands it to `findBranchHead`.
 */
import { getStateCommit, type RepositoryState } from "@/events/repository/state-event";
import type { GitPoolState } from "@/git/pool/pool-state";
import { branchName, branchRef } from "@/lib/ref-name";

export interface DefaultBranch {
  readonly defaultBranchName: string | undefined;
  readonly defaultBranchHead: string | undefined;
}

type KnownRefs = Pick<GitPoolState, "headRef" | "authoritativeRefs">;

/** The commit that a branch is at, whatever source pages show; as signed, where no git server can be asked. */
export function findBranchHead(
  { headRef, authoritativeRefs }: KnownRefs,
  repoState: RepositoryState | null | undefined,
  branch: string | undefined,
): string | undefined {
  if (branch === undefined) return undefined;
  const ref = branchRef(branch);
  // The presence of `headRef` alone decides the source: once it is set, a branch missing from
  // `authoritativeRefs` gives undefined, without falling back to the signed state.
  return headRef === undefined ? getStateCommit(repoState?.event, ref) : authoritativeRefs.get(ref)?.commitId;
}

export function resolveDefaultBranch(
  refs: KnownRefs,
  repoState: RepositoryState | null | undefined,
): DefaultBranch {
  const name = branchName(refs.headRef) ?? repoState?.headBranch;
  return { defaultBranchName: name, defaultBranchHead: findBranchHead(refs, repoState, name) };
}
