import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "@/device/object-database";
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

export type TreeDepth = number | "full";

export function treeKey(commitId: string, depth: TreeDepth): string {
  return depth === "full" ? `full:${commitId}` : `${commitId}:${depth}`;
}

/** A history of that commit with at most that many commits; "v2" is the version of the list. */
export function commitHistoryKey(commitId: string, count: number): string {
  return `v2:${commitId}:${count}`;
}

/**
 * What was read in this run, shared by all caches. Every key begins with the access scope of its cache and a
 * colon, so that what one account may read is never shown to another.
 */
export const commitMemo = new Map<string, GitCommit>();
export const blobMemo = new Map<string, Uint8Array>();
export const textMemo = new Map<string, string>();
/** The trees of a commit, by the depth to which they were loaded. */
export const treeMemo = new Map<string, Map<TreeDepth, GitTree>>();
export const infoRefsMemo = new Map<string, FetchedInfoRefs>();
export const rawObjectsMemo = new Map<string, CommitTreeObjects>();
export const commitHistoryMemo = new Map<string, GitCommit[]>();
/** Parents that a server was found to lack. */
export const missingCommits = new Set<string>();
/** Clone URLs whose stored advertisement is out of date, though its deletion may not have finished. */
export const invalidatedInfoRefs = new Set<string>();

/** Forgets everything that an account read from private repositories. */
export function clearPrivateGitMemos(pubkey: string): void {
  const prefix = `private:${pubkey}:`;
  const memos = [commitMemo, blobMemo, textMemo, treeMemo, infoRefsMemo, rawObjectsMemo, commitHistoryMemo];
  for (const memo of memos) {
    for (const key of memo.keys()) if (key.startsWith(prefix)) memo.delete(key);
  }
}
