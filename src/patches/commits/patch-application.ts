import { type CommitDiff, diffFiles } from "@/diff/commit-diff";
import { type ChangedFile, type FileDiff, filePath, type StoredFile } from "@/diff/file-diff";
import { findMovedFiles } from "@/diff/find-renames";
import type { PatchEvent } from "@/events/items/patch-event";
import type { FullTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { compareNames } from "@/lib/name-order";
import { applyPatch, filesOfTree, type TreeFile } from "./apply-patch";
import { patchedFiles } from "./patched-files";
import { readSeriesFiles } from "./rebuild-commit";

/** Why patches don't fit the files; the last of them says most. */
const FAILURE_REASONS = ["no-base", "fetch-failed", "hunk-mismatch"] as const;
export type PatchApplyFailureReason = (typeof FAILURE_REASONS)[number];

/** What patches make of the files together. Files that one of them doesn't fit show as the patches tell of them. */
export interface PatchApplication extends CommitDiff {
  failedCount: number;
  failureReason: PatchApplyFailureReason | undefined;
  /** Whether a file shows in several pieces. */
  hasMultiPatchFailure: boolean;
  /** The commit that the patches were made for could not be read; they fit the tip of the branch. */
  usedHeadFallback: boolean;
}

const pathsOf = ({ before, after }: ChangedFile) => [before, after].flatMap((version) => version?.path ?? []);
const byPath = (a: ChangedFile, b: ChangedFile) => compareNames(filePath(a), filePath(b));

/** The files that a series changes, as far as its patches tell, in the order of their paths. */
export function listPatchChangedFiles(chain: readonly PatchEvent[]): ChangedFile[] {
  const changes = new Map<string, ChangedFile>();
  for (const file of chain.flatMap(patchedFiles)) {
    const { before, after, copied } = file;
    const earlier = before && !copied ? changes.get(before.path) : undefined;
    // What an earlier patch changed already was another file, or none, before the series.
    const origin = earlier ? earlier.before : copied ? null : before;
    if (before && !copied) changes.delete(before.path);
    if (after) changes.set(after.path, { before: origin ?? changes.get(after.path)?.before ?? null, after });
    else if (origin) changes.set(origin.path, { before: origin, after });
  }
  return [...changes.values()].sort(byPath);
}

export interface PatchesToShow {
  patches: readonly PatchEvent[];
  /** How many of them come before those that are shown. */
  skipped?: number;
  fallbackUrls?: readonly string[];
}

/** For when there is nothing to apply patches to. */
export function showAsWritten({ patches, skipped = 0 }: PatchesToShow): PatchApplication {
  const files = patches.slice(skipped).flatMap(patchedFiles).sort(byPath);
  const failedCount = new Set(files.map(filePath)).size;
  return {
    changes: files,
    files,
    failedCount,
    failureReason: "fetch-failed",
    hasMultiPatchFailure: files.length > failedCount,
    usedHeadFallback: false,
  };
}

/** Applies patches to the files of a commit, each file as far as it goes. */
async function applyPatchChainToFiles(
  pool: GitServerPool,
  { patches, skipped = 0, fallbackUrls }: PatchesToShow,
  baseCommitId: string | undefined,
  signal: AbortSignal,
): Promise<PatchApplication> {
  const base = baseCommitId && (await readSeriesFiles(patches, baseCommitId, pool, signal, fallbackUrls));
  signal.throwIfAborted();
  const { tree, contents } = base || { tree: NO_FILES, contents: new Map<string, Uint8Array>() };
  const inBase = filesOfTree(tree);
  /** What the patches changed so far; null for files that are gone. */
  const changed = new Map<string, TreeFile | null>();
  const fileAt = (path: string) => {
    const file = changed.get(path);
    return file === undefined ? inBase(path) : (file ?? undefined);
  };
  const failures = new Map<string, PatchApplyFailureReason>();

  function* applyAll(): Generator<void, PatchApplication> {
    let before = new Map(changed);
    for (const [index, patch] of patches.entries()) {
      if (index === skipped) before = new Map(changed);
      const files = patchedFiles(patch).filter(({ kind }) => kind !== "binary");
      const { changes, conflicts } = yield* applyPatch(fileAt, files, contents, "near");
      for (const [path, file] of changes) changed.set(path, file);
      for (const { path, problem } of conflicts) {
        const isUnread = problem === "unread" || !base;
        failures.set(path, !baseCommitId ? "no-base" : isUnread ? "fetch-failed" : "hunk-mismatch");
      }
    }
    const raw = patches.slice(skipped).flatMap(patchedFiles).filter(isAsWritten(patches, failures));
    const rawPaths = new Set(raw.flatMap(pathsOf));
    const changes = [...changed].flatMap(([path, file]): ChangedFile<StoredFile>[] => {
      const old = before.has(path) ? before.get(path) : inBase(path);
      if (rawPaths.has(path) || (old?.hash === file?.hash && old?.mode === file?.mode)) return [];
      const [version, oldVersion] = [file && { ...file, path }, old ? { ...old, path } : null];
      if (version) return [{ before: oldVersion, after: version }];
      return oldVersion ? [{ before: oldVersion, after: null }] : [];
    });
    const diff = yield* diffFiles(yield* findMovedFiles(changes.sort(byPath)), contents);
    const files = [...diff.files, ...raw].sort(byPath);

    const failed = raw.filter(({ kind }) => kind !== "binary").map(filePath);
    const failedCount = new Set(failed).size;
    const reasons = new Set([...rawPaths].map((path) => failures.get(path)));
    return {
      changes: files,
      files,
      failedCount,
      failureReason: failedCount > 0 ? FAILURE_REASONS.findLast((reason) => reasons.has(reason)) : undefined,
      hasMultiPatchFailure: failed.length > failedCount,
      usedHeadFallback: false,
    };
  }
  return workInSlices(applyAll(), signal);
}

const NO_FILES: FullTree = { directories: [], files: [] };

/** Tells which files of the patches show as written: binary ones, and those of which some patch doesn't fit. */
function isAsWritten(
  patches: readonly PatchEvent[],
  failures: ReadonlyMap<string, unknown>,
): (file: FileDiff) => boolean {
  const paths = new Set(failures.keys());
  const isFailed = (file: FileDiff) => pathsOf(file).some((path) => paths.has(path));
  const moved = patches.flatMap(patchedFiles).filter((file) => new Set(pathsOf(file)).size > 1);
  // A file that was moved is shown as written under all its names.
  for (let size = -1; size !== paths.size; ) {
    size = paths.size;
    for (const file of moved.filter(isFailed)) for (const path of pathsOf(file)) paths.add(path);
  }
  return (file) => file.kind === "binary" || isFailed(file);
}

export interface PatchBase {
  baseCommitId: string | undefined;
  isGuessed: boolean;
}

/**
 * The same for patches whose base may be missing or guessed wrongly: they may fit the tip of the branch better, which
 * is tried then.
 */
export async function applyPatchesWhereTheyFit(
  pool: GitServerPool,
  patches: PatchesToShow,
  { baseCommitId, isGuessed }: PatchBase,
  targetBranchHead: string | undefined,
  signal: AbortSignal,
): Promise<PatchApplication> {
  const result = await applyPatchChainToFiles(pool, patches, baseCommitId, signal);
  const mayFitElsewhere = result.failureReason === (isGuessed ? "hunk-mismatch" : "fetch-failed");
  if (!mayFitElsewhere || !targetBranchHead || targetBranchHead === baseCommitId) return result;
  const onHead = await applyPatchChainToFiles(pool, patches, targetBranchHead, signal);
  if (isGuessed) return onHead.failedCount < result.failedCount ? onHead : result;
  return onHead.failedCount === 0 ? { ...onHead, usedHeadFallback: true } : result;
}
