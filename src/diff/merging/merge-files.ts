import { isRegularFile, type StoredFile } from "@/diff/file-diff";
import { makeBlobObject, type PackableObject } from "@/git/objects/git-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import { looksBinary } from "@/lib/file-kind";
import { workInSlices } from "@/lib/hand-back-thread";
import type { FileContents } from "./file-contents";
import { findWholeFiles } from "./merge-attributes";
import { mergeTexts, type TextConflicts } from "./merge-texts";
import { type FileConflict, planMerge, type TextsToMerge } from "./plan-merge";
import { readSideChanges } from "./side-changes";

export interface TreesToMerge {
  base: FullTree;
  /** The tree of the branch that is merged into. */
  target: FullTree;
  /** The tree whose changes are carried over. */
  branch: FullTree;
}

interface MergedFiles {
  /** What stands at each path of the target from now on, as far as a side changed it; null for nothing. */
  changes: Map<string, StoredFile | null>;
  /** The texts that neither side has. */
  objects: PackableObject[];
  conflicts: FileConflict[];
  /** New files in directories that the other side moved. */
  strays: FileConflict[];
}

const NOTHING = new Uint8Array();
const NOT_BY_LINES = "Changed on both sides, and .gitattributes keeps it from being merged by lines";

/** Merges what two sides made of the files of one tree. Texts in conflict may be kept all the same. */
export async function mergeFiles(
  { base, target, branch }: TreesToMerge,
  contents: FileContents,
  signal: AbortSignal,
  textConflicts: TextConflicts = "refuse",
): Promise<MergedFiles> {
  const { files, texts, conflicts, strays, replaced } = planMerge(
    ...(await readSideChanges(base, [target, branch], contents)),
  );
  const objects: PackableObject[] = [];
  const changes = new Map<string, StoredFile | null>(replaced.map(({ path }) => [path, null]));

  async function merge(text: TextsToMerge): Promise<void> {
    const merged = await mergeContents(text, contents, textConflicts, signal);
    if ("reason" in merged) {
      conflicts.push(merged);
      return;
    }
    const { path, mode } = text;
    if (merged.hash !== text.target.hash && merged.hash !== text.branch.hash) {
      contents.known.set(merged.hash, merged.data);
      objects.push(merged);
    }
    await put({ path, mode, hash: merged.hash });
  }

  /** Where both sides put a file, they must agree on it. */
  async function put(file: StoredFile): Promise<void> {
    const other = changes.get(file.path);
    const { path, mode, hash } = file;
    if (!other || (other.mode === mode && other.hash === hash)) {
      changes.set(path, file);
    } else if (other.mode === mode && isRegularFile(file)) {
      changes.delete(path);
      await merge({ path, mode, base: null, target: other, branch: file });
    } else {
      conflicts.push({
        path,
        reason: "Added on both sides as different kinds of files",
        base: null,
        versions: [other, file],
      });
    }
  }

  await contents.read(texts.flatMap(versionsOf)); // in one request for all
  const paths = texts.map(({ path }) => path);
  const wholeFiles = await findWholeFiles(target, paths, contents);
  for (const file of files) await put(file);
  for (const text of texts) {
    const { path, base: before, target: ofTarget, branch: ofBranch } = text;
    if (!wholeFiles.has(path)) await merge(text);
    else conflicts.push({ path, reason: NOT_BY_LINES, base: before, versions: [ofTarget, ofBranch] });
  }
  return { changes, objects, conflicts, strays };
}

const versionsOf = ({ base, target, branch }: TextsToMerge) => [...(base ? [base] : []), target, branch];

async function mergeContents(
  text: TextsToMerge,
  files: FileContents,
  textConflicts: TextConflicts,
  signal: AbortSignal,
): Promise<PackableObject | FileConflict> {
  const { path, base, target, branch } = text;
  const contents = await files.read(versionsOf(text));
  const [before, ofTarget, ofBranch] = [base, target, branch].map(
    (version) => (version && contents.get(version.hash)) ?? NOTHING,
  ) as [Uint8Array, Uint8Array, Uint8Array];
  const conflict = (reason: string) => ({ path, reason, base, versions: [target, branch] });
  if ([before, ofTarget, ofBranch].some(looksBinary)) return conflict("Binary file changed on both sides");
  const merged = await workInSlices(mergeTexts(before, ofTarget, ofBranch, textConflicts), signal);
  return merged ? makeBlobObject(merged) : conflict("Conflicting changes — could not auto-merge");
}
