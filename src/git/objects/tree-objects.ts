import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { workInSlices } from "@/lib/hand-back-thread";
import { decodeFileName, encodeFileName } from "./file-name-bytes";
import { GitDataError } from "./git-data-error";
import { gitObjectBytes, makePackableObject, type PackableObject, sha1Hex } from "./git-objects";

/** One entry of a stored tree. */
export interface TreeEntry {
  /** Octal text as stored, for example "100644" or "40000". */
  mode: string;
  /** The entry's own name, one path segment. */
  path: string;
  hash: string;
  isDir: boolean;
}

/** One entry of a tree to be written. */
export interface TreeWriteEntry {
  mode: string;
  name: string;
  hash: string;
}

export interface GitTreeDirectory {
  name: string;
  hash: string;
  mode: string;
  /** Null when the subtree was not loaded. */
  content: GitTree | null;
}

export interface GitTreeFile {
  name: string;
  hash: string;
  mode: string;
}

/**
 * A tree as far as it was loaded, its entries in stored order. Symbolic links and submodules are files here.
 * Equal subtrees may be one shared object, so a tree is never changed once made.
 */
export interface GitTree {
  directories: GitTreeDirectory[];
  files: GitTreeFile[];
}

/** The objects that came with a tree, by id. */
export type ObjectsById = ReadonlyMap<string, { data: Uint8Array }>;

const HASH_BYTES = 20;

/** What stands for a commit of another repository. */
export const SUBMODULE_MODE = "160000";

function isDirectoryMode(mode: string): boolean {
  return mode === "40000" || mode === "040000";
}

export function parseTreeEntries(data: Uint8Array): TreeEntry[] {
  const entries: TreeEntry[] = [];
  let at = 0;
  while (at < data.length) {
    const modeEnd = data.indexOf(0x20, at);
    const nameEnd = modeEnd < 0 ? -1 : data.indexOf(0, modeEnd + 1);
    const hashEnd = nameEnd + 1 + HASH_BYTES;
    if (nameEnd < 0 || hashEnd > data.length) throw new GitDataError("truncated tree object");
    let mode = "";
    for (let i = at; i < modeEnd; i++) mode += String.fromCharCode(data[i] ?? 0);
    entries.push({
      mode,
      path: decodeFileName(data.subarray(modeEnd + 1, nameEnd)),
      hash: bytesToHex(data.subarray(nameEnd + 1, hashEnd)),
      isDir: isDirectoryMode(mode),
    });
    at = hashEnd;
  }
  return entries;
}

function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const shared = Math.min(a.length, b.length);
  for (let i = 0; i < shared; i++) {
    const difference = (a[i] ?? 0) - (b[i] ?? 0);
    if (difference !== 0) return difference;
  }
  return a.length - b.length;
}

/** Git orders entries by the bytes of their names, a directory's name taken with a slash at its end. */
export function encodeTreeEntries(entries: readonly TreeWriteEntry[]): Uint8Array<ArrayBuffer> {
  const rows = entries.map(({ mode, name, hash }) => {
    if (name === "" || name.includes("/") || name.includes("\0")) {
      throw new Error(`"${name}" cannot be the name of a tree entry`);
    }
    return {
      head: encodeFileName(`${mode} ${name}\0`),
      sortKey: encodeFileName(isDirectoryMode(mode) ? `${name}/` : name),
      hash: hexToBytes(hash),
    };
  });
  rows.sort((a, b) => compareBytes(a.sortKey, b.sortKey));

  const data = new Uint8Array(rows.reduce((size, row) => size + row.head.length + HASH_BYTES, 0));
  let at = 0;
  for (const { head, hash } of rows) {
    data.set(head, at);
    data.set(hash, at + head.length);
    at += head.length + HASH_BYTES;
  }
  return data;
}

export function makeTreeObject(entries: readonly TreeWriteEntry[]): Promise<PackableObject> {
  return makePackableObject("tree", encodeTreeEntries(entries));
}

export function hashGitTree(entries: readonly TreeWriteEntry[]): Promise<string> {
  return sha1Hex(gitObjectBytes("tree", encodeTreeEntries(entries)));
}

/**
 * Builds the tree from its objects, in slices: depth 0 lists the root only, no depth everything that was
 * fetched.
 */
export function materializeTree(
  root: { data: Uint8Array },
  objects: ObjectsById,
  depth = Number.POSITIVE_INFINITY,
): Promise<GitTree> {
  return workInSlices(buildTree(root, objects, depth, new Map()));
}

/**
 * `built` holds the subtrees made so far. A few kilobytes of trees that all name each other could otherwise
 * unfold into billions of entries.
 */
function* buildTree(
  { data }: { data: Uint8Array },
  objects: ObjectsById,
  depth: number,
  built: Map<string, GitTree>,
): Generator<void, GitTree> {
  const tree: GitTree = { directories: [], files: [] };
  for (const { mode, path: name, hash, isDir } of parseTreeEntries(data)) {
    if (!isDir) {
      tree.files.push({ name, hash, mode });
      continue;
    }
    const object = depth > 0 ? objects.get(hash) : undefined;
    const key = `${hash}:${depth}`;
    const content = object && (built.get(key) ?? (yield* buildTree(object, objects, depth - 1, built)));
    if (content) built.set(key, content);
    tree.directories.push({ name, hash, mode, content: content ?? null });
  }
  yield;
  return tree;
}

export function findTreeEntryByPath(tree: GitTree, segments: readonly string[]): TreeEntry | undefined {
  const [name, ...rest] = segments;
  if (name === undefined) return undefined;
  const directory = tree.directories.find((entry) => entry.name === name);
  if (directory) {
    if (rest.length === 0) return { path: name, mode: "40000", isDir: true, hash: directory.hash };
    return directory.content ? findTreeEntryByPath(directory.content, rest) : undefined;
  }
  const file = rest.length === 0 ? tree.files.find((entry) => entry.name === name) : undefined;
  return file && { path: name, mode: file.mode, isDir: false, hash: file.hash };
}
