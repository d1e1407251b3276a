import { diffTreeFiles } from "@/diff/tree-diff";
import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits } from "@/git/pool/history-queries";
import { workInSlices } from "@/lib/hand-back-thread";
import { unsafePathConflict } from "../commits/working-tree";
import { MOST_COMMITS_APART, readMergeBaseTree } from "../merge/merge-base-tree";
import { threeWayMergeTrees } from "../merge/three-way-merge-trees";
import type { Mergeability } from "./mergeability";

export interface PullRequestCheck {
  /** Its newest commit. */
  readonly tip: string;
  readonly targetHead: string;
  /** Where it was branched off, as its author says. */
  readonly claimedMergeBase: string | undefined;
  readonly cloneUrls: readonly string[];
}

/** Merges a pull request with its branch, all but the merge commit. */
export async function checkPullRequest(
  pool: GitServerPool,
  { tip, targetHead, claimedMergeBase, cloneUrls }: PullRequestCheck,
  signal: AbortSignal,
): Promise<Mergeability> {
  const depth = { limit: MOST_COMMITS_APART, acceptDoubt: false };
  const [branch, comparison] = await Promise.all([
    pool.getFullTree(tip, signal, cloneUrls),
    compareCommits(pool, targetHead, tip, { signal, fallbackUrls: cloneUrls, ...depth }),
  ]);
  if (!branch) {
    return fail(
      "Could not fetch the tip commit from the git server. The PR author's branch may not be accessible.",
    );
  }
  if (typeof comparison === "string") {
    return fail(
      "Could not determine the merge base between the target branch and the PR tip from git history. Refusing to merge — adopting the PR tree blindly could orphan commits on the target branch.",
    );
  }
  const mergeBase = comparison.mergeBaseId;
  if (mergeBase === tip) return { status: "already-merged" };
  const mergeBaseMismatch =
    claimedMergeBase === undefined || claimedMergeBase === mergeBase
      ? undefined
      : { claimed: claimedMergeBase, computed: mergeBase };
  const ready = (tree: string, objects: readonly PackableObject[]): Mergeability => ({
    status: "ready",
    merge: { targetHead, mergedTip: tip, tree, objects },
    missingRange: { tip, mergeBase, targetHead, cloneUrls },
    behindCount: comparison.baseOnlyCommits.length,
    allHashesVerified: true,
    mergeBaseMismatch,
  });
  const [base, target] = await Promise.all([
    readMergeBaseTree(pool, comparison, signal, cloneUrls),
    pool.getFullTree(targetHead, signal),
  ]);
  if (!base || !target) {
    return fail(
      "Could not fetch the merge-base or target-branch tree from the git server — cannot compute a safe three-way merge.",
    );
  }
  if (mergeBase === targetHead) {
    // Nothing is merged, so that nothing else looks at the names of the files.
    const changes = await workInSlices(diffTreeFiles(target.tree, branch.tree), signal);
    const conflicts = changes.flatMap(({ after }) => (after && unsafePathConflict(after.path)) ?? []);
    if (conflicts.length === 0) return ready(branch.commit.tree, []);
    return {
      status: "conflicts",
      conflicts: conflicts.map((conflict) => ({ ...conflict, patchIndex: 0 })),
      mergeBaseMismatch,
    };
  }
  const merged = await threeWayMergeTrees(
    pool,
    {
      base: base.tree,
      contents: base.contents,
      target: target.tree,
      branch: branch.tree,
      fallbackUrls: cloneUrls,
    },
    signal,
  );
  if ("reason" in merged) return { status: "conflicts", conflicts: merged.conflicts, mergeBaseMismatch };
  return ready(merged.mergeTreeHash, merged.objects);
}

function fail(reason: string): Mergeability {
  return { status: "error", reason };
}
