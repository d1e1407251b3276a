import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "@/device/object-database";
import { RecentMap } from "@/lib/recent-map";
import type { GitCommit } from "../objects/commit-objects";
import type { GitTree } from "../objects/tree-objects";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { CommitTreeObjects } from "../wire/upload-pack";

export interface FetchedInfoRefs {
  info: InfoRefs;
  /** Milliseconds since the epoch. */
  fetchedAt: number;
}

/** What is kept of public repositories across visits. */
interface GitCacheSchema extends DBSchema {
  commits: { key: string; value: { hash: string; commit: GitCommit } };
  blobs: { key: string; value: { hash: string; data: Uint8Array } };
  infoRefs: { key: string; value: FetchedInfoRefs & { url: string } };
  trees: { key: string; value: { key: string; tree: GitTree } };
  commitHistory: { key: string; value: { key: string; commits: GitCommit[] } };
}

export type StoreName = "commits" | "blobs" | "infoRefs" | "trees" | "commitHistory";
export type StoredRecord<Store extends StoreName> = GitCacheSchema[Store]["value"];

const KEY_FIELDS: Record<StoreName, string> = {
  commits: "hash",
  blobs: "hash",
  infoRefs: "url",
  trees: "key",
  commitHistory: "key",
};

export const getGitCacheDatabase = sharedObjectDatabase<GitCacheSchema>({
  name: "brambleport-git-cache",
  version: 3,
  upgrade(database) {
    for (const name of ["commits", "blobs", "infoRefs", "trees", "commitHistory"] as const) {
      if (!database.objectStoreNames.contains(name)) {
        database.createObjectStore(name, { keyPath: KEY_FIELDS[name] });
      }
    }
  },
});

/** Some browsers and private windows have no object database: then memory is all there is. */
function isAvailable(): boolean {
  return "indexedDB" in globalThis;
}

export async function gitCacheGet<Store extends StoreName>(
  store: Store,
  key: string,
): Promise<StoredRecord<Store> | undefined> {
  return isAvailable() ? (await getGitCacheDatabase()).get(store, key) : undefined;
}

/** Writes all records in one transaction: a history brings thousands of commits at once. */
export async function gitCachePut<Store extends StoreName>(
  store: Store,
  records: readonly StoredRecord<Store>[],
): Promise<void> {
  if (!isAvailable()) return;
  const transaction = (await getGitCacheDatabase()).transaction(store, "readwrite");
  await Promise.all([...records.map((record) => transaction.store.put(record)), transaction.done]);
}

export async function gitCacheDelete(store: StoreName, key: string): Promise<void> {
  if (isAvailable()) await (await getGitCacheDatabase()).delete(store, key);
}

/** The depth under which a tree without limit is kept. */
export const FULL_TREE_DEPTH = 999;

export function treeKey(commitId: string, depth: number): string {
  return `${commitId}:${depth}`;
}

/** A history of that commit with at most that many commits; "v2" is the version of the list. */
export function commitHistoryKey(commitId: string, count: number): string {
  return `v2:${commitId}:${count}`;
}

/** The commit's tree down to `depth`. */
export interface LoadedTree {
  depth: number;
  tree: GitTree;
}

/** Equal subtrees may be one object, and are counted once. */
function countEntries(tree: GitTree, counted = new Set<GitTree>()): number {
  if (counted.has(tree)) return 0;
  counted.add(tree);
  let count = tree.files.length + tree.directories.length;
  for (const { content } of tree.directories) if (content) count += countEntries(content, counted);
  return count;
}

const countBytes = ({ objects }: CommitTreeObjects) =>
  [...objects.values()].reduce((size, { data }) => size + data.length, 0);

/**
 * What was read in this run, shared by all caches. Every key begins with the access scope of its cache and a
 * colon, so that what one account may read is never shown to another.
 */
export const commitMemo = new RecentMap<GitCommit>(50_000);
export const blobMemo = new RecentMap<Uint8Array>(128 * 1024 ** 2, ({ length }) => length);
/** The deepest that was loaded of each commit. */
export const treeMemo = new RecentMap<LoadedTree>(300_000, ({ tree }) => countEntries(tree));
export const infoRefsMemo = new RecentMap<FetchedInfoRefs>(200_000, ({ info }) => info.refs.size);
export const treeObjectsMemo = new RecentMap<CommitTreeObjects>(64 * 1024 ** 2, countBytes);
export const commitHistoryMemo = new RecentMap<GitCommit[]>(100_000, ({ length }) => length);
/** Parents that a server was found to lack. */
export const missingCommits = new RecentMap<true>(50_000);
/** Clone URLs whose stored advertisement is out of date, though its deletion may not have finished. */
export const invalidatedInfoRefs = new Set<string>();

/** Forgets everything that an account read from private repositories. */
export function clearPrivateGitMemos(pubkey: string): void {
  const prefix = `private:${pubkey}:`;
  const memos = [
    commitMemo,
    blobMemo,
    treeMemo,
    infoRefsMemo,
    treeObjectsMemo,
    commitHistoryMemo,
    missingCommits,
  ];
  for (const memo of memos) {
    for (const key of [...memo.keys()]) if (key.startsWith(prefix)) memo.delete(key);
  }
}
