import { findMergedInGroups } from "@/code/history/commit-graph-layout";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { branchName } from "@/lib/ref-name";

const MERGE_SOURCE_MAX_HEADS = 8;
const MERGE_SOURCE_HISTORY_DEPTH = 200;

/** The tip of a branch that merged commits may have come from. */
interface CandidateHead {
  readonly name: string;
  readonly commitId: string;
}

/** The branches that most merges are made from, the likeliest first. */
export function candidateHeads(
  effectiveRefs: GitPoolState["effectiveRefs"],
  targetBranch: string | undefined,
): CandidateHead[] {
  const rankOf = (name: string) => (name === targetBranch ? 0 : name === "main" || name === "master" ? 1 : 2);
  return [...effectiveRefs]
    .flatMap(([ref, { commitId }]) => {
      const name = branchName(ref);
      return name === undefined ? [] : { name, commitId };
    })
    .sort((a, b) => rankOf(a.name) - rankOf(b.name) || (a.name < b.name ? -1 : 1))
    .slice(0, MERGE_SOURCE_MAX_HEADS);
}

/** The branch that each merge took its commits from, by the merge's hash, where one of the heads has them. */
export async function findMergeSources(
  pool: Pick<GitServerPool, "getCommitHistory">,
  commits: readonly GitCommit[],
  heads: readonly CandidateHead[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const merged = findMergedInGroups(commits);
  const merges = merged?.spine.filter(({ hash }) => merged.groups.has(hash)) ?? [];
  const sources = new Map<string, string>();
  const attribute = (name: string, reached: ReadonlySet<string>) => {
    for (const { hash, parents } of merges)
      if (!sources.has(hash) && parents.slice(1).some((parent) => reached.has(parent)))
        sources.set(hash, name);
  };
  for (const { name, commitId } of heads) attribute(name, new Set([commitId]));
  for (const { name, commitId } of heads) {
    if (sources.size === merges.length || signal.aborted) break;
    const history = await pool.getCommitHistory(commitId, MERGE_SOURCE_HISTORY_DEPTH, signal);
    attribute(name, new Set((history ?? []).map(({ hash }) => hash)));
  }
  return sources;
}
