import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "@/device/object-database";
import { RecentMap } from "@/lib/recent-map";
import type { GitCommit } from "../objects/commit-objects";
import type { GitTag } from "../objects/tag-objects";
import type { FullTree, GitTree } from "../objects/tree-objects";
import type { InfoRefs } from "../wire/ref-advertisement";

export interface FetchedInfoRefs {
  info: InfoRefs;
  /** Milliseconds since the epoch. */
  fetchedAt: number;
}

/** What is kept of public repositories across visits. */
interface GitCacheSchema extends DBSchema {
  commits: { key: string; value: { hash: string; commit: GitCommit } };
  blobs: { key: string; value: { hash: string; data: Uint8Array } };
  tags: { key: string; value: { hash: string; tag: GitTag } };
  infoRefs: { key: string; value: FetchedInfoRefs & { url: string } };
  /** The first levels of trees, by commit and depth. */
  trees: { key: string; value: { key: string; tree: GitTree } };
  /** By commit. */
  fullTrees: { key: string; value: { hash: string; tree: FullTree } };
  /** As JSON, some hundred commits at a time: the page would have to wait while a browser copies thousands. */
  commitHistory: { key: string; value: { key: string; commits: readonly string[] } };
}

export type StoreName = "commits" | "blobs" | "tags" | "infoRefs" | "trees" | "fullTrees" | "commitHistory";
export type StoredRecord<Store extends StoreName> = GitCacheSchema[Store]["value"];

const STORES: readonly { name: StoreName; keyPath: string }[] = [
  { name: "commits", keyPath: "hash" },
  { name: "blobs", keyPath: "hash" },
  { name: "tags", keyPath: "hash" },
  { name: "infoRefs", keyPath: "url" },
  { name: "trees", keyPath: "key" },
  { name: "fullTrees", keyPath: "hash" },
  { name: "commitHistory", keyPath: "key" },
];

/** Stores that hold nothing for certain: on a first visit nobody waits for their answer. */
const emptyStores = new Set<StoreName>();

export const getGitCacheDatabase = sharedObjectDatabase<GitCacheSchema>({
  name: "brambleport-git-cache",
  version: 6,
  upgrade(database, oldVersion) {
    // Before version 5, trees lacked directories, histories ended early, and objects had other forms; in it, refs had, and
    // commits may name files that they don't have.
    const isOutdated = (name: string) => oldVersion < 5 || name !== "blobs";
    for (const name of [...database.objectStoreNames]) if (isOutdated(name)) database.deleteObjectStore(name);
    for (const { name, keyPath } of STORES) {
      if (database.objectStoreNames.contains(name)) continue;
      database.createObjectStore(name, { keyPath });
      emptyStores.add(name);
    }
  },
});

/** Some browsers and private windows have no object database: then memory is all there is. */
function isAvailable(): boolean {
  return "indexedDB" in globalThis;
}

/** For whoever is about to read from it. */
export function openGitCache(): void {
  if (isAvailable()) getGitCacheDatabase().catch(() => {});
}

export async function gitCacheGet<Store extends StoreName>(
  store: Store,
  key: string,
): Promise<StoredRecord<Store> | undefined> {
  if (!isAvailable()) return undefined;
  const database = await getGitCacheDatabase();
  return emptyStores.has(store) ? undefined : database.get(store, key);
}

/** Writes all records in one transaction: a history brings thousands of commits at once. */
export async function gitCachePut<Store extends StoreName>(
  store: Store,
  records: readonly StoredRecord<Store>[],
): Promise<void> {
  if (!isAvailable()) return;
  const transaction = (await getGitCacheDatabase()).transaction(store, "readwrite");
  emptyStores.delete(store);
  await Promise.all([...records.map((record) => transaction.store.put(record)), transaction.done]);
}

export async function gitCacheDelete(store: StoreName, key: string): Promise<void> {
  if (isAvailable()) await (await getGitCacheDatabase()).delete(store, key);
}

export function treeKey(commitId: string, depth: number): string {
  return `${commitId}:${depth}`;
}

/** A history of that commit with at most that many commits. */
export function commitHistoryKey(commitId: string, count: number): string {
  return `${commitId}:${count}`;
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

/**
 * What was read in this run, shared by all caches. Every key begins with the access scope of its cache and a
 * colon, so that what one account may read is never shown to another.
 */
export const commitMemo = new RecentMap<GitCommit>(50_000);
export const blobMemo = new RecentMap<Uint8Array>(128 * 1024 ** 2, ({ length }) => length);
export const tagMemo = new RecentMap<GitTag>(50_000);
/** The deepest that was read of each commit. */
export const treeMemo = new RecentMap<{ depth: number; tree: GitTree }>(10_000, ({ tree }) =>
  countEntries(tree),
);
export const fullTreeMemo = new RecentMap<FullTree>(300_000, (tree) => countEntries(tree));
export const infoRefsMemo = new RecentMap<FetchedInfoRefs>(200_000, ({ info }) => info.refs.size);
export const commitHistoryMemo = new RecentMap<GitCommit[]>(100_000, ({ length }) => length);
/** Clone URLs whose stored advertisement is out of date, though its deletion may not have finished. */
export const invalidatedInfoRefs = new Set<string>();

/** Forgets everything that an account read from private repositories. */
export function clearPrivateGitMemos(pubkey: string): void {
  const prefix = `private:${pubkey}:`;
  const memos = [commitMemo, blobMemo, tagMemo, treeMemo, fullTreeMemo, infoRefsMemo, commitHistoryMemo];
  for (const memo of memos) {
    for (const key of [...memo.keys()]) if (key.startsWith(prefix)) memo.delete(key);
  }
}
