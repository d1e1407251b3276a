import type { PatchApplyFailure } from "@/diff/merging/merge-failure";
import { threeWayMergeTrees } from "@/diff/merging/three-way-merge-trees";
import type { PatchEvent } from "@/events/items/patch-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { readSeriesFiles } from "../commits/rebuild-commit";
import { applySeries } from "./apply-patch-series";

interface SeriesToMerge {
  patches: readonly PatchEvent[];
  /** The commit on which the series stands, as its first patch says or as it was guessed. */
  base: string;
  /** The branch that it is merged into. */
  targetHead: string;
  /** Further servers that may have the commits. */
  fallbackUrls?: readonly string[];
}

interface MergedSeries {
  /** The tree of the merge. */
  tree: string;
  /** The last commit of the series. */
  mergedTip: string;
  /** All that the servers lack but the merge commit itself. */
  objects: PackableObject[];
  /** Whether the commits are the very ones that the patches name. */
  allHashesVerified: boolean;
}

/** Makes the commits of a series where they stood, and merges them with what the branch has become since. */
export async function mergePatchChain(
  pool: GitServerPool,
  { patches, base, targetHead, fallbackUrls = [] }: SeriesToMerge,
  signal: AbortSignal,
): Promise<MergedSeries | PatchApplyFailure> {
  const fail = (reason: string) => ({ reason, conflicts: [] });
  if (patches.length === 0) return fail("Empty patch chain");
  const [files, target] = await Promise.all([
    readSeriesFiles(patches, base, pool, signal, fallbackUrls),
    pool.getFullTree(targetHead, signal, fallbackUrls),
  ]);
  signal.throwIfAborted();
  if (!files) return fail(`Could not fetch base commit ${shortCommitId(base)} from git server`);
  if (!target) {
    const name = shortCommitId(targetHead);
    return fail(`Could not fetch default branch commit ${name} for three-way merge`);
  }
  const baseTree = files.tree;
  const series = await applySeries(patches, files, { parent: base, place: "base" }, signal);
  if ("reason" in series) return series;
  const { objects, treeHash, newTipCommitHash: mergedTip, allHashesVerified } = series;
  if (targetHead === base) return { tree: treeHash, mergedTip, objects, allHashesVerified };

  const trees = {
    base: baseTree,
    target: target.tree,
    branch: files.tree,
    contents: files.contents,
    fallbackUrls,
  };
  const merged = await threeWayMergeTrees(pool, trees, signal);
  if ("reason" in merged) return merged;
  return {
    tree: merged.mergeTreeHash,
    mergedTip,
    objects: [...objects, ...merged.objects],
    allHashesVerified,
  };
}
