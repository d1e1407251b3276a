import type { FullTree, GitTreeFile } from "@/git/objects/tree-objects";
import { compareNames } from "@/lib/name-order";
import { type ChangedFile, filePath, type StoredFile } from "./file-diff";

const EMPTY: FullTree = { directories: [], files: [] };

/** What differs below one directory; undefined for each directory that was looked at. */
function* compareTrees(
  before: FullTree,
  after: FullTree,
  prefix = "",
): Generator<ChangedFile<StoredFile> | undefined> {
  yield;
  const stored = ({ name, mode, hash }: GitTreeFile): StoredFile => ({ path: prefix + name, mode, hash });
  // A hostile tree may list a name twice: what it holds there takes the place of the old file all the same.
  const oldFiles = new Map(before.files.map((file) => [file.name, file]));
  for (const file of after.files) {
    const old = oldFiles.get(file.name);
    if (!old) yield { before: null, after: stored(file) };
    else if (old.hash !== file.hash || old.mode !== file.mode) {
      yield { before: stored(old), after: stored(file) };
    }
  }
  const newFiles = new Set(after.files.map(({ name }) => name));
  for (const file of before.files) if (!newFiles.has(file.name)) yield { before: stored(file), after: null };

  const oldDirectories = new Map(before.directories.map((directory) => [directory.name, directory]));
  for (const directory of after.directories) {
    const old = oldDirectories.get(directory.name);
    if (old?.hash === directory.hash) continue;
    yield* compareTrees(old?.content ?? EMPTY, directory.content, `${prefix}${directory.name}/`);
  }
  const newDirectories = new Set(after.directories.map(({ name }) => name));
  for (const { name, content } of before.directories) {
    if (!newDirectories.has(name)) yield* compareTrees(content, EMPTY, `${prefix}${name}/`);
  }
}

/** A few kilobytes of trees that name each other may stand for billions of files. */
const MOST_DIFFERENCES = 200_000;

/** The files that differ between two trees, by path. */
export function* diffTreeFiles(
  before: FullTree,
  after: FullTree,
): Generator<void, ChangedFile<StoredFile>[]> {
  const changes: ChangedFile<StoredFile>[] = [];
  let looks = 0;
  for (const change of compareTrees(before, after)) {
    if (change) changes.push(change);
    if (++looks > MOST_DIFFERENCES) throw new Error("Too many files differ between these commits.");
    yield;
  }
  return changes.sort((a, b) => compareNames(filePath(a), filePath(b)));
}
