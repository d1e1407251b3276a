import { type GitTree, SUBMODULE_MODE, SYMBOLIC_LINK_MODE } from "@/git/objects/tree-objects";
import { compareNames } from "@/lib/name-order";

interface Entry<Type extends string> {
  type: Type;
  name: string;
  /** From the root of the repository. */
  path: string;
}
export interface FileEntry extends Entry<"file"> {
  hash: string;
}
export interface LinkEntry extends Entry<"link"> {
  hash: string;
}
export interface SubmoduleEntry extends Entry<"submodule"> {
  /** A commit of another repository. */
  hash: string;
}
export type TreeListingEntry = Entry<"directory"> | FileEntry | LinkEntry | SubmoduleEntry;

/** A list of files and directories that can be searched in any case. */
export interface FlatListing {
  entries: readonly TreeListingEntry[];
  lowerCasePaths: readonly string[];
  /** There are more entries than anybody could use. */
  isCut: boolean;
}

/** No repository has as many. Yet a few kilobytes of trees that all name each other unfold into billions. */
const MOST_ENTRIES = 500_000;

function pathOf(prefix: string, name: string): string {
  return prefix === "" ? name : `${prefix}/${name}`;
}

function leafEntry(
  { name, hash, mode }: GitTree["files"][number],
  prefix: string,
): FileEntry | LinkEntry | SubmoduleEntry {
  const type = mode === SUBMODULE_MODE ? "submodule" : mode === SYMBOLIC_LINK_MODE ? "link" : "file";
  return { name, path: pathOf(prefix, name), type, hash };
}

/** One directory as a page lists it. */
export function treeToListing({ directories, files }: GitTree, prefix = ""): TreeListingEntry[] {
  const sorted = <Entry extends { name: string }>(entries: readonly Entry[]) =>
    [...entries].sort((a, b) => compareNames(a.name, b.name));
  return [
    ...sorted(directories).map(({ name }) => ({
      name,
      path: pathOf(prefix, name),
      type: "directory" as const,
    })),
    ...sorted(files).map((file) => leafEntry(file, prefix)),
  ];
}

/** Every directory and file below a tree, as far as it is loaded, in the tree's own order: directory by directory. */
export function* flattenTreeListing(tree: GitTree, prefix = ""): Generator<void, FlatListing> {
  const entries: TreeListingEntry[] = [];
  const lowerCasePaths: string[] = [];
  const isFull = () => entries.length >= MOST_ENTRIES;
  function add(entry: TreeListingEntry): void {
    if (isFull()) return;
    entries.push(entry);
    lowerCasePaths.push(entry.path.toLowerCase());
  }
  function* addAll({ directories, files }: GitTree, prefix: string): Generator<void, void> {
    for (const { name, content } of directories) {
      if (isFull()) return;
      const path = pathOf(prefix, name);
      add({ name, path, type: "directory" });
      if (content !== "not-read") yield* addAll(content, path);
    }
    for (const file of files) add(leafEntry(file, prefix));
    yield;
  }
  yield* addAll(tree, prefix);
  return { entries, lowerCasePaths, isCut: isFull() };
}

/** Undefined when there is no such directory; "not-read" when the tree doesn't reach so deep. */
export function findTreeDirectory(
  tree: GitTree,
  segments: readonly string[],
): GitTree | "not-read" | undefined {
  let found: GitTree | "not-read" | undefined = tree;
  for (const segment of segments) {
    if (found === undefined || found === "not-read") return found;
    found = found.directories.find(({ name }) => name === segment)?.content;
  }
  return found;
}
