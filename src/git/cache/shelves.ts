import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "@/device/object-database";
import { idleTime } from "@/lib/hand-back-thread";
import { pageDrawn } from "@/lib/page-drawn";
import type { GitCommit } from "../objects/commit-objects";
import type { GitTag } from "../objects/tag-objects";
import type { FullTree, GitTree } from "../objects/tree-objects";
import type { InfoRefs } from "../wire/ref-advertisement";
import { type Memo, PUBLIC_SCOPE, scopedMemo } from "./scoped-memo";

interface ReadTree {
  tree: GitTree;
  /** How many levels of directories were read. */
  depth: number;
}

export interface FetchedInfoRefs {
  info: InfoRefs;
  /** Milliseconds since the epoch. */
  fetchedAt: number;
}

/** What is kept of public repositories across visits. Whoever adds a shelf, or changes one, raises the version. */
interface GitCacheSchema extends DBSchema {
  commits: { key: string; value: GitCommit };
  blobs: { key: string; value: Uint8Array };
  tags: { key: string; value: GitTag };
  trees: { key: string; value: ReadTree };
  fullTrees: { key: string; value: FullTree };
  infoRefs: { key: string; value: FetchedInfoRefs };
  /** As JSON, some hundred commits at a time: the page would have to wait while a browser copies thousands. */
  commitHistory: { key: string; value: readonly string[] };
}

type ShelfName = "commits" | "blobs" | "tags" | "trees" | "fullTrees" | "infoRefs" | "commitHistory";
type Stored<Name extends ShelfName> = GitCacheSchema[Name]["value"];

const shelfNames: ShelfName[] = [];
/** Those that hold nothing for certain: on a first visit nobody waits for their answer. */
const emptyShelves = new Set<ShelfName>();

export const getGitCacheDatabase = sharedObjectDatabase<GitCacheSchema>({
  name: "brambleport-git-cache",
  version: 8,
  upgrade(database) {
    // All of it can be read again.
    for (const name of [...database.objectStoreNames]) database.deleteObjectStore(name);
    for (const name of shelfNames) {
      database.createObjectStore(name);
      emptyShelves.add(name);
    }
  },
});

/** Some browsers and private windows have no object database: then memory is all there is. */
const isAvailable = () => "indexedDB" in globalThis;

/** For whoever is about to read from it. */
export function openGitCache(): void {
  if (isAvailable()) getGitCacheDatabase().catch(() => {});
}

/** Histories and comparisons bring thousands of commits; so many are made ready before the page gets a turn. */
const STORED_AT_ONCE = 250;

/**
 * "peek" looks at memory and answers at once; "get" also asks the device, which holds public things only. A database
 * that fails is a cache that misses: the servers still answer.
 */
interface Shelf<Value> extends Pick<Memo<Value>, "peek"> {
  get: (key: string) => Promise<Value | undefined>;
  put: (values: readonly (readonly [key: string, value: Value])[]) => void;
  remove: (key: string) => void;
}

function packedShelf<Name extends ShelfName, Value>(
  name: Name,
  pack: (value: Value) => Stored<Name> | Promise<Stored<Name>>,
  unpack: (stored: Stored<Name>) => Value,
  mostWeight: number,
  weigh?: (value: Value) => number,
): (scope: string) => Shelf<Value> {
  const memory = scopedMemo(mostWeight, weigh);
  shelfNames.push(name);
  /** What was removed from the device, though that may not have finished. */
  const removed = new Set<string>();

  const read = async (key: string) => {
    const database = await getGitCacheDatabase();
    return emptyShelves.has(name) ? undefined : database.get(name, key);
  };
  const write = async (values: readonly (readonly [string, Value])[]) => {
    await pageDrawn();
    for (let start = 0; start < values.length; start += STORED_AT_ONCE) {
      if (start > 0) await idleTime();
      const some = values.slice(start, start + STORED_AT_ONCE);
      const packed = await Promise.all(some.map(async ([key, value]) => [key, await pack(value)] as const));
      const transaction = (await getGitCacheDatabase()).transaction(name, "readwrite");
      emptyShelves.delete(name);
      const left = packed.filter(([key]) => !removed.has(key));
      await Promise.all([...left.map(([key, value]) => transaction.store.put(value, key)), transaction.done]);
    }
  };

  return (scope) => {
    const { peek, keep, drop } = memory(scope);
    const isStored = scope === PUBLIC_SCOPE && isAvailable();
    return {
      peek,
      async get(key) {
        const known = peek(key);
        if (known !== undefined || !isStored || removed.has(key)) return known;
        const stored = await read(key).catch(() => undefined);
        // Meanwhile another may have come, or this one was thrown away.
        const newer = peek(key);
        if (newer !== undefined || stored === undefined || removed.has(key)) return newer;
        const value = unpack(stored);
        keep(key, value);
        return value;
      },
      put(values) {
        for (const [key, value] of values) keep(key, value);
        if (!isStored) return;
        for (const [key] of values) removed.delete(key);
        write(values).catch(() => {});
      },
      remove(key) {
        drop(key);
        if (!isStored) return;
        removed.add(key);
        // At once: who has pushed may reload the page before it is drawn.
        getGitCacheDatabase()
          .then((database) => database.delete(name, key))
          .catch(() => {});
      },
    };
  };
}

/** One kind of thing that git servers gave: ask it for the part of an access scope. */
function shelf<Name extends ShelfName>(
  name: Name,
  mostWeight: number,
  weigh?: (value: Stored<Name>) => number,
  pack: (value: Stored<Name>) => Stored<Name> | Promise<Stored<Name>> = (value) => value,
): (scope: string) => Shelf<Stored<Name>> {
  return packedShelf(name, pack, (value) => value, mostWeight, weigh);
}

/** For large things: the browser copies what it is to store, which may take longer than the frame of a page. */
async function whenIdle<Value>(value: Value): Promise<Value> {
  await idleTime();
  return value;
}

/** Equal subtrees may be one object, and are counted once. */
function countEntries(tree: GitTree, counted = new Set<GitTree>()): number {
  if (counted.has(tree)) return 0;
  counted.add(tree);
  let count = tree.files.length + tree.directories.length;
  for (const { content } of tree.directories) {
    if (content !== "not-read") count += countEntries(content, counted);
  }
  return count;
}

async function packHistory(commits: readonly GitCommit[]): Promise<string[]> {
  const parts: string[] = [];
  for (let start = 0; start < commits.length; start += STORED_AT_ONCE) {
    if (start > 0) await idleTime();
    parts.push(JSON.stringify(commits.slice(start, start + STORED_AT_ONCE)));
  }
  return parts;
}

const unpackHistory = (parts: readonly string[]) => parts.flatMap((part): GitCommit[] => JSON.parse(part));

// By object id, but for trees (by commit), histories (by commit and length) and lists of refs (by clone URL).
export const commitShelf = shelf("commits", 50_000);
export const blobShelf = shelf("blobs", 128 * 1024 ** 2, ({ length }) => length);
export const tagShelf = shelf("tags", 50_000);
/** The deepest that was read of each commit. */
export const treeShelf = shelf("trees", 10_000, ({ tree }) => countEntries(tree), whenIdle);
export const fullTreeShelf = shelf("fullTrees", 300_000, (tree) => countEntries(tree), whenIdle);
export const infoRefsShelf = shelf("infoRefs", 200_000, ({ info }) => info.refs.size);
export const historyShelf = packedShelf(
  "commitHistory",
  packHistory,
  unpackHistory,
  100_000,
  ({ length }) => length,
);
