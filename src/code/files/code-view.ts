import type { GitTree } from "@/git/objects/tree-objects";
import type { CodeUnavailableDetail } from "../servers/code-unavailable";
import {
  type FileEntry,
  findTreeDirectory,
  type LinkEntry,
  type SubmoduleEntry,
  type TreeListingEntry,
  treeToListing,
} from "./tree-listing";

type Listing = readonly TreeListingEntry[];

/**
 * What a path leads to in the files of a commit; the siblings are all that is in the same directory. Symbolic links and
 * submodules are files here.
 */
type FoundAtPath =
  | { kind: "directory"; entries: Listing }
  | { kind: "file"; entry: FileEntry | LinkEntry | SubmoduleEntry; siblings: Listing }
  | { kind: "nothing" };

/** What the code page shows below its toolbar. */
export type CodeView =
  | FoundAtPath
  | { kind: "loading" }
  /** Without a detail when the address names no ref: servers can't help with that. */
  | {
      kind: "unavailable";
      message: string;
      detail?: CodeUnavailableDetail;
      /** Another attempt can't change it. */
      isFinal?: true;
    };

export function splitPath(path: string): string[] {
  return path.split("/").filter(Boolean);
}

/** Undefined when the tree doesn't reach so deep. */
export function findAtPath(tree: GitTree, path: string): FoundAtPath | undefined {
  const segments = splitPath(path);
  const directory = findTreeDirectory(tree, segments);
  if (directory === "not-read") return undefined;
  if (directory) return { kind: "directory", entries: treeToListing(directory, path) };
  const parents = segments.slice(0, -1);
  const parent = findTreeDirectory(tree, parents);
  if (parent === "not-read") return undefined;
  const siblings = parent ? treeToListing(parent, parents.join("/")) : [];
  const entry = siblings.find((sibling) => sibling.path === path);
  return entry && entry.type !== "directory" ? { kind: "file", entry, siblings } : { kind: "nothing" };
}
