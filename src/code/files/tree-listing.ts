import type { GitTree } from "@/git/objects/tree-objects";
import { fileKindFromPath } from "@/lib/file-kind";

export interface TreeListingEntry {
  name: string;
  /** From the root of the repository. */
  path: string;
  type: "directory" | "file";
  /** Files only. */
  hash?: string;
  /** With its dot and in lower case; only in the list of all files, and empty for directories. */
  extension?: string;
}

const byName = new Intl.Collator();

function pathOf(prefix: string, name: string): string {
  return prefix === "" ? name : `${prefix}/${name}`;
}

/** One directory as a page lists it. */
export function treeToListing({ directories, files }: GitTree, prefix = ""): TreeListingEntry[] {
  const sorted = <Entry extends { name: string }>(entries: readonly Entry[]) =>
    [...entries].sort((a, b) => byName.compare(a.name, b.name));
  return [
    ...sorted(directories).map(({ name }) => ({
      name,
      path: pathOf(prefix, name),
      type: "directory" as const,
    })),
    ...sorted(files).map(({ name, hash }) => ({
      name,
      path: pathOf(prefix, name),
      type: "file" as const,
      hash,
    })),
  ];
}

function extensionOf(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot).toLowerCase() : "";
}

/** Every directory and file below a tree, as far as it is loaded, in the tree's own order. */
export function flattenTreeListing(tree: GitTree, prefix = ""): TreeListingEntry[] {
  const entries: TreeListingEntry[] = [];
  function add({ directories, files }: GitTree, prefix: string): void {
    for (const { name, content } of directories) {
      const path = pathOf(prefix, name);
      entries.push({ name, path, type: "directory", extension: "" });
      if (content) add(content, path);
    }
    for (const { name, hash } of files) {
      entries.push({ name, path: pathOf(prefix, name), type: "file", extension: extensionOf(name), hash });
    }
  }
  add(tree, prefix);
  return entries;
}

/** Undefined also for a directory that is not loaded. */
export function findTreeDirectory(tree: GitTree, segments: readonly string[]): GitTree | undefined {
  let found: GitTree | null | undefined = tree;
  for (const segment of segments) {
    found = found?.directories.find(({ name }) => name === segment)?.content;
  }
  return found ?? undefined;
}

export function findFileHashInTree(tree: GitTree, segments: readonly string[]): string | undefined {
  const name = segments.at(-1);
  const directory = findTreeDirectory(tree, segments.slice(0, -1));
  return name === undefined ? undefined : directory?.files.find((file) => file.name === name)?.hash;
}

/** The file that introduces a directory. A banner for it may come first in the list, but is no text. */
export function findReadme(listing: readonly TreeListingEntry[]): TreeListingEntry | undefined {
  return listing.find(({ name, type }) => {
    const kind = fileKindFromPath(name)?.kind;
    return type === "file" && /^readme/i.test(name) && (kind === undefined || kind === "markdown");
  });
}
