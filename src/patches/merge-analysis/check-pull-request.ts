import { readMergeBaseTree } from "@/diff/merging/merge-base-tree";
import { threeWayMergeTrees } from "@/diff/merging/three-way-merge-trees";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchToLand, type PullRequestStart, UNKNOWN_START } from "../model/pull-request-start";
import type { Mergeability } from "./mergeability";

interface PullRequestCheck extends BranchToLand {
  /** Where it was branched off, as its author says. */
  readonly claimedMergeBase: string | undefined;
  /** Where it was, as its page shows it; undefined when that can't be read now. */
  readonly start: PullRequestStart | undefined;
  /** Why it can't. */
  readonly unreadReason?: string | undefined;
}

/** Merges a pull request with its branch, all but the merge commit. */
export async function checkPullRequest(
  pool: GitServerPool,
  { tip, targetHead, claimedMergeBase, cloneUrls, start, unreadReason }: PullRequestCheck,
  signal: AbortSignal,
): Promise<Mergeability> {
  const branch = await pool.getFullTree(tip, signal, cloneUrls);
  if (!branch) {
    return fail(
      "Could not fetch the tip commit from the git server. The PR author's branch may not be accessible.",
    );
  }
  if (start?.status === "merged") return { status: "already-merged", landing: start.landing };
  if (!start) {
    return fail(
      unreadReason ??
        "Could not determine the merge base between the target branch and the PR tip from git history. Refusing to merge — adopting the PR tree blindly could orphan commits on the target branch.",
    );
  }
  if (start.status === "unknown" && start.reason === "unrelated") return fail(UNKNOWN_START.unrelated);
  if (start.status === "unknown" || !start.isCertain)
    return { status: "local-only", reason: UNKNOWN_START["too-far"] };
  const { bases, behindCount } = start;
  const [mergeBase] = bases;
  const mergeBaseMismatch =
    claimedMergeBase === undefined || bases.includes(claimedMergeBase)
      ? undefined
      : { claimed: claimedMergeBase, computed: mergeBase };
  const [base, target] = await Promise.all([
    readMergeBaseTree(pool, bases, "merge", signal, cloneUrls),
    pool.getFullTree(targetHead, signal),
  ]);
  if (!base || !target) {
    return fail(
      "Could not fetch the merge-base or target-branch tree from the git server — cannot compute a safe three-way merge.",
    );
  }
  // Also where the target has gained nothing: what lands is what people saw, whatever else a hostile tree holds.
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
  return {
    status: "ready",
    merge: { targetHead, mergedTip: tip, tree: merged.mergeTreeHash, objects: merged.objects },
    commits: start.commits,
    missingRange: { tip, mergeBase, targetHead, cloneUrls },
    behindCount,
    allHashesVerified: true,
    mergeBaseMismatch,
  };
}

function fail(reason: string): Mergeability {
  return { status: "error", reason };
}
