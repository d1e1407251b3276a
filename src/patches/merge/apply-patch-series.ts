import type { PatchApplyFailure } from "@/diff/merging/merge-failure";
import type { PathConflict } from "@/diff/merging/working-tree";
import type { PatchEvent } from "@/events/items/patch-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitIdentity } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import type { PatchConflict } from "../commits/apply-patch";
import {
  type RebuildProblem,
  readSeriesFiles,
  rebuildCommit,
  type SeriesFiles,
} from "../commits/rebuild-commit";

/** The commits of a series, made anew. */
interface AppliedSeries {
  objects: PackableObject[];
  newTipCommitHash: string;
  treeHash: string;
  /** Whether all of them are the very commits that the patches name. */
  allHashesVerified: boolean;
}

/** What the commit is to which a series is applied, and so how its failures read. */
type Place = "base" | "tip";

function describeConflicts(
  conflicts: readonly (PatchConflict | PathConflict)[],
  patchIndex: number,
  place: Place,
): PatchApplyFailure {
  const problemOf = (conflict: PatchConflict | PathConflict) => "problem" in conflict && conflict.problem;
  const unread = conflicts.find((conflict) => problemOf(conflict) === "unread");
  if (unread) {
    const { path } = unread;
    return place === "base"
      ? { reason: `Could not fetch original content for ${path}`, conflicts: [{ ...unread, patchIndex }] }
      : {
          reason: `Could not fetch content for ${path} from tip commit`,
          conflicts: [{ path, reason: "Could not fetch file content from git server tip", patchIndex }],
        };
  }
  const against = place === "tip" ? " against tip" : "";
  return {
    reason: `Patch ${patchIndex + 1} has conflicts${against}`,
    conflicts: conflicts.map((conflict) => ({
      path: conflict.path,
      reason: conflict.reason + (problemOf(conflict) === "different" ? against : ""),
      patchIndex,
    })),
  };
}

function describeProblem(problem: RebuildProblem, patchIndex: number, place: Place): PatchApplyFailure {
  const name = `Patch ${patchIndex + 1}`;
  switch (problem.problem) {
    case "no-commit-id":
      return { reason: `${name} has no commit ID tag`, conflicts: [] };
    case "no-diff":
      return { reason: `${name} has no diff content`, conflicts: [] };
    case "encoded":
      return { reason: `${name} is an encoded mail, which git may read otherwise`, conflicts: [] };
    case "no-author":
      return { reason: `${name} has no author tag — cannot reconstruct commit`, conflicts: [] };
    case "conflicts":
      return describeConflicts(problem.conflicts, patchIndex, place);
  }
}

interface NewPlace {
  /** Of the first commit. */
  parent: string;
  /** Each patch's own by default. */
  committer?: GitIdentity;
  place: Place;
}

/** Makes the commits of a series. */
export function applySeries(
  patches: readonly PatchEvent[],
  files: SeriesFiles,
  target: NewPlace,
  signal: AbortSignal,
): Promise<AppliedSeries | PatchApplyFailure> {
  return workInSlices(rebuildCommits(patches, files, target), signal);
}

function* rebuildCommits(
  patches: readonly PatchEvent[],
  files: SeriesFiles,
  { parent, committer, place }: NewPlace,
): Generator<void, AppliedSeries | PatchApplyFailure> {
  const applied: AppliedSeries = {
    objects: [],
    newTipCommitHash: parent,
    treeHash: "",
    allHashesVerified: true,
  };
  // People are shown what a series makes of its base.
  const fit = place === "base" ? "near" : "sure";
  for (const [index, patch] of patches.entries()) {
    const commit = yield* rebuildCommit(patch, files, { parent: applied.newTipCommitHash, committer, fit });
    if ("problem" in commit) return describeProblem(commit, index, place);
    applied.objects.push(...commit.objects);
    applied.treeHash = commit.treeHash;
    // The next commit stands on this one, whatever the patch calls it: no other will exist.
    applied.newTipCommitHash = commit.hash;
    applied.allHashesVerified &&= commit.hash === commit.claimed;
  }
  return applied;
}

interface SeriesForTip {
  patches: readonly PatchEvent[];
  targetHead: string;
  committer: GitIdentity;
  /** Further servers that may have the commit. */
  fallbackUrls?: readonly string[];
}

/** Puts a series on top of a branch, as new commits of whoever applies it. */
export async function applyPatchChainToTip(
  pool: GitServerPool,
  { patches, targetHead, committer, fallbackUrls }: SeriesForTip,
  signal: AbortSignal,
): Promise<AppliedSeries | PatchApplyFailure> {
  if (patches.length === 0) return { reason: "Empty patch chain", conflicts: [] };
  const files = await readSeriesFiles(patches, targetHead, pool, signal, fallbackUrls);
  signal.throwIfAborted();
  if (!files) {
    return {
      reason: `Could not fetch tip commit ${shortCommitId(targetHead)} from git server`,
      conflicts: [],
    };
  }
  return applySeries(patches, files, { parent: targetHead, committer, place: "tip" }, signal);
}
