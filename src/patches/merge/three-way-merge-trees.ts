/*
 * Merges two trees that grew from one base, laying what the branch changed over the target's tree.
 * The plan made from both sides' changes yields files that are settled, texts to merge line by
 * line, paths to clear and conflicts. Merged texts join the settled files, and only then is the
 * new tree written. Conflicts are gathered along the way, and a single one means that no tree is
 * returned. File contents come through one reader, which throws when a file can't be had; the
 * exported function turns that into conflicts as well.
 */
import type { StoredFile } from "@/diff/file-diff";
import { makeBlobObject, type PackableObject } from "@/git/objects/git-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { throwIfAborted } from "@/lib/abort-signals";
import { looksBinary } from "@/lib/file-kind";
import { workInSlices } from "@/lib/hand-back-thread";
import { compareNames } from "@/lib/name-order";
import { writeUpdatedTree } from "../commits/working-tree";
import type { PatchApplyFailure } from "./merge-failure";
import { type FileConflict, mergeNewFiles, planMerge, type TextsToMerge } from "./merge-files";
import { mergeTexts } from "./merge-texts";
import { type ReadContents, readSideChanges } from "./side-changes";

export interface TreesToMerge {
  base: FullTree;
  /** The tree of the branch that is merged into. */
  target: FullTree;
  /** The tree whose changes are carried over. */
  branch: FullTree;
  /** Files that no server has yet, by id. */
  contents?: ReadonlyMap<string, Uint8Array>;
  /** Further servers that may have files, such as that of a pull request's author. */
  fallbackUrls?: readonly string[];
}

export interface MergedTree {
  /** The files and directories that neither side has, each directory after those in it. */
  objects: readonly PackableObject[];
  mergeTreeHash: string;
}

/**
 * Carries the files from deep within the planning out to `threeWayMergeTrees`, which needs their
 * paths for its answer.
 */
class UnreadFilesError extends Error {
  constructor(readonly files: readonly StoredFile[]) {
    super("Files could not be read");
  }
}

/**
 * Asks the pool only for what `contents` lacks. The map returned has every file asked for, or the
 * reader throws, so callers can look files up without checking.
 */
function contentReader(
  pool: Pick<GitServerPool, "getBlobs">,
  { contents, fallbackUrls }: TreesToMerge,
  signal: AbortSignal,
): ReadContents {
  return async (files) => {
    const missing = files.map(({ hash }) => hash).filter((id) => !contents?.has(id));
    const read = await pool.getBlobs(missing, signal, fallbackUrls);
    // Has to come before the search for unread files, or a cancelled read could be reported as
    // files that can't be fetched.
    throwIfAborted(signal);
    const found = contents ? new Map([...contents, ...read]) : read;
    const unread = files.filter(({ hash }) => !found.has(hash));
    if (unread.length > 0) throw new UnreadFilesError(unread);
    return found;
  };
}

/**
 * Conflicts are sorted by path, as they are found in several steps. The failure has the same shape
 * as that of a patch series; no single patch is to blame here, so each gets index 0.
 */
function fail(conflicts: readonly FileConflict[]): PatchApplyFailure {
  const byPath = conflicts.toSorted((a, b) => compareNames(a.path, b.path));
  return {
    reason: `Three-way merge produced ${conflicts.length} conflict${conflicts.length === 1 ? "" : "s"}`,
    conflicts: byPath.map((conflict) => ({ ...conflict, patchIndex: 0 })),
  };
}

/** Merges what two sides made of one tree, as git does; whatever it would ask people about is a conflict. */
export async function threeWayMergeTrees(
  pool: Pick<GitServerPool, "getBlobs">,
  trees: TreesToMerge,
  signal: AbortSignal,
): Promise<MergedTree | PatchApplyFailure> {
  const read = contentReader(pool, trees, signal);
  try {
    return await mergeTrees(trees, read, signal);
  } catch (failure) {
    // Anything else, an abort included, is not a result of the merge and goes on to the caller.
    if (!(failure instanceof UnreadFilesError)) throw failure;
    const reason = "Could not fetch file content for three-way merge";
    return fail(failure.files.map(({ path }) => ({ path, reason })));
  }
}

async function mergeTrees(
  { base, target, branch }: TreesToMerge,
  read: ReadContents,
  signal: AbortSignal,
): Promise<MergedTree | PatchApplyFailure> {
  const { files, texts, conflicts, replaced } = planMerge(
    ...(await readSideChanges(base, [target, branch], read)),
  );
  const objects: PackableObject[] = [];
  // Reads all versions of all texts in one go rather than asking the pool once per file.
  const contents = await read(texts.flatMap(versionsOf));
  for (const text of texts) {
    const merged = await mergeContents(text, contents, signal);
    if ("reason" in merged) {
      conflicts.push(merged);
      // Goes on with the other texts, so that the answer lists all conflicts and not just the
      // first.
      continue;
    }
    const { path, mode } = text;
    files.push({ path, mode, hash: merged.hash });
    // A merge that comes out equal to one side gives a blob which that side has already.
    if (merged.hash !== text.target.hash && merged.hash !== text.branch.hash) objects.push(merged);
  }

  /** By path: what the target has there, and what takes its place. */
  const changes = new Map<string, StoredFile | null>(replaced.map(({ path }) => [path, null]));
  for (const file of files) {
    const other = changes.get(file.path);
    const merged = other ? mergeNewFiles(other, file) : file;
    if (merged) changes.set(file.path, merged);
    else conflicts.push({ path: file.path, reason: "Added on both sides with different contents" });
  }
  if (conflicts.length > 0) return fail(conflicts);
  const updated = await workInSlices(writeUpdatedTree(target, changes), signal);
  if ("conflicts" in updated) return fail(updated.conflicts);
  return { objects: [...objects, ...updated.objects], mergeTreeHash: updated.hash };
}

/**
 * The base is missing where the text has no common version, and then there are only two to read.
 */
const versionsOf = ({ base, target, branch }: TextsToMerge) => [...(base ? [base] : []), target, branch];

async function mergeContents(
  text: TextsToMerge,
  contents: ReadonlyMap<string, Uint8Array>,
  signal: AbortSignal,
): Promise<PackableObject | FileConflict> {
  const { path } = text;
  // The reader has thrown if a version was missing, so the empty fallback is never what gets
  // merged.
  const bytesOf = ({ hash }: StoredFile) => contents.get(hash) ?? new Uint8Array();
  // One binary version is enough, even if it is only the base.
  if (versionsOf(text).map(bytesOf).some(looksBinary))
    return { path, reason: "Binary file changed on both sides" };
  // Without a base, both sides count as insertions into an empty text.
  const base = text.base ? bytesOf(text.base) : new Uint8Array();
  const merged = await workInSlices(mergeTexts(base, bytesOf(text.target), bytesOf(text.branch)), signal);
  // An empty merged text is still an object and therefore truthy; only undefined means a conflict.
  return merged ? makeBlobObject(merged) : { path, reason: "Conflicting changes — could not auto-merge" };
}
