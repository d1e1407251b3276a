import { isNonHttpCloneUrl } from "@/links/clone-url-text";
import { UnverifiedPrivateGitRootError } from "../access/git-authorization";
import type { GitObjectCache } from "../cache/object-cache";
import { isFullCommitId } from "../objects/commit-ids";
import type { GitCommit } from "../objects/commit-objects";
import type { GitTree } from "../objects/tree-objects";
import { isWholeHistory } from "../wire/commit-history-walk";
import { classifyGitError, classifyObjectFetchFailure, failureMessage } from "../wire/git-errors";
import type { GitHttpFetcher } from "../wire/git-http-fetcher";
import { askInTurn } from "./ask-in-turn";
import type { CloneUrlManager, CloneUrlTracker, ObjectFetchOutcome } from "./clone-url-tracker";
import type { LivePoolState } from "./live-pool-state";
import { SharedBatch } from "./shared-batch";

/** After this long without a byte, the next server is asked as well. */
const PATIENCE_MS = 3_000;
/** A comparison may ask the device for tens of thousands. */
const BLOBS_READ_AT_ONCE = 250;

export interface CommitRange {
  tipCommit: GitCommit;
  baseCommit: GitCommit;
  /** With all their directories, like the other. */
  tipTree: GitTree;
  baseTree: GitTree;
}

export interface ObjectAtPath {
  hash: string;
  isDir: boolean;
  /** Missing for directories. */
  data?: Uint8Array;
}

export function recordFailure(tracker: CloneUrlTracker, failure: unknown): void {
  const { errorClass, kind } = classifyGitError(failure);
  const status = errorClass === "permanent" ? "permanent-failure" : "error";
  tracker.recordFailure(status, failureMessage(failure), kind);
}

function assertFullCommitId(id: string): void {
  if (!isFullCommitId(id)) {
    throw new Error(`Invalid commit ID "${id}": expected a 40-character hexadecimal SHA-1`);
  }
}

/**
 * Whether a history goes as far as was asked for. It may have ended earlier because a server failed, or because
 * the server lags and lacks commits that others have.
 */
export function answersHistory(
  commits: readonly GitCommit[],
  maximum: number,
  stopCommit: string | undefined,
): boolean {
  const stop = commits.find(({ hash }) => hash === stopCommit?.toLowerCase());
  const others = commits.filter((commit) => commit !== stop);
  return isWholeHistory(others, maximum, (id) => id === stop?.hash);
}

/**
 * Reads git data from whichever server of a repository gives it: what is cached first, then one server after
 * the other. A read gives undefined when nobody has what was asked for, and when it was aborted. Fallback URLs
 * are further servers to ask in the end, such as that of a pull request's author.
 */
export class PoolReads {
  constructor(
    readonly http: GitHttpFetcher,
    protected readonly servers: CloneUrlManager,
    protected readonly live: LivePoolState,
  ) {}

  get cache(): GitObjectCache {
    return this.http.cache;
  }

  /** The servers worth asking, in the order of preference. */
  getOrderedUrls(): string[] {
    const { viewSource, winnerUrl } = this.live.value;
    const preferred = [this.servers.get(viewSource), this.servers.get(winnerUrl)].filter(
      (tracker) => tracker?.isUsable,
    );
    const all = this.servers.getAll();
    const healthy = all
      .filter(({ status }) => status === "ok")
      .sort((a, b) =>
        a.averageLatency < b.averageLatency ? -1 : a.averageLatency > b.averageLatency ? 1 : 0,
      );
    const untested = all.filter(({ status }) => status === "untested");
    return [...new Set([...preferred, ...healthy, ...untested].flatMap((tracker) => tracker?.url ?? []))];
  }

  /** Gives the first answer, and keeps account of the servers that fail. */
  async withFallback<T>(
    signal: AbortSignal | undefined,
    read: (url: string) => Promise<T | undefined>,
    fallbackUrls: readonly string[] = [],
  ): Promise<T | undefined> {
    const ownUrls = this.getOrderedUrls();
    const otherUrls = fallbackUrls.filter((url) => !ownUrls.includes(url) && !isNonHttpCloneUrl(url));
    const { authorizationProvider, lifecycleSignal } = this.http;
    const refused =
      authorizationProvider && otherUrls.find((url) => !authorizationProvider.canAuthorize(url));
    if (refused) throw new UnverifiedPrivateGitRootError(refused);
    const ask = async (url: string, hurry: () => void): Promise<T | undefined> => {
      if (signal?.aborted || lifecycleSignal.aborted) return undefined;
      const tracker = ownUrls.includes(url) ? this.servers.get(url) : undefined;
      const start = performance.now();
      // A signed read may only be waiting for the person who signs it.
      const patience = authorizationProvider
        ? undefined
        : setTimeout(() => {
            if (!this.http.hasHeardSince(url, start)) hurry();
          }, PATIENCE_MS);
      try {
        return await read(url);
      } catch (failure) {
        if (tracker && !signal?.aborted && !lifecycleSignal.aborted) {
          recordFailure(tracker, failure);
          this.live.publish();
        }
        return undefined;
      } finally {
        clearTimeout(patience);
      }
    };
    const found = await askInTurn([...ownUrls, ...otherUrls], ask);
    if (!found) return undefined;
    for (const url of found.overtaken) this.servers.get(url)?.recordSilence(PATIENCE_MS);
    if (ownUrls.includes(found.url)) this.reconsiderWinner(found.url);
    return found.answer;
  }

  private reconsiderWinner(answeredUrl: string): void {
    const { winnerUrl } = this.live.value;
    if (answeredUrl === winnerUrl) return;
    const best = this.servers.selectBestUrl(winnerUrl);
    if (best !== winnerUrl) this.live.publish({ winnerUrl: best });
  }

  /** Depth 0 is the root's own entries. What each server said is kept, for the page that explains a failure. */
  async getTree(
    commitId: string,
    depth: number,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<GitTree | undefined> {
    const commitHash = commitId.toLowerCase();
    const cached = await this.cache.getTree(commitHash, depth);
    if (cached) return cached;
    const operationSignal = this.http.operationSignal(signal);
    const read = async (url: string) => {
      const record = (outcome: Omit<ObjectFetchOutcome, "commitHash">) => {
        this.servers.get(url)?.recordObjectFetch({ commitHash, ...outcome });
        this.live.publish();
      };
      try {
        const tree = await this.http.fetchTree(url, commitHash, depth, signal);
        if (!operationSignal.aborted) record({ result: "ok" });
        return tree;
      } catch (failure) {
        if (operationSignal.aborted) return undefined;
        const outcome = classifyObjectFetchFailure(failure);
        record(
          outcome.missing ? { result: "object-missing" } : { result: "fetch-error", errorKind: outcome.kind },
        );
        return undefined;
      }
    };
    return this.withFallback(signal, read, fallbackUrls);
  }

  /** A commit with all its directories, without the contents of files. */
  getFullTree(
    commitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<{ commit: GitCommit; tree: GitTree } | undefined> {
    return this.withFallback(signal, (url) => this.http.fetchFullTree(url, commitId, signal), fallbackUrls);
  }

  getTagMessage(tagId: string, signal?: AbortSignal): Promise<string | undefined> {
    return this.withFallback(signal, (url) => this.http.fetchTagMessage(url, tagId, signal));
  }

  /** The commit that an annotated tag stands for; a commit stands for itself. */
  async getTaggedCommit(objectId: string): Promise<string | undefined> {
    await this.tagBatch.join(objectId);
    return this.withFallback(undefined, (url) => this.http.fetchTaggedCommit(url, objectId));
  }

  private readonly tagBatch = new SharedBatch((ids) =>
    this.withFallback(undefined, async (url) => {
      const missing = () => ids.filter((id) => !this.cache.peekBlob(id));
      await this.http.fetchTags(url, missing());
      return missing().length === 0 ? true : undefined;
    }),
  );

  async getBlob(
    blobId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Uint8Array | undefined> {
    const cached = await this.cache.getBlob(blobId.toLowerCase());
    return (
      cached ?? this.withFallback(signal, (url) => this.http.fetchBlob(url, blobId, signal), fallbackUrls)
    );
  }

  /** Those that could be read, by id: all in one request, then one by one what is missing. */
  async getBlobs(
    blobIds: readonly string[],
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Map<string, Uint8Array>> {
    const found = new Map<string, Uint8Array>();
    const collect = async (ids: readonly string[], read: (id: string) => Promise<Uint8Array | undefined>) => {
      for (let start = 0; start < ids.length; start += BLOBS_READ_AT_ONCE) {
        await Promise.all(
          ids.slice(start, start + BLOBS_READ_AT_ONCE).map(async (id) => {
            const data = await read(id);
            if (data) found.set(id, data);
          }),
        );
      }
      return ids.filter((id) => !found.has(id));
    };
    const missing = await collect([...new Set(blobIds)], (id) => this.cache.getBlob(id));
    if (missing.length === 0 || signal?.aborted) return found;
    const fetched = await this.withFallback(
      signal,
      (url) => this.http.fetchBlobs(url, missing, signal),
      fallbackUrls,
    );
    for (const [id, data] of fetched ?? []) found.set(id, data);
    if (!signal?.aborted) {
      const stillMissing = missing.filter((id) => !found.has(id));
      await collect(stillMissing, (id) => this.getBlob(id, signal, fallbackUrls));
    }
    return found;
  }

  getObjectByPath(
    commitId: string,
    path: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<ObjectAtPath | undefined> {
    const read = async (url: string) => {
      const found = await this.http.fetchObjectByPath(url, commitId, path, signal);
      return found && { hash: found.entry.hash, isDir: found.entry.isDir, data: found.data };
    };
    return this.withFallback(signal, read, fallbackUrls);
  }

  /**
   * At most `maximum` commits, newest first; parents of the stop commit are not followed. When a server's
   * history ends too early the next one is asked, and the longest is given.
   */
  async getCommitHistory(
    tip: string,
    maximum: number,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
    stopCommit?: string,
  ): Promise<GitCommit[] | undefined> {
    const cached = await this.cache.getCommitHistory(tip.toLowerCase(), maximum);
    if (cached) return cached;
    let longest: GitCommit[] | undefined;
    const read = async (url: string) => {
      const commits = await this.http.fetchCommitHistory(url, tip, maximum, signal, stopCommit);
      if (commits && commits.length > (longest?.length ?? 0)) longest = commits;
      return commits && answersHistory(commits, maximum, stopCommit) ? commits : undefined;
    };
    return (await this.withFallback(signal, read, fallbackUrls)) ?? (signal?.aborted ? undefined : longest);
  }

  /** Whether there is nothing older to be had. Servers with shallow copies end before the first commit. */
  isWholeHistory(commits: readonly GitCommit[], maximum: number): boolean {
    return isWholeHistory(commits, maximum, (id) => this.cache.isMissingCommit(id));
  }

  async getSingleCommit(
    commitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<GitCommit | undefined> {
    assertFullCommitId(commitId);
    const id = commitId.toLowerCase();
    const cached = await this.cache.getCommit(id);
    if (cached || signal?.aborted) return cached;
    const wasRead = await this.commitBatch.join(id);
    const read = this.cache.peekCommit(id);
    if (read || (wasRead && !fallbackUrls?.length)) return read;
    return this.probeCommitOnNetwork(id, signal, fallbackUrls);
  }

  private readonly commitBatch = new SharedBatch((ids) =>
    this.withFallback(undefined, async (url) => {
      const missing = () => ids.filter((id) => !this.cache.peekCommit(id));
      await this.http.fetchCommits(url, missing());
      return missing().length === 0 ? true : undefined;
    }),
  );

  /** Tells whether any server has the commit now. */
  async probeCommitOnNetwork(
    commitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<GitCommit | undefined> {
    assertFullCommitId(commitId);
    const read = (url: string) => this.http.fetchSingleCommitFromNetwork(url, commitId, signal);
    return this.withFallback(signal, read, fallbackUrls);
  }

  async getCommitRange(
    tipCommitId: string,
    baseCommitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<CommitRange | undefined> {
    const [tip, base] = await Promise.all([
      this.getFullTree(tipCommitId, signal, fallbackUrls),
      this.getFullTree(baseCommitId, signal, fallbackUrls),
    ]);
    if (!tip || !base) return undefined;
    return { tipCommit: tip.commit, baseCommit: base.commit, tipTree: tip.tree, baseTree: base.tree };
  }
}
