import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { compareNames } from "@/lib/name-order";
import { countedText } from "@/lib/number-text";
import { FileContents, UnreadFilesError } from "./file-contents";
import type { PatchApplyFailure } from "./merge-failure";
import { mergeFiles, type TreesToMerge } from "./merge-files";
import { writeUpdatedTree } from "./working-tree";

interface Merge extends TreesToMerge {
  /** Files that no server has yet, by id. */
  contents?: ReadonlyMap<string, Uint8Array>;
  /** Further servers that may have files, such as that of a pull request's author. */
  fallbackUrls?: readonly string[];
}

interface MergedTree {
  /** The files and directories that neither side has, each directory after those in it. */
  objects: readonly PackableObject[];
  mergeTreeHash: string;
}

function fail(conflicts: readonly { path: string; reason: string }[]): PatchApplyFailure {
  const byPath = conflicts.toSorted((a, b) => compareNames(a.path, b.path));
  return {
    reason: `Three-way merge produced ${countedText(conflicts.length, "conflict")}`,
    conflicts: byPath.map(({ path, reason }) => ({ path, reason, patchIndex: 0 })),
  };
}

/** Merges what two sides made of one tree, as git does; whatever it would ask people about is a conflict. */
export async function threeWayMergeTrees(
  pool: Pick<GitServerPool, "getBlobs">,
  merge: Merge,
  signal: AbortSignal,
): Promise<MergedTree | PatchApplyFailure> {
  try {
    const contents = new FileContents(pool, signal, merge.fallbackUrls, merge.contents);
    const { changes, objects, conflicts, strays } = await mergeFiles(merge, contents, signal);
    if (conflicts.length + strays.length > 0) return fail([...conflicts, ...strays]);
    const updated = await workInSlices(writeUpdatedTree(merge.target, changes), signal);
    if ("conflicts" in updated) return fail(updated.conflicts);
    return { objects: [...objects, ...updated.objects], mergeTreeHash: updated.hash };
  } catch (failure) {
    if (!(failure instanceof UnreadFilesError)) throw failure;
    return fail(failure.files.map(({ path }) => ({ path, reason: failure.message })));
  }
}
