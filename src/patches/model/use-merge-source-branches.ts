/*
 * Picks the merges out of a list of commits and has the git pool look up which branches they came
 * from, giving an empty map until there is an answer.
 */
import { useMemo } from "react";
import type { GitCommit } from "@/git/objects/commit-objects";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import { candidateHeads, findMergeSources } from "./merge-source-branches";

/**
 * One shared map, so that renders without an answer all return the same object.
 */
const NO_NAMES: ReadonlyMap<string, string> = new Map();

/** The names of the branches that merges among the commits came from, by the merge's hash, as far as they are found. */
export function useMergeSourceBranches(
  commits: readonly GitCommit[] | undefined,
  targetBranch: string | undefined,
): ReadonlyMap<string, string> {
  const { git } = useRepoContext();
  const effectiveRefs = usePoolStatePart(git, ({ effectiveRefs }) => effectiveRefs);
  const heads = useMemo(() => candidateHeads(effectiveRefs, targetBranch), [effectiveRefs, targetBranch]);
  const merges = (commits ?? []).filter(({ parents }) => parents.length > 1).map(({ hash }) => hash);
  // Made of the contents, so new arrays with equal hashes and heads give the same key; without
  // merges or heads it is undefined.
  const key = merges.length > 0 && heads.length > 0 ? JSON.stringify([merges, heads]) : undefined;
  const { state } = useGitReadState(git.pool, key, {
    read: (pool, signal) => findMergeSources(pool, commits ?? [], heads, signal),
  });
  return state.status === "read" ? state.value : NO_NAMES;
}
