import { type ChangedFile, isRegularFile, type StoredFile } from "@/diff/file-diff";
import { findAlikeFiles, findMovedFiles, MOST_PAIRS } from "@/diff/find-renames";
import { diffTreeFiles } from "@/diff/tree-diff";
import { type FullTree, findTreeEntryByPath } from "@/git/objects/tree-objects";
import { workInSlices } from "@/lib/hand-back-thread";
import type { FileContents } from "./file-contents";

// What each side of a merge did to the files of the base. Moved files must be found as git finds them: an edit of a file
// that the other side moved belongs to its new place.

type Change = ChangedFile<StoredFile>;

export interface SideChanges {
  /** A moved file is one change. */
  changes: readonly Change[];
  /** Where the files of a directory went that this side has no more, while the other one put new files there. */
  movedDirectories: ReadonlyMap<string, string | "several places">;
}

const EMPTY_BLOB_ID = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";

const parentOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf("/"), 0));
const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);

/** The directories above a path, the nearest first; without the root. */
export function directoriesAbove(path: string): string[] {
  const directories: string[] = [];
  for (let directory = parentOf(path); directory; directory = parentOf(directory))
    directories.push(directory);
  return directories;
}

function hasDirectory(tree: FullTree, path: string): boolean {
  const entry = findTreeEntryByPath(tree, path.split("/"));
  return entry !== undefined && entry !== "not-read" && entry.isDir;
}

/** The directories of the base that one side has no more, but in which the other one added files. */
function findVacatedDirectories(base: FullTree, side: FullTree, ofOther: readonly Change[]): Set<string> {
  const added = ofOther.flatMap(({ before, after }) => (before ? [] : parentOf(after.path) || []));
  const directories = [...new Set(added)];
  return new Set(directories.filter((path) => hasDirectory(base, path) && !hasDirectory(side, path)));
}

/** Empty files are all alike: where one went tells nothing. */
function* findExactMoves(changes: readonly Change[]): Generator<void, readonly Change[]> {
  const isEmpty = ({ before, after }: Change) => (after ?? before).hash === EMPTY_BLOB_ID;
  const others = changes.filter((change) => !isEmpty(change));
  return [...changes.filter(isEmpty), ...(yield* findMovedFiles(others))];
}

/**
 * Only moves that matter to the merge are looked for in the contents: of files that the other side changed too, and
 * those that tell where a directory went.
 */
async function findMoves(
  differing: readonly Change[],
  ofOther: readonly Change[],
  vacated: ReadonlySet<string>,
  files: FileContents,
): Promise<readonly Change[]> {
  const moved = await workInSlices(findExactMoves(differing));
  const changedByOther = new Set(ofOther.flatMap(({ before }) => before?.path ?? []));
  const deleted = moved.flatMap(({ before, after }) => (after || !isRegularFile(before) ? [] : [before]));
  const wanted = deleted.filter(
    ({ path }) =>
      changedByOther.has(path) || directoriesAbove(path).some((directory) => vacated.has(directory)),
  );
  const added = moved.flatMap(({ before, after }) => (before || !isRegularFile(after) ? [] : [after]));
  if (wanted.length === 0 || added.length === 0) return moved;
  if (wanted.length * added.length > MOST_PAIRS) {
    throw new Error("Too many files were moved and changed. Please merge with git on your machine.");
  }
  const contents = await files.read([...wanted, ...added]);
  const sources = new Set(wanted);
  const isCandidate = ({ before, after }: Change) => (after ? !before : sources.has(before));
  const found = await workInSlices(findAlikeFiles(moved.filter(isCandidate), contents));
  return [...moved.filter((change) => !isCandidate(change)), ...found];
}

/** Files that kept the end of their path tell where all the directories above went. */
function findMovedDirectories(
  changes: readonly Change[],
  vacated: ReadonlySet<string>,
): Map<string, string | "several places"> {
  const counts = new Map<string, Map<string, number>>();
  for (const { before, after } of changes) {
    if (!before || !after || before.path === after.path) continue;
    let [from, to] = [parentOf(before.path), parentOf(after.path)];
    for (;;) {
      if (vacated.has(from)) {
        const places = counts.get(from) ?? new Map<string, number>();
        counts.set(from, places.set(to, (places.get(to) ?? 0) + 1));
      }
      if (!from || !to || nameOf(from) !== nameOf(to)) break;
      [from, to] = [parentOf(from), parentOf(to)];
    }
  }
  return new Map(
    Array.from(counts, ([directory, places]) => {
      const [first, second] = [...places].sort(([, a], [, b]) => b - a);
      return [directory, first && first[1] !== second?.[1] ? first[0] : "several places"];
    }),
  );
}

/** What two sides did to the same base. */
export async function readSideChanges(
  base: FullTree,
  trees: readonly [FullTree, FullTree],
  files: FileContents,
): Promise<[SideChanges, SideChanges]> {
  const differing = [
    await workInSlices(diffTreeFiles(base, trees[0])),
    await workInSlices(diffTreeFiles(base, trees[1])),
  ] as const;
  const readSide = async (side: 0 | 1): Promise<SideChanges> => {
    const ofOther = differing[side === 0 ? 1 : 0];
    const vacated = findVacatedDirectories(base, trees[side], ofOther);
    const changes = await findMoves(differing[side], ofOther, vacated, files);
    return { changes, movedDirectories: findMovedDirectories(changes, vacated) };
  };
  return [await readSide(0), await readSide(1)];
}
