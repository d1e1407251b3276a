import type { GitTree, GitTreeFile } from "@/git/objects/tree-objects";

/** A file that differs between two trees: "tip" is the newer side, "base" the older one. */
export interface TreeFileChange {
  path: string;
  status: "added" | "modified" | "deleted";
  /** Octal text such as "100755": the newer side's mode, or the last one of a deleted file. */
  mode: string;
  /** Missing when the file was added. */
  baseMode?: string;
  /** Missing when the file was deleted. */
  tipHash?: string;
  /** Missing when the file was added. */
  baseHash?: string;
}

function addedFile(path: string, { hash, mode }: GitTreeFile): TreeFileChange {
  return { path, status: "added", mode, tipHash: hash };
}

function deletedFile(path: string, { hash, mode }: GitTreeFile): TreeFileChange {
  return { path, status: "deleted", mode, baseMode: mode, baseHash: hash };
}

/** Appends what differs below one directory to the list; a directory whose entries were not loaded counts as empty. */
export function diffTrees(
  tip: GitTree | null,
  base: GitTree | null,
  prefix: string,
  changes: TreeFileChange[],
): void {
  const baseFiles = new Map(base?.files.map((file) => [file.name, file]));
  for (const file of tip?.files ?? []) {
    const path = prefix + file.name;
    const before = baseFiles.get(file.name);
    baseFiles.delete(file.name);
    if (!before) {
      changes.push(addedFile(path, file));
    } else if (before.hash !== file.hash || before.mode !== file.mode) {
      changes.push({
        path,
        status: "modified",
        mode: file.mode,
        baseMode: before.mode,
        tipHash: file.hash,
        baseHash: before.hash,
      });
    }
  }
  for (const file of baseFiles.values()) changes.push(deletedFile(prefix + file.name, file));

  const baseDirectories = new Map(base?.directories.map((directory) => [directory.name, directory]));
  for (const { name, hash, content } of tip?.directories ?? []) {
    const before = baseDirectories.get(name);
    baseDirectories.delete(name);
    if (before?.hash !== hash) diffTrees(content, before?.content ?? null, `${prefix}${name}/`, changes);
  }
  for (const { name, content } of baseDirectories.values()) {
    diffTrees(null, content, `${prefix}${name}/`, changes);
  }
}

const byPath = new Intl.Collator().compare;

export function diffTreeFiles(tip: GitTree, base: GitTree): TreeFileChange[] {
  const changes: TreeFileChange[] = [];
  diffTrees(tip, base, "", changes);
  return changes.sort((a, b) => byPath(a.path, b.path));
}
