import type { MergeConflict } from "@/diff/merging/merge-failure";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import type { PreparedMerge } from "../merge/merge-commit";
import type { BranchRange } from "./fetch-branch-objects";

/** The pull request says that it was branched off elsewhere than it was. */
export interface MergeBaseMismatch {
  readonly claimed: string;
  readonly computed: string;
}

export interface ReadyMerge {
  readonly status: "ready";
  /** All but the merge commit, which is written when somebody merges. */
  readonly merge: PreparedMerge;
  /** What the branch would gain, besides the merge commit. */
  readonly commits: readonly GitCommit[];
  /** The commits of a pull request aren't among the objects yet. */
  readonly missingRange?: BranchRange;
  /** What the branch has gained since the item left it. */
  readonly behindCount: number;
  /** Patches give the very commits that their author made. */
  readonly allHashesVerified: boolean;
  readonly mergeBaseMismatch?: MergeBaseMismatch | undefined;
}

export interface AlreadyMerged {
  readonly status: "already-merged";
  /** What brought the item to its branch. */
  readonly landing: GitCommit | undefined;
}

/** Patches as new commits on the branch. */
export interface PreparedReplay {
  readonly targetHead: string;
  readonly newTipCommitHash: string;
  readonly objects: readonly PackableObject[];
}

/** Whether and how an item can land on its branch. */
export type Mergeability =
  | { readonly status: "idle" | "loading" }
  | AlreadyMerged
  | ReadyMerge
  | {
      readonly status: "ready-apply-only";
      readonly replay: PreparedReplay;
      readonly commits: readonly GitCommit[];
      /** Why the patches can't be merged. */
      readonly mergeStrategyError: string;
    }
  | {
      readonly status: "conflicts";
      readonly conflicts: readonly MergeConflict[];
      readonly mergeBaseMismatch?: MergeBaseMismatch | undefined;
    }
  /** Git may do it, with the whole repository at hand. */
  | { readonly status: "local-only"; readonly reason: string }
  | { readonly status: "error"; readonly reason: string };

export type MergeabilityStatus = Mergeability["status"];

/** Whether the client can push to all git servers of the repository: none may fall behind. */
export function canPushToAllServers({
  graspCloneUrls,
  additionalGitServerUrls,
}: Pick<RepositoryView, "graspCloneUrls" | "additionalGitServerUrls">): boolean {
  return graspCloneUrls.length > 0 && additionalGitServerUrls.length === 0;
}
