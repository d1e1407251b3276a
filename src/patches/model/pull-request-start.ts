import { findLanding, type MergeBases } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits, MOST_COMMITS_APART, type NoAnswer } from "@/git/pool/history-queries";
import { formatCount } from "@/lib/number-text";

type Pool = Pick<GitServerPool, "getCommitHistory" | "isWholeHistory" | "getSingleCommit">;

export interface BranchToLand {
  /** Its newest commit. */
  readonly tip: string;
  /** That of the branch on which it is to land. */
  readonly targetHead: string;
  /** Where its author keeps it. */
  readonly cloneUrls: readonly string[];
}

/** Where a pull request began: what is shown of it, and what is merged, is all that it changed since. */
export type PullRequestStart =
  | {
      readonly status: "unmerged";
      readonly bases: MergeBases;
      /** What a merge would bring, newest first. */
      readonly commits: readonly GitCommit[];
      /** What its target has gained since, in commits. */
      readonly behindCount: number;
      /** What very long histories leave in doubt is good enough to be shown, but not to be merged. */
      readonly isCertain: boolean;
    }
  | {
      /** The target has its tip. */
      readonly status: "merged";
      /** Where it had parted before; undefined when that can't be told, as after a fast-forward. */
      readonly bases: MergeBases | undefined;
      /** What brought it there. */
      readonly landing: GitCommit | undefined;
    }
  | {
      /** Nobody can tell, however often the servers are asked. */
      readonly status: "unknown";
      readonly reason: "too-far" | "unrelated";
    };

export const UNKNOWN_START: Readonly<Record<"too-far" | "unrelated", string>> = {
  "too-far": `It parted from its branch more than ${formatCount(MOST_COMMITS_APART)} commits ago, which is too far back to compare them here.`,
  unrelated: "These commits have nothing in common with the code that they are for.",
};

/** Undefined for what may be known later; fails where it won't. */
export function explainNoAnswer(reason: NoAnswer): undefined {
  switch (reason) {
    case "aborted":
    case "unread":
      return undefined;
    case "too-far":
      throw new Error(`This pull request has more than ${formatCount(MOST_COMMITS_APART)} commits.`);
    case "missing":
      throw new Error("No Git server has all the commits of this pull request.");
    case "unrelated":
      throw new Error(UNKNOWN_START.unrelated);
  }
}

/** Undefined when too little of the histories can be read now. */
export async function findPullRequestStart(
  pool: Pool,
  { tip, targetHead, cloneUrls }: BranchToLand,
  signal: AbortSignal,
): Promise<PullRequestStart | undefined> {
  const options = { signal, fallbackUrls: cloneUrls };
  let landing: GitCommit | undefined;
  for (let target: string | undefined = targetHead; target !== undefined; ) {
    const comparison = await compareCommits(pool, target, tip, options);
    if (comparison === "too-far" || comparison === "unrelated") {
      if (target !== targetHead) break;
      return { status: "unknown", reason: comparison };
    }
    if (typeof comparison === "string") return explainNoAnswer(comparison);
    const { mergeBases: bases, baseOnlyCommits, headOnlyCommits: commits, isCertain } = comparison;
    if (bases[0] !== tip) {
      return target === targetHead
        ? { status: "unmerged", bases, commits, behindCount: baseOnlyCommits.length, isCertain }
        : { status: "merged", bases, landing };
    }
    landing ??= findLanding(tip, target, [comparison.headCommit, ...baseOnlyCommits]);
    const merge = baseOnlyCommits.findLast(({ parents }) => parents.indexOf(tip) > 0);
    target = merge?.parents[0];
  }
  return { status: "merged", bases: undefined, landing };
}
