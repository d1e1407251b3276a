import { gitObjectId, type PackableObject } from "@/git/objects/git-objects";
import {
  DIRECTORY_MODE,
  encodeTreeEntries,
  type FullTree,
  type GitTreeFile,
} from "@/git/objects/tree-objects";

/** What stands at each changed path from now on; null where nothing does any more. */
export type TreeChanges = ReadonlyMap<string, { mode: string; hash: string } | null>;

interface UpdatedTree {
  hash: string;
  tree: FullTree;
  /** The directories that were written, each after those in it: the root comes last. */
  objects: PackableObject[];
}

export interface PathConflict {
  path: string;
  reason: string;
}

const EMPTY: FullTree = { directories: [], files: [] };

/** What macOS leaves out when it compares names. */
const UNSEEN_LETTERS = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;
/** What some system takes for the directory in which git keeps its own files, hooks included. */
const GIT_DIRECTORY = /(?:^|\\)(?:\.git|git~1)[ .]*(?:[\\:]|$)/i;

/** Set where git would check out no file: names in patches and trees are whatever their author wrote. */
function unsafePathConflict(path: string): PathConflict | undefined {
  const isSafe = path
    .split("/")
    .every(
      (name) =>
        !["", ".", ".."].includes(name) &&
        !name.includes("\0") &&
        !GIT_DIRECTORY.test(name.replace(UNSEEN_LETTERS, "")),
    );
  return isSafe ? undefined : { path, reason: "Git allows no file at this path" };
}

/** The changes below one directory, by name. */
interface DirectoryChanges {
  files: Map<string, { mode: string; hash: string } | null>;
  directories: Map<string, DirectoryChanges>;
}

const noChanges = (): DirectoryChanges => ({ files: new Map(), directories: new Map() });

function groupByDirectory(changes: TreeChanges): DirectoryChanges {
  const root = noChanges();
  for (const [path, file] of changes) {
    const directories = path.split("/");
    const name = directories.pop() ?? "";
    let parent = root;
    for (const directory of directories) {
      const known = parent.directories.get(directory) ?? noChanges();
      parent.directories.set(directory, known);
      parent = known;
    }
    parent.files.set(name, file);
  }
  return root;
}

/**
 * The tree after some changes, as git would write it: directories that lost all their files are gone. Only directories
 * with changes are looked at.
 */
export function* writeUpdatedTree(
  tree: FullTree,
  changes: TreeChanges,
): Generator<void, UpdatedTree | { conflicts: PathConflict[] }> {
  const conflicts = [...changes].flatMap(([path, file]) => (file && unsafePathConflict(path)) ?? []);
  const objects: PackableObject[] = [];

  function* write(old: FullTree, changed: DirectoryChanges, prefix: string): Generator<void, UpdatedTree> {
    const files = new Map(old.files.map((file) => [file.name, file]));
    for (const [name, file] of changed.files) {
      if (file) files.set(name, { name, mode: file.mode, hash: file.hash } satisfies GitTreeFile);
      else files.delete(name);
    }
    const directories = new Map(old.directories.map((directory) => [directory.name, directory]));
    for (const [name, below] of changed.directories) {
      const known = directories.get(name);
      const { hash, tree: content } = yield* write(known?.content ?? EMPTY, below, `${prefix}${name}/`);
      if (content.files.length + content.directories.length === 0) directories.delete(name);
      else directories.set(name, { name, mode: DIRECTORY_MODE, hash, content });
    }
    for (const name of new Set([...changed.files.keys(), ...changed.directories.keys()])) {
      if (files.has(name) && directories.has(name)) {
        conflicts.push({ path: prefix + name, reason: "Would be both a file and a directory" });
      }
    }
    yield;
    const updated = { directories: [...directories.values()], files: [...files.values()] };
    if (conflicts.length > 0) return { hash: "", tree: updated, objects };
    const data = encodeTreeEntries([...updated.directories, ...updated.files]);
    const hash = yield* gitObjectId("tree", data);
    if (data.length > 0 || prefix === "") objects.push({ type: "tree", data, hash });
    return { hash, tree: updated, objects };
  }

  const updated = yield* write(tree, groupByDirectory(changes), "");
  return conflicts.length > 0 ? { conflicts } : updated;
}
