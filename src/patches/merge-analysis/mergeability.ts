import type { PackableObject } from "@/git/objects/git-objects";

/** Why one file can't be merged. */
export interface MergeConflict {
  readonly path: string;
  readonly reason: string;
}

/** What a merge is made of, all but its commit: that is written when somebody merges. */
export interface PreparedMerge {
  /** The branch's commit that all of this was worked out for: no other may become the first parent. */
  readonly targetHead: string;
  readonly mergedTip: string;
  readonly mergeBase: string;
  readonly tree: string;
  /** What neither the branch nor the pull request has: merged files, and the commits of patches. */
  readonly objects: readonly PackableObject[];
}

/** Patches as new commits on the branch. */
export interface PreparedReplay {
  readonly targetHead: string;
  readonly newTip: string;
  readonly objects: readonly PackableObject[];
}

export interface MergeBaseMismatch {
  readonly claimed: string;
  readonly computed: string;
}

/** Whether and how an item can land on its branch. */
export type Mergeability =
  | { readonly status: "idle" }
  | { readonly status: "loading" }
  | {
      readonly status: "ready";
      readonly merge: PreparedMerge;
      /** The patches give the very commits that their author made. */
      readonly allHashesVerified: boolean;
      readonly mergeBaseMismatch?: MergeBaseMismatch | undefined;
    }
  /** Only on the tip of the branch, without a merge commit. */
  | {
      readonly status: "ready-apply-only";
      readonly replay: PreparedReplay;
      readonly mergeStrategyError: string;
    }
  | { readonly status: "already-merged" }
  | {
      readonly status: "conflicts";
      readonly conflicts: readonly MergeConflict[];
      readonly mergeBaseMismatch?: MergeBaseMismatch | undefined;
    }
  | { readonly status: "error"; readonly reason: string };

export type MergeabilityStatus = Mergeability["status"];
