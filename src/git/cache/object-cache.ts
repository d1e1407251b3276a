import { idleTime } from "@/lib/hand-back-thread";
import { pageDrawn } from "@/lib/page-drawn";
import type { GitCommit } from "../objects/commit-objects";
import type { GitTag } from "../objects/tag-objects";
import type { FullTree, GitTree } from "../objects/tree-objects";
import type { InfoRefs } from "../wire/ref-advertisement";
import {
  blobMemo,
  commitHistoryKey,
  commitHistoryMemo,
  commitMemo,
  type FetchedInfoRefs,
  fullTreeMemo,
  gitCacheDelete,
  gitCacheGet,
  gitCachePut,
  infoRefsMemo,
  invalidatedInfoRefs,
  type StoredRecord,
  type StoreName,
  tagMemo,
  treeKey,
  treeMemo,
} from "./object-cache-storage";

const INFO_REFS_TTL_MS = 60_000;
const PUBLIC_SCOPE = "public";
/** Histories and comparisons bring thousands; so many are made ready for the database before the page gets a turn. */
const RECORDS_PER_WRITE = 250;

/**
 * What was read from git servers, as one access scope may see it. "peek" looks at memory and answers at once;
 * "get" also asks the device's database, which holds public data only. A database that fails is a cache that
 * misses: the servers still answer.
 */
export class GitObjectCache {
  constructor(
    private readonly infoRefsTtlMs = INFO_REFS_TTL_MS,
    private readonly accessScope = PUBLIC_SCOPE,
  ) {}

  get persistent(): boolean {
    return this.accessScope === PUBLIC_SCOPE;
  }

  key(text: string): string {
    return `${this.accessScope}:${text}`;
  }

  private async read<Record>(read: () => Promise<Record | undefined>): Promise<Record | undefined> {
    return this.persistent ? read().catch(() => undefined) : undefined;
  }

  /** The browser copies what it is to store: the branches of a large repository take longer than the frame of a page. */
  private write(write: () => Promise<void>): void {
    if (!this.persistent) return;
    pageDrawn()
      .then(write)
      .catch(() => {});
  }

  private writeInBatches<Store extends StoreName>(
    store: Store,
    records: readonly StoredRecord<Store>[],
  ): void {
    this.write(async () => {
      for (let start = 0; start < records.length; start += RECORDS_PER_WRITE) {
        if (start > 0) await idleTime();
        await gitCachePut(store, records.slice(start, start + RECORDS_PER_WRITE));
      }
    });
  }

  peekCommit(id: string): GitCommit | undefined {
    return commitMemo.get(this.key(id));
  }

  async getCommit(id: string): Promise<GitCommit | undefined> {
    const known = this.peekCommit(id) ?? (await this.read(() => gitCacheGet("commits", id)))?.commit;
    if (known) commitMemo.set(this.key(id), known);
    return known;
  }

  putCommit(commit: GitCommit): void {
    this.putCommits([commit]);
  }

  putCommits(commits: readonly GitCommit[]): void {
    for (const commit of commits) commitMemo.set(this.key(commit.hash), commit);
    this.writeInBatches(
      "commits",
      commits.map((commit) => ({ hash: commit.hash, commit })),
    );
  }

  peekTag(id: string): GitTag | undefined {
    return tagMemo.get(this.key(id));
  }

  async getTag(id: string): Promise<GitTag | undefined> {
    const known = this.peekTag(id) ?? (await this.read(() => gitCacheGet("tags", id)))?.tag;
    if (known) tagMemo.set(this.key(id), known);
    return known;
  }

  putTags(tags: readonly { hash: string; tag: GitTag }[]): void {
    for (const { hash, tag } of tags) tagMemo.set(this.key(hash), tag);
    this.writeInBatches("tags", tags);
  }

  peekBlob(id: string): Uint8Array | undefined {
    return blobMemo.get(this.key(id));
  }

  async getBlob(id: string): Promise<Uint8Array | undefined> {
    const known = this.peekBlob(id) ?? (await this.read(() => gitCacheGet("blobs", id)))?.data;
    if (known) blobMemo.set(this.key(id), known);
    return known;
  }

  putBlob(id: string, data: Uint8Array): void {
    this.putBlobs([{ hash: id, data }]);
  }

  putBlobs(blobs: readonly { hash: string; data: Uint8Array }[]): void {
    for (const { hash, data } of blobs) blobMemo.set(this.key(hash), data);
    this.writeInBatches(
      "blobs",
      blobs.map(({ hash, data }) => ({ hash, data })),
    );
  }

  private isFresh({ fetchedAt }: FetchedInfoRefs): boolean {
    return Date.now() - fetchedAt < this.infoRefsTtlMs;
  }

  peekInfoRefs(url: string): InfoRefs | undefined {
    const known = infoRefsMemo.get(this.key(url));
    return known && this.isFresh(known) ? known.info : undefined;
  }

  async getInfoRefs(url: string): Promise<InfoRefs | undefined> {
    const known = this.peekInfoRefs(url);
    if (known || invalidatedInfoRefs.has(url)) return known;
    const stored = await this.read(() => gitCacheGet("infoRefs", url));
    // While the database was read, the advertisement may have been renewed or thrown away.
    if (!stored || !this.isFresh(stored) || invalidatedInfoRefs.has(url)) return this.peekInfoRefs(url);
    infoRefsMemo.set(this.key(url), { info: stored.info, fetchedAt: stored.fetchedAt });
    return stored.info;
  }

  putInfoRefs(url: string, info: InfoRefs): void {
    const fetchedAt = Date.now();
    infoRefsMemo.set(this.key(url), { info, fetchedAt });
    if (this.persistent) invalidatedInfoRefs.delete(url);
    this.write(async () => {
      if (!invalidatedInfoRefs.has(url)) await gitCachePut("infoRefs", [{ url, info, fetchedAt }]);
    });
  }

  invalidateInfoRefs(url: string): void {
    infoRefsMemo.delete(this.key(url));
    if (!this.persistent) return;
    invalidatedInfoRefs.add(url);
    gitCacheDelete("infoRefs", url).catch(() => {}); // at once: who has pushed may reload the page before it is drawn
  }

  /** The tree down to that depth or a deeper one. */
  peekTree(commitId: string, depth: number): GitTree | undefined {
    const known = treeMemo.get(this.key(commitId));
    return known && known.depth >= depth ? known.tree : this.peekFullTree(commitId);
  }

  async getTree(commitId: string, depth: number): Promise<GitTree | undefined> {
    const known = this.peekTree(commitId, depth);
    if (known) return known;
    const stored = await this.read(() => gitCacheGet("trees", treeKey(commitId, depth)));
    if (stored) this.keepTree(commitId, depth, stored.tree);
    return stored?.tree ?? this.getFullTree(commitId);
  }

  putTree(commitId: string, depth: number, tree: GitTree): void {
    this.keepTree(commitId, depth, tree);
    this.writeWhenIdle("trees", { key: treeKey(commitId, depth), tree });
  }

  private keepTree(commitId: string, depth: number, tree: GitTree): void {
    if (!this.peekTree(commitId, depth)) treeMemo.set(this.key(commitId), { depth, tree });
  }

  peekFullTree(commitId: string): FullTree | undefined {
    return fullTreeMemo.get(this.key(commitId));
  }

  async getFullTree(commitId: string): Promise<FullTree | undefined> {
    const known =
      this.peekFullTree(commitId) ?? (await this.read(() => gitCacheGet("fullTrees", commitId)))?.tree;
    if (known) fullTreeMemo.set(this.key(commitId), known);
    return known;
  }

  putFullTree(commitId: string, tree: FullTree): void {
    fullTreeMemo.set(this.key(commitId), tree);
    this.writeWhenIdle("fullTrees", { hash: commitId, tree });
  }

  /** The browser copies a whole tree before it stores it. */
  private writeWhenIdle<Store extends StoreName>(store: Store, record: StoredRecord<Store>): void {
    this.write(async () => {
      await idleTime();
      await gitCachePut(store, [record]);
    });
  }

  peekCommitHistory(tip: string, count: number): GitCommit[] | undefined {
    return commitHistoryMemo.get(this.key(commitHistoryKey(tip, count)));
  }

  async getCommitHistory(tip: string, count: number): Promise<GitCommit[] | undefined> {
    const key = commitHistoryKey(tip, count);
    const inMemory = this.peekCommitHistory(tip, count);
    if (inMemory) return inMemory;
    const stored = await this.read(() => gitCacheGet("commitHistory", key));
    const commits = stored?.commits.flatMap((part): GitCommit[] => JSON.parse(part));
    if (commits) commitHistoryMemo.set(this.key(key), commits);
    return commits;
  }

  putCommitHistory(tip: string, count: number, commits: GitCommit[]): void {
    const key = commitHistoryKey(tip, count);
    commitHistoryMemo.set(this.key(key), commits);
    this.write(async () => {
      const parts: string[] = [];
      for (let start = 0; start < commits.length; start += RECORDS_PER_WRITE) {
        if (start > 0) await idleTime();
        parts.push(JSON.stringify(commits.slice(start, start + RECORDS_PER_WRITE)));
      }
      await gitCachePut("commitHistory", [{ key, commits: parts }]);
    });
  }
}
