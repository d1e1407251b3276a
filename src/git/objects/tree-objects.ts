import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { workInSlices } from "@/lib/hand-back-thread";
import { decodeFileName, encodeFileName } from "./file-name-bytes";
import { GitDataError } from "./git-data-error";
import { makePackableObject, type PackableObject } from "./git-objects";

/** One entry of a stored tree. */
interface TreeEntry {
  /** Octal text as stored, for example "100644" or "40000". */
  mode: string;
  /** The entry's own name, one path segment. */
  path: string;
  hash: string;
  isDir: boolean;
}

/** One entry of a tree to be written. */
interface TreeWriteEntry {
  mode: string;
  name: string;
  hash: string;
}

/** `Content` is what is known of a directory's own entries. */
interface GitTreeDirectory<Content> {
  name: string;
  hash: string;
  mode: string;
  content: Content;
}

export interface GitTreeFile {
  name: string;
  hash: string;
  mode: string;
}

/**
 * The entries of one directory. Symbolic links and submodules are files here. Equal subtrees may be
 * one shared object, so a tree is never changed once made.
 */
interface TreeOf<Content> {
  directories: GitTreeDirectory<Content>[];
  files: GitTreeFile[];
}

/** A tree down to some depth: what lies deeper was not read, and may hold anything. */
export interface GitTree extends TreeOf<GitTree | "not-read"> {}

/** A tree with all that lies below it: what it doesn't have doesn't exist. */
export interface FullTree extends TreeOf<FullTree> {}

/** The objects that came with a tree, by id. */
type ObjectsById = ReadonlyMap<string, { data: Uint8Array }>;

const HASH_BYTES = 20;

export const DIRECTORY_MODE = "40000";
/** What stands for a commit of another repository. */
export const SUBMODULE_MODE = "160000";
/** The content is a path. */
export const SYMBOLIC_LINK_MODE = "120000";

/**
 * The mode that git takes a stored one for: it looks only at the kind of file, and whether its owner may run it. Old
 * programs have stored more, and a directory must not pass for a file whatever a stranger adds: of a number that is too
 * long, git keeps the end.
 */
function readMode(stored: string): string {
  const mode = Number.parseInt(stored.slice(-6), 8);
  switch (mode & 0o170000) {
    case 0o040000:
      return DIRECTORY_MODE;
    case 0o100000:
      return mode & 0o100 ? "100755" : "100644";
    case 0o120000:
      return SYMBOLIC_LINK_MODE;
    default:
      return SUBMODULE_MODE;
  }
}

const isDirectoryMode = (mode: string) => readMode(mode) === DIRECTORY_MODE;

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
    const path = decodeFileName(data.subarray(modeEnd + 1, nameEnd));
    // Below a slash, it would stand in for a file that another tree holds.
    if (!/^[0-7]+$/.test(mode) || path === "" || path.includes("/"))
      throw new GitDataError("invalid tree entry");
    entries.push({
      mode,
      path,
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

/**
 * Builds a tree from its objects, in slices; depth 0 is the entries of the root only. Fails when one of its directories
 * is missing among the objects: it must not pass for an empty one.
 */
export function materializeTree(rootId: string, objects: ObjectsById, depth: number): Promise<GitTree> {
  const readBelow = (left: number): ReadContent<GitTree | "not-read"> => {
    if (left === 0) return notRead;
    const readContent = readBelow(left - 1);
    return once((id) => buildTree(id, objects, readContent));
  };
  return workInSlices(buildTree(rootId, objects, readBelow(depth)));
}

/** The same for several trees, by their ids, with everything below their roots; what they share is one object. */
export function materializeFullTrees(
  rootIds: readonly string[],
  objects: ObjectsById,
): Promise<Map<string, FullTree>> {
  const readContent: ReadContent<FullTree> = once((id) => buildTree(id, objects, readContent));
  function* readAll(): Generator<void, Map<string, FullTree>> {
    const trees = new Map<string, FullTree>();
    for (const id of rootIds) trees.set(id, yield* readContent(id));
    return trees;
  }
  return workInSlices(readAll());
}

/** Gives what is known of a directory, by its id. */
type ReadContent<Content> = (id: string) => Generator<void, Content>;

function* notRead(): Generator<void, "not-read"> {
  yield;
  return "not-read";
}

/** A few kilobytes of trees that all name each other could otherwise unfold into billions of entries. */
function once<Content>(build: ReadContent<Content>): ReadContent<Content> {
  const built = new Map<string, Content>();
  return function* (id) {
    const content = built.get(id) ?? (yield* build(id));
    built.set(id, content);
    return content;
  };
}

function* buildTree<Content>(
  id: string,
  objects: ObjectsById,
  readContent: ReadContent<Content>,
): Generator<void, TreeOf<Content>> {
  const object = objects.get(id);
  if (!object) throw new GitDataError(`the tree ${id} is missing`);
  const tree: TreeOf<Content> = { directories: [], files: [] };
  for (const { mode: stored, path: name, hash, isDir } of parseTreeEntries(object.data)) {
    const mode = readMode(stored);
    if (isDir) tree.directories.push({ name, hash, mode, content: yield* readContent(hash) });
    else tree.files.push({ name, hash, mode });
  }
  yield;
  return tree;
}

/** Undefined when there is nothing at that path; "not-read" when the tree doesn't reach so deep. */
export function findTreeEntryByPath(
  tree: GitTree,
  segments: readonly string[],
): TreeEntry | "not-read" | undefined {
  const [name, ...rest] = segments;
  if (name === undefined) return undefined;
  const directory = tree.directories.find((entry) => entry.name === name);
  if (directory) {
    const { hash, content } = directory;
    if (rest.length === 0) return { path: name, mode: DIRECTORY_MODE, isDir: true, hash };
    return content === "not-read" ? content : findTreeEntryByPath(content, rest);
  }
  const file = rest.length === 0 ? tree.files.find((entry) => entry.name === name) : undefined;
  return file && { path: name, mode: file.mode, isDir: false, hash: file.hash };
}
