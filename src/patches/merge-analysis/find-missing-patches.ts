import { threeWayMergeTrees } from "@/diff/merging/three-way-merge-trees";
import type { PatchEvent } from "@/events/items/patch-event";
import { patchAuthorTimestamp } from "@/events/items/patch-identity";
import type { PatchRevisionChain } from "@/events/items/patch-revisions";
import { type MissingPatches, missingPatches } from "@/events/items/patch-series-gaps";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { readSeriesFiles } from "../commits/rebuild-commit";
import { applySeries } from "../merge/apply-patch-series";

/** How far back something is looked for that was put on a branch. */
export const APPLIED_DEPTH = 500;
/** Each comparison reads all directories of a commit, for everybody who opens the page, and anybody can send patches. */
const MOST_COMPARISONS = 40;

/** What a series lacks. What was left out because it is on the branch already isn't in doubt: nobody sends it again. */
export async function findMissingPatches(
  pool: GitServerPool,
  { chain, leftOut }: Pick<PatchRevisionChain, "chain" | "leftOut">,
  targetHead: string,
  signal: AbortSignal,
): Promise<MissingPatches | undefined> {
  const missing = missingPatches({ chain, leftOut });
  if (!missing?.areInDoubt) return missing;
  const [head, history] = await Promise.all([
    pool.getFullTree(targetHead, signal),
    pool.getCommitHistory(targetHead, APPLIED_DEPTH, signal),
  ]);
  if (!head || !history)
    throw new Error("Could not read the history of the target branch from the git server");
  // Git keeps the time of a patch that is applied, but also of one that is reworked.
  const likely = leftOut.map((patch) => {
    const time = patchAuthorTimestamp(patch);
    return history.filter(({ author, parents }) => author.timestamp === time && parents.length === 1);
  });
  if (likely.flat().length > MOST_COMPARISONS) return missing;
  const inDoubt: PatchEvent[] = [];
  for (const [place, patch] of leftOut.entries())
    if (!(await isApplied(pool, patch, likely[place] ?? [], head, signal))) inDoubt.push(patch);
  return missingPatches({ chain, leftOut: inDoubt });
}

/** Whether one of the commits changes just what the patch does, and nobody has taken that back. */
async function isApplied(
  pool: GitServerPool,
  patch: PatchEvent,
  commits: readonly GitCommit[],
  head: { readonly commit: GitCommit; readonly tree: FullTree },
  signal: AbortSignal,
): Promise<boolean> {
  for (const { parents, tree } of commits) {
    const [parent = ""] = parents;
    const files = await readSeriesFiles([patch], parent, pool, signal);
    if (!files) continue;
    const base = files.tree;
    const applied = await applySeries([patch], files, { parent, place: "tip" }, signal);
    if ("reason" in applied || applied.treeHash !== tree) continue;
    const again = await threeWayMergeTrees(pool, { base, branch: files.tree, target: head.tree }, signal);
    // A conflict means that people went on from it.
    return "reason" in again || again.mergeTreeHash === head.commit.tree;
  }
  return false;
}
