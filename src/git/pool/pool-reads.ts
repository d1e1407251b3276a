import { anyAbortSignal, raceWithAbort } from "@/lib/abort-signals";
import { isDoneWithin } from "@/lib/done-within";
import { pageDrawn } from "@/lib/page-drawn";
import { unique } from "@/lib/sets";
import { isNonHttpCloneUrl } from "@/links/clone-url-text";
import { UnverifiedPrivateGitRootError } from "../access/git-authorization";
import { type GitObjectCache, historyKey } from "../cache/object-cache";
import { isFullCommitId } from "../objects/commit-ids";
import type { GitCommit } from "../objects/commit-objects";
import { type FullTree, findTreeEntryByPath, type GitTree, SUBMODULE_MODE } from "../objects/tree-objects";
import { readBlobs } from "../wire/blob-reads";
import { HISTORY_BATCH_SIZE, isWholeHistory } from "../wire/commit-history-walk";
import { readCommitHistory, readCommits, readCommitsBeyond } from "../wire/commit-reads";
import { classifyGitError, classifyObjectFetchFailure, failureMessage } from "../wire/git-errors";
import { SLOW_AFTER_MS } from "../wire/http-answer";
import type { GitServer, ServerAccess } from "../wire/server-access";
import { readTags, type TagOrType } from "../wire/tag-reads";
import { readFullTrees, readTree } from "../wire/tree-reads";
import type { CommitsOrCount } from "../wire/upload-pack";
import { askInTurn } from "./ask-in-turn";
import {
  type CloneUrlManager,
  type CloneUrlTracker,
  hasFailed,
  type ObjectFetchOutcome,
} from "./clone-url-tracker";
import type { LivePoolState } from "./live-pool-state";
import { ReadsAhead } from "./reads-ahead";
import { SharedBatch } from "./shared-batch";
import type { TaggedObject } from "./signed-refs";

const MOST_NESTED_TAGS = 5;
/** A comparison may ask the device for tens of thousands. */
const BLOBS_READ_AT_ONCE = 250;

/** What should come along with something else is waited for so long before it is asked for by itself. */
const COMES_ALONG_MS = 500;

export interface CommitRange {
  tipCommit: GitCommit;
  baseCommit: GitCommit;
  tipTree: FullTree;
  baseTree: FullTree;
}

interface ObjectAtPath {
  hash: string;
  mode: string;
  isDir: boolean;
  /** Missing for directories and submodules. */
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
 * Reads git data from whichever server of a repository gives it: what is cached first, then one server after
 * the other. A read gives undefined when nobody has what was asked for, and when it was aborted. Fallback URLs
 * are further servers to ask in the end, such as that of a pull request's author.
 */
export class PoolReads {
  private readonly ahead = new ReadsAhead();

  constructor(
    readonly access: ServerAccess,
    protected readonly servers: CloneUrlManager,
    protected readonly live: LivePoolState,
  ) {}

  get cache(): GitObjectCache {
    return this.access.cache;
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

  /**
   * Gives the first answer, and keeps account of the servers that can't be reached. One that fails to give this answer
   * may still have others.
   */
  async withFallback<T>(
    signal: AbortSignal | undefined,
    read: (server: GitServer, signal: AbortSignal) => Promise<T | undefined>,
    fallbackUrls: readonly string[] = [],
  ): Promise<T | undefined> {
    const { access } = this;
    const ownUrls = this.getOrderedUrls();
    const otherUrls = fallbackUrls.filter((url) => !ownUrls.includes(url) && !isNonHttpCloneUrl(url));
    const urls = () => [...this.getOrderedUrls(), ...otherUrls];
    const { authorizationProvider } = access;
    const refused =
      authorizationProvider && otherUrls.find((url) => !authorizationProvider.canAuthorize(url));
    if (refused) throw new UnverifiedPrivateGitRootError(refused);
    // Slow servers needn't go on once another one has answered.
    const end = new AbortController();
    const readSignal = anyAbortSignal([end.signal, access.operationSignal(signal)]);
    const reach = async (url: string, hurry: () => void) => {
      try {
        return await access.reach(url, readSignal, hurry);
      } catch (failure) {
        const tracker = this.servers.get(url);
        if (!tracker || readSignal.aborted) return undefined;
        recordFailure(tracker, failure);
        this.live.publish();
        return undefined;
      }
    };
    const readFrom = async (server: GitServer | undefined) => {
      const answer = server && (await read(server, readSignal).catch(() => undefined));
      return readSignal.aborted ? undefined : answer;
    };
    const ask = async (url: string, hurry: () => void): Promise<T | undefined> => {
      if (readSignal.aborted) return undefined;
      const statusBefore = this.servers.get(url)?.status;
      const answer = await readFrom(access.assume(url, hurry));
      const server = this.servers.get(url);
      // Nobody waits a second time for a server that meanwhile turned out to be out of reach.
      const isLost = server?.status !== statusBefore && hasFailed(server);
      return answer ?? (isLost ? undefined : readFrom(await reach(url, hurry)));
    };
    const found = await askInTurn(urls, ask);
    end.abort();
    if (!found) return undefined;
    for (const url of found.overtaken) this.servers.get(url)?.recordSilence(SLOW_AFTER_MS);
    if (this.servers.get(found.url)) this.reconsiderWinner(found.url);
    return found.answer;
  }

  private reconsiderWinner(answeredUrl: string): void {
    const { winnerUrl } = this.live.value;
    if (answeredUrl === winnerUrl) return;
    const best = this.servers.selectBestUrl(winnerUrl);
    if (best !== winnerUrl) this.live.publish({ winnerUrl: best });
  }

  /**
   * Asks one server after the other for what the earlier ones lack; `read` gives what one has. The result holds all
   * that was found.
   */
  private async collect<T>(
    ids: readonly string[],
    read: (server: GitServer, ids: readonly string[], signal: AbortSignal) => Promise<ReadonlyMap<string, T>>,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Map<string, T>> {
    const found = new Map<string, T>();
    const missing = () => ids.filter((id) => !found.has(id));
    if (ids.length === 0) return found;
    const readMissing = async (server: GitServer, readSignal: AbortSignal) => {
      for (const [id, value] of await read(server, missing(), readSignal)) found.set(id, value);
      return missing().length === 0 ? true : undefined;
    };
    await this.withFallback(signal, readMissing, fallbackUrls);
    return found;
  }

  /**
   * A commit's tree down to that depth: 0 is the root's own entries. The rest is read once the page stands. What each
   * server said is kept, for the page that explains a failure.
   */
  async getTree(
    commitId: string,
    depth: number,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<GitTree | undefined> {
    const commitHash = commitId.toLowerCase();
    const wanted = { what: "tree", id: commitHash, extent: depth } as const;
    if (await this.ahead.hasFailed(wanted, fallbackUrls)) return undefined;
    const cached = await this.cache.getTree(commitHash, depth);
    if (cached) return cached;
    const read = async (server: GitServer, readSignal: AbortSignal) => {
      const record = (outcome: Omit<ObjectFetchOutcome, "commitHash">) => {
        if (readSignal.aborted) return;
        this.servers.get(server.url)?.recordObjectFetch({ commitHash, ...outcome });
        this.live.publish();
      };
      try {
        const tree = await readTree(server, commitHash, depth, readSignal);
        record({ result: "ok" });
        return tree;
      } catch (failure) {
        const outcome = classifyObjectFetchFailure(failure);
        record(
          outcome.missing ? { result: "object-missing" } : { result: "fetch-error", errorKind: outcome.kind },
        );
        return undefined;
      }
    };
    const tree = await this.withFallback(signal, read, fallbackUrls);
    if (tree) pageDrawn().then(() => this.getFullTrees([commitHash], undefined, fallbackUrls));
    return tree;
  }

  /** By commit, as far as servers have them; what several have in common comes once. */
  private async getFullTrees(
    commitIds: readonly string[],
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Map<string, FullTree>> {
    const found = new Map<string, FullTree>();
    const look = async (id: string) => {
      const cached = await this.cache.fullTrees.get(id);
      if (cached) found.set(id, cached);
    };
    await Promise.all(commitIds.map(look));
    const missing = commitIds.filter((id) => !found.has(id));
    const read = await this.collect(missing, readFullTrees, signal, fallbackUrls);
    return new Map([...found, ...read]);
  }

  /** A commit with all its directories. */
  async getFullTree(
    commitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<{ commit: GitCommit; tree: FullTree } | undefined> {
    const id = commitId.toLowerCase();
    const tree = (await this.getFullTrees([id], signal, fallbackUrls)).get(id);
    const commit = tree && (await this.getSingleCommit(id, signal, fallbackUrls));
    return commit && { commit, tree };
  }

  private async getTag(id: string, signal?: AbortSignal): Promise<TagOrType | undefined> {
    const cached = (await this.cache.tags.get(id)) ?? ((await this.cache.commits.get(id)) && "commit");
    if (cached || signal?.aborted) return cached;
    await this.batch.join(id);
    const read = this.cache.tags.peek(id) ?? (this.cache.commits.peek(id) && "commit");
    return read ?? (await this.collect([id], readTags, signal)).get(id);
  }

  /** Of commits and tags: of many a signed id, nobody knows yet which it is. */
  private readonly batch = new SharedBatch((ids) => this.collect(ids, readTags));

  async getTagMessage(tagId: string, signal?: AbortSignal): Promise<string | undefined> {
    const tag = await this.getTag(tagId.toLowerCase(), signal);
    return typeof tag === "string" ? undefined : tag?.message;
  }

  /** What a tag stands for in the end, though other tags may lie between; any other object stands for itself. */
  protected async getTaggedObject(objectId: string): Promise<TaggedObject | undefined> {
    let id = objectId;
    for (let step = 0; step < MOST_NESTED_TAGS; step++) {
      const tag = await this.getTag(id);
      if (tag === undefined) return undefined;
      if (typeof tag === "string") return { id, type: tag };
      if (tag.targetType !== "tag") return { id: tag.targetId, type: tag.targetType };
      id = tag.targetId;
    }
    return undefined;
  }

  async getBlob(
    blobId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Uint8Array | undefined> {
    const id = blobId.toLowerCase();
    if (await this.ahead.hasFailed({ what: "blob", id }, fallbackUrls)) return undefined;
    const cached = await this.cache.blobs.get(id);
    return cached ?? (await this.collect([id], readBlobs, signal, fallbackUrls)).get(id);
  }

  /** Those that could be read, by id. */
  async getBlobs(
    blobIds: readonly string[],
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<Map<string, Uint8Array>> {
    const ids = [...new Set(blobIds)];
    const found = new Map<string, Uint8Array>();
    for (let start = 0; start < ids.length; start += BLOBS_READ_AT_ONCE) {
      const look = async (id: string) => {
        const data = await this.cache.blobs.get(id);
        if (data) found.set(id, data);
      };
      await Promise.all(ids.slice(start, start + BLOBS_READ_AT_ONCE).map(look));
    }
    const missing = ids.filter((id) => !found.has(id));
    if (signal?.aborted) return found;
    const read = await this.collect(missing, readBlobs, signal, fallbackUrls);
    for (const [id, data] of read) found.set(id, data);
    return found;
  }

  /** Null when there is nothing at that path. */
  async getObjectByPath(
    commitId: string,
    path: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<ObjectAtPath | null | undefined> {
    const segments = path.split(/[/\\]/).filter((segment) => segment !== "");
    const tree = await this.getTree(commitId, segments.length - 1, signal, fallbackUrls);
    const entry = tree ? findTreeEntryByPath(tree, segments) : "not-read";
    if (entry === "not-read") return undefined;
    if (!entry) return null;
    const { hash, mode, isDir } = entry;
    if (isDir || mode === SUBMODULE_MODE) return { hash, mode, isDir };
    const data = await this.getBlob(hash, signal, fallbackUrls);
    return data && { hash, mode, isDir, data };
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
    const tipId = tip.toLowerCase();
    const wanted = { what: "history", id: tipId, extent: maximum } as const;
    if (await this.ahead.hasFailed(wanted, fallbackUrls)) return undefined;
    const cached = await this.cache.histories.get(historyKey(tipId, maximum));
    if (cached) return cached;
    let longest: GitCommit[] | undefined;
    const read = async (server: GitServer, readSignal: AbortSignal) => {
      const commits = await readCommitHistory(server, tipId, maximum, readSignal, stopCommit?.toLowerCase());
      if (commits && commits.length > (longest?.length ?? 0)) longest = commits;
      return commits && this.answersHistory(commits, maximum, stopCommit) ? commits : undefined;
    };
    return (await this.withFallback(signal, read, fallbackUrls)) ?? (signal?.aborted ? undefined : longest);
  }

  /** Whether servers say that they lack a commit, and nobody gave it. */
  private isMissing(id: string, onServers: "some" | "every"): boolean {
    if (this.cache.commits.peek(id)) return false;
    return this.servers.getUsable()[onServers](({ url }) => this.access.isMissing(url, id));
  }

  /**
   * Whether a history goes as far as was asked for. It may have ended earlier because a server failed, or because
   * the server lags and lacks commits that others have.
   */
  protected answersHistory(
    commits: readonly GitCommit[],
    maximum: number,
    stopCommit: string | undefined,
  ): boolean {
    const stop = commits.find(({ hash }) => hash === stopCommit?.toLowerCase());
    const others = commits.filter((commit) => commit !== stop);
    return isWholeHistory(
      others,
      maximum,
      (id) => id === stop?.hash,
      (id) => this.isMissing(id, "some"),
    );
  }

  /**
   * Whether there is nothing older to be had. Shallow copies end before the first commit, but that has to be so on every
   * server: what one says to lack, or didn't answer, another may have.
   */
  isWholeHistory(commits: readonly GitCommit[], maximum: number): boolean {
    return isWholeHistory(
      commits,
      maximum,
      (id) => this.isMissing(id, "every"),
      (id) => this.isMissing(id, "some"),
    );
  }

  async getSingleCommit(
    commitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<GitCommit | undefined> {
    assertFullCommitId(commitId);
    const id = commitId.toLowerCase();
    const diff = this.ahead.find("diff", id);
    if (diff) await isDoneWithin(COMES_ALONG_MS, diff);
    const cached = await this.cache.commits.get(id);
    if (cached || signal?.aborted) return cached;
    const wasRead = await this.batch.join(id);
    const read = this.cache.commits.peek(id);
    if (read || (wasRead && !fallbackUrls?.length)) return read;
    return (await this.collect([id], readCommits, signal, fallbackUrls)).get(id);
  }

  /** Those of a list, in one request: its rows need each of them. Annotated tags are at hand from then on as well. */
  async getCommits(objectIds: readonly string[], signal?: AbortSignal): Promise<Map<string, GitCommit>> {
    const { commits, tags } = this.cache;
    const ids = unique(objectIds).filter(isFullCommitId);
    const look = async (id: string) => ((await commits.get(id)) || (await tags.get(id)) ? [] : id);
    const missing = (await Promise.all(ids.map(look))).flat();
    if (!signal?.aborted) {
      const alone = await Promise.all(missing.map(async (id) => ((await this.batch.join(id)) ? [] : id)));
      await this.collect(alone.flat(), readTags, signal);
    }
    return new Map(
      ids.flatMap((id) => {
        const commit = commits.peek(id);
        return commit ? [[id, commit]] : [];
      }),
    );
  }

  /**
   * Those of the tips that are to be had. The newest commits of their histories come together, in one request: they are
   * at hand for whoever asks next.
   */
  async findTips(tips: readonly string[], signal?: AbortSignal): Promise<ReadonlySet<string>> {
    const { commits, histories } = this.cache;
    const ids = unique(tips).filter(isFullCommitId);
    const look = async (id: string) =>
      (await histories.get(historyKey(id, HISTORY_BATCH_SIZE))) === undefined ? id : [];
    const missing = (await Promise.all(ids.map(look))).flat();
    await this.collect(
      missing,
      (server, some, readSignal) => readCommits(server, some, readSignal, HISTORY_BATCH_SIZE),
      signal,
    );
    return new Set(ids.filter((id) => !missing.includes(id) || commits.peek(id)));
  }

  /**
   * All commits that the tips lead to and the others don't, as one server tells; or only how many, when there are more
   * than `mostCommits`. Undefined when no server can tell. Where one server's word isn't enough, others are asked until one
   * gives an answer that `counts`.
   */
  getCommitsBeyond(
    tips: readonly string[],
    others: readonly string[],
    mostCommits: number,
    signal?: AbortSignal,
    counts: (answer: CommitsOrCount) => boolean = () => true,
  ): Promise<CommitsOrCount | undefined> {
    return this.withFallback(signal, async (server, readSignal) => {
      const answer = await readCommitsBeyond(server, tips, others, mostCommits, readSignal);
      return answer !== undefined && counts(answer) ? answer : undefined;
    });
  }

  /** Those of the commits and annotated tags that some server has now, whatever the device keeps. */
  async probeOnNetwork(
    ids: readonly string[],
    signal?: AbortSignal,
  ): Promise<ReadonlyMap<string, TagOrType>> {
    for (const id of ids) assertFullCommitId(id);
    return this.collect(
      ids.map((id) => id.toLowerCase()),
      readTags,
      signal,
    );
  }

  /** Whether none of the servers has a commit or annotated tag now. Each has to say so: undefined while one doesn't answer. */
  async isNowhere(id: string, signal: AbortSignal): Promise<boolean | undefined> {
    const readSignal = this.access.operationSignal(signal);
    const readings = this.servers
      .getAll()
      .map(async ({ url }) => readTags(await this.access.reach(url, readSignal), [id], readSignal));
    const answers = await Promise.all(readings).catch(() => undefined);
    return answers?.every((found) => found.size === 0);
  }

  /** One commit from one server, unless it is here already, or comes with a tree that the page needs. */
  private async getCommitFrom(
    url: string,
    commitId: string,
    signal: AbortSignal,
  ): Promise<GitCommit | undefined> {
    const cached = await this.cache.commits.get(commitId);
    if (cached) return cached;
    const tree = this.ahead.find("tree", commitId) ?? this.ahead.find("history", commitId);
    if (tree) await raceWithAbort(tree, signal);
    const read = this.cache.commits.peek(commitId);
    if (read) return read;
    const server = await this.access.reach(url, signal);
    const found = await readCommits(server, [commitId], this.access.operationSignal(signal));
    return found.get(commitId);
  }

  /**
   * Whether a commit is on no server, which each has to say; those that are gone for good don't count. Undefined when some
   * don't answer.
   */
  protected async isOnNoServer(commitId: string, signal: AbortSignal): Promise<boolean | undefined> {
    const usable = this.servers.getUsable();
    if (usable.some(({ status }) => status !== "ok")) return undefined;
    // Whatever was signed there, it names nothing that a server could be asked for.
    if (!isFullCommitId(commitId)) return true;
    let hasEachAnswered = true;
    for (const { url } of usable) {
      const commit = await this.getCommitFrom(url, commitId, signal).catch(() => "unread" as const);
      if (commit === "unread") hasEachAnswered = false;
      else if (commit) return false;
    }
    return hasEachAnswered || undefined;
  }

  async getCommitRange(
    tipCommitId: string,
    baseCommitId: string,
    signal?: AbortSignal,
    fallbackUrls?: readonly string[],
  ): Promise<CommitRange | undefined> {
    const tipId = tipCommitId.toLowerCase();
    const baseId = baseCommitId.toLowerCase();
    await this.ahead.find("diff", tipId);
    const trees = await this.getFullTrees([tipId, baseId], signal, fallbackUrls);
    const [tipTree, baseTree] = [trees.get(tipId), trees.get(baseId)];
    if (!tipTree || !baseTree) return undefined;
    const [tipCommit, baseCommit] = await Promise.all(
      [tipId, baseId].map((id) => this.getSingleCommit(id, signal, fallbackUrls)),
    );
    if (!tipCommit || !baseCommit) return undefined;
    return { tipCommit, baseCommit, tipTree, baseTree };
  }

  async prepareTree(commitId: string, depth: number): Promise<GitTree | undefined> {
    const id = commitId.toLowerCase();
    await this.ahead.begin({ what: "tree", id, extent: depth }, () => this.getTree(id, depth));
    return this.cache.peekTree(id, depth);
  }

  prepareBlob(blobId: string): Promise<unknown> {
    return this.ahead.begin({ what: "blob", id: blobId.toLowerCase() }, () => this.getBlob(blobId));
  }

  prepareCommitHistory(tip: string, maximum: number): Promise<unknown> {
    const id = tip.toLowerCase();
    return this.ahead.begin({ what: "history", id, extent: maximum }, () =>
      this.getCommitHistory(id, maximum),
    );
  }

  /** Begins to read what the diff of a commit needs before anybody knows its parents. */
  async prepareCommitDiff(commitId: string, fallbackUrls?: readonly string[]): Promise<void> {
    const id = commitId.toLowerCase();
    if (this.cache.commits.peek(id)) return;
    await this.ahead.begin({ what: "diff", id }, () => this.readWithParents(id, fallbackUrls));
  }

  /** From the device, when it has the commit with its tree; what it lacks of the parent is left to the comparison. */
  private async readWithParents(id: string, fallbackUrls: readonly string[] | undefined): Promise<void> {
    const [commit, tree] = await Promise.all([this.cache.commits.get(id), this.cache.fullTrees.get(id)]);
    if (commit && tree) {
      const [parent] = commit.parents;
      if (parent) await this.cache.fullTrees.get(parent);
      return;
    }
    const read = (server: GitServer, ids: readonly string[], signal: AbortSignal) =>
      readFullTrees(server, ids, signal, 2);
    await this.collect([id], read, undefined, fallbackUrls);
  }
}
