/*
 * Fetches commits, trees, tags and file contents over git's smart HTTP protocol and keeps what it
 * reads in the cache it was given. Most reads look in the cache, learn the server's capabilities
 * from its ref advertisement, and then send an upload-pack request that picks the route and
 * headers for the clone URL. Work shared between callers runs under the fetcher's own lifetime, so
 * that one caller who gives up doesn't stop it for the rest. Failures held to be permanent and
 * commits found missing are remembered per clone URL until they are reset, and disposal aborts
 * whatever is still running.
 */
import { anyAbortSignal, raceWithAbort, throwIfAborted } from "@/lib/abort-signals";
import { idleTime } from "@/lib/hand-back-thread";
import { authorizationHeaders, type GitAuthorizationProvider } from "../access/git-authorization";
import type { GitObjectCache } from "../cache/object-cache";
import { FULL_TREE_DEPTH } from "../cache/object-cache-storage";
import { type GitCommit, parseCommitObject } from "../objects/commit-objects";
import type { PackableObject } from "../objects/git-objects";
import { packObjectType, toPackableObject } from "../objects/packfile-reader";
import { parseTagObject } from "../objects/tag-objects";
import {
  findTreeEntryByPath,
  findTreeEntryInObjects,
  type GitTree,
  materializeTree,
  type TreeEntry,
} from "../objects/tree-objects";
import { type HistorySource, isWholeHistory, walkCommitHistory } from "./commit-history-walk";
import type { CorsProxyResolver } from "./cors-proxy";
import {
  classifyGitError,
  failureMessage,
  GitFetchError,
  GitStatusError,
  MissingRefError,
} from "./git-errors";
import { fetchUploadPackRefs, type InfoRefs, type RequestHeaders } from "./ref-advertisement";
import {
  buildWantRequest,
  type CommitTreeObjects,
  fetchCommitsFiltered,
  fetchCommitTreeObjects,
  fetchCommitWithTree,
  fetchObjects,
  fetchSingleObject,
  negotiateCapabilities,
  postUploadPack,
  type UploadPackServer,
} from "./upload-pack";

/** In the order tried. */
export const README_FILE_NAMES = [
  "README.md",
  "readme.md",
  "README.markdown",
  "README",
  "readme",
  "README.txt",
  "readme.txt",
] as const;

/**
 * Both fields come together. The file name is the spelling from `README_FILE_NAMES` that matched,
 * which is also the key under which the text is cached.
 */
interface Readme {
  readmeContent: string;
  readmeFilename: string;
}

/** The README is absent when the commit has none or its server didn't supply it. */
export type CommitWithReadme = { commit: GitCommit } & Partial<Readme>;

/**
 * Bounds the loop in `fetchTaggedCommit`, so that a long chain of tags can't cause requests
 * without end. Five tags in a row that end in a commit still resolve; a sixth gives undefined.
 */
const MOST_NESTED_TAGS = 5;
/**
 * The mode git gives to a tree entry that names a commit of another repository. This repository
 * has no blob for such a hash, so there is no content to ask for.
 */
const SUBMODULE_MODE = "160000";

export interface ObjectAtPath {
  entry: TreeEntry;
  /** Absent for directories and submodules. */
  data?: Uint8Array;
}

/**
 * Reads git data from one clone URL at a time, for one pool of servers: from the cache first, with requests
 * shared between those who ask for the same. Which server to ask, and what to do when it fails, is the pool's
 * choice. Except where said otherwise, a read gives undefined when the server doesn't supply what was asked
 * for, and fails only when the server's list of refs can't be read.
 */
export class GitHttpFetcher {
  /**
   * Ends every shared request, and the background parses at their next check. Callers' own signals
   * are joined to it in `operationSignal`.
   */
  private readonly lifecycleAbort = new AbortController();
  /**
   * Ref requests under way, by clone URL. Each removes itself when it settles, so a failed one
   * isn't handed to later callers.
   */
  private readonly inFlightInfoRefs = new Map<string, Promise<InfoRefs>>();
  /**
   * Tree requests under way, keyed by clone URL, resolved URL and commit together.
   */
  private readonly inFlightRawObjects = new Map<string, Promise<CommitTreeObjects>>();
  /** Servers that are not asked again until somebody retries. */
  private readonly permanentFailures = new Map<string, GitFetchError>();
  /** Commits that a server was found to lack, by its clone URL: shallow copies end somewhere. */
  private readonly missingCommits = new Map<string, Set<string>>();
  /** When each server last began to answer, by clone URL. */
  private readonly responses = new Map<string, number>();
  /**
   * Commits whose full tree is waiting for idle time or being built, so that repeated reads of one
   * commit don't queue the same work twice.
   */
  private readonly pendingBackgroundParse = new Set<string>();

  constructor(
    readonly cache: GitObjectCache,
    readonly cors: CorsProxyResolver,
    /** Whether the repository was only just created, so that its servers may not know it yet. */
    private expectRepositoryProvisioning = false,
    readonly authorizationProvider?: GitAuthorizationProvider,
    /** Told how long a server took to answer a small request. */
    private readonly onAnswer?: (url: string, latencyMs: number) => void,
  ) {}

  /** Aborts when the pool is disposed of. */
  get lifecycleSignal(): AbortSignal {
    return this.lifecycleAbort.signal;
  }

  /**
   * The cache was passed in and may outlive this fetcher, so it is left as it is. Afterwards
   * `fetchInfoRefs` and `getRawObjects` throw at once, and `remember` records nothing more.
   */
  dispose(): void {
    this.lifecycleAbort.abort();
    this.pendingBackgroundParse.clear();
  }

  /**
   * Without a signal from the caller the work still ends on disposal.
   */
  operationSignal(signal?: AbortSignal): AbortSignal {
    return signal ? anyAbortSignal([signal, this.lifecycleSignal]) : this.lifecycleSignal;
  }

  setExpectRepositoryProvisioning(expected: boolean): void {
    this.expectRepositoryProvisioning = expected;
    // Failures remembered before the repository was expected would otherwise keep its servers from
    // being asked. Turning the expectation off resets nothing.
    if (expected) this.resetReadFailures();
  }

  /**
   * Missing commits are forgotten along with the failures, because a server may have received them
   * since.
   */
  resetReadFailures(): void {
    this.permanentFailures.clear();
    this.missingCommits.clear();
  }

  isPermanentlyFailed(url: string): boolean {
    return this.permanentFailures.has(url);
  }

  /**
   * Keeps the order of the URLs, and gives an empty list when every one has failed for good.
   */
  filterLiveUrls(urls: readonly string[]): string[] {
    return urls.filter((url) => !this.isPermanentlyFailed(url));
  }

  getHeaders(url: string, signal?: AbortSignal): Promise<RequestHeaders | undefined> {
    return authorizationHeaders(this.authorizationProvider, url, signal);
  }

  /** Runs a request with the headers for the clone URL, and once more with new ones when they are refused. */
  async withAuthorizationRetry<T>(
    url: string,
    signal: AbortSignal | undefined,
    request: (headers: RequestHeaders | undefined) => Promise<T>,
  ): Promise<T> {
    try {
      // The `await` matters: without it the promise would leave the `try` block before it settled,
      // and a refusal would never reach the `catch`.
      return await request(await this.getHeaders(url, signal));
    } catch (failure) {
      const isRefused =
        failure instanceof GitStatusError && (failure.status === 401 || failure.status === 403);
      // Without a provider there are no other headers to try, so the refusal goes straight to the
      // caller.
      if (!isRefused || !this.authorizationProvider) throw failure;
      // Has to come before the headers are asked for again, so that the provider knows the old
      // ones were refused.
      this.authorizationProvider.invalidateAuthorization(url);
      // This second try stands outside the `try` block, so another 401 or 403 is thrown and can't
      // start a loop.
      return request(await this.getHeaders(url, signal));
    }
  }

  /**
   * Reports successful answers only: when the request rejects, the `await` throws and `onAnswer`
   * isn't called, so a quick refusal doesn't pass for a fast server.
   */
  private async timed<T>(url: string, request: Promise<T>): Promise<T> {
    const start = performance.now();
    const answer = await request;
    this.onAnswer?.(url, performance.now() - start);
    return answer;
  }

  /** Fails when the server can't be read. */
  async fetchInfoRefs(url: string, signal?: AbortSignal): Promise<InfoRefs> {
    throwIfAborted(signal);
    throwIfAborted(this.lifecycleSignal);
    // A remembered failure is thrown again without any request, until `resetReadFailures` clears
    // it.
    const failure = this.permanentFailures.get(url);
    if (failure) throw failure;
    let request = this.inFlightInfoRefs.get(url);
    // Nothing is awaited between looking in the map and filling it, so two callers can't both
    // start a request for one URL. The removal in `finally` runs later, once the promise has
    // settled.
    if (!request) {
      request = this.requestInfoRefs(url).finally(() => this.inFlightInfoRefs.delete(url));
      this.inFlightInfoRefs.set(url, request);
    }
    // The caller's signal ends the caller's wait and not the request, which others may be waiting
    // for.
    return raceWithAbort(request, signal);
  }

  /**
   * Tries the route that the CORS resolver gives for the URL, and sorts what goes wrong: some
   * failures are remembered, some are thrown so that the next read asks again, and one that looks
   * like a CORS block leads to a try through the proxy.
   */
  private async requestInfoRefs(url: string): Promise<InfoRefs> {
    const cached = await this.cache.getInfoRefs(url);
    if (cached) return cached;
    const requestUrl = this.cors.resolveUrl(url);
    const isProxied = requestUrl !== url;
    try {
      // Headers are looked up by clone URL even when the request itself goes to a proxy address.
      // The lifecycle signal is used because the result is shared.
      const info = await this.withAuthorizationRetry(url, this.lifecycleSignal, (headers) =>
        this.timed(url, fetchUploadPackRefs(requestUrl, headers, this.lifecycleSignal)),
      );
      // Comes before the route is marked and the refs are cached, so that an answer without git
      // data leaves no trace in either.
      this.refuseNonGit(url, info, isProxied ? "proxy-error" : "not-git", url);
      if (!isProxied) this.cors.markOriginDirect(url);
      this.cache.putInfoRefs(url, info);
      return info;
    } catch (failure) {
      // A `GitFetchError` here was made by `refuseNonGit`, which has already remembered it if it
      // should be. After disposal the failure is probably just the abort, so it isn't classified.
      if (failure instanceof GitFetchError || this.lifecycleSignal.aborted) throw failure;
      const { errorClass, kind } = classifyGitError(failure);
      const message = failureMessage(failure);
      // Tested before the permanent class, so that a 404 from a server that may not know the new
      // repository yet isn't remembered and a later read can ask again.
      if (this.expectRepositoryProvisioning && failure instanceof GitStatusError && failure.status === 404) {
        throw new GitFetchError(`Repository at ${url} has not been provisioned yet`, "http-error", false);
      }
      if (errorClass === "permanent") {
        throw this.remember(url, new GitFetchError(`Permanent HTTP error for ${url}: ${message}`, kind));
      }
      // The proxy was the route just tried, so there is no other one left to fall back on.
      if (isProxied) throw this.remember(url, blockedBothWays(url, message));
      // A failure that doesn't look like CORS, or one with the proxy disabled, is thrown without
      // being remembered: the next read asks the server again.
      if (!this.cors.enabled || !this.cors.isCorsLikeError(failure)) throw failure;
      return this.requestInfoRefsThroughProxy(url);
    }
  }

  private async requestInfoRefsThroughProxy(url: string): Promise<InfoRefs> {
    try {
      const proxyUrl = this.cors.toProxyUrl(url);
      const info = await this.timed(url, fetchUploadPackRefs(proxyUrl, undefined, this.lifecycleSignal));
      this.refuseNonGit(url, info, "proxy-error", `${url} via proxy`);
      // Recorded only after the proxy has delivered real refs, so that a failed try doesn't change
      // the route of later requests.
      this.cors.markOriginNeedsProxy(url);
      this.cache.putInfoRefs(url, info);
      return info;
    } catch (failure) {
      if (failure instanceof GitFetchError || this.lifecycleSignal.aborted) throw failure;
      throw this.remember(url, blockedBothWays(url, failureMessage(failure)));
    }
  }

  private refuseNonGit(
    url: string,
    { refs, capabilities }: InfoRefs,
    kind: "not-git" | "proxy-error",
    source: string,
  ): void {
    // Either one is enough. An empty repository can have no refs and still announce its
    // capabilities, so it passes; an ordinary web page would give neither.
    if (refs.size > 0 || capabilities.length > 0) return;
    const message = `No git data returned from ${source} (server may have returned a non-git response)`;
    // While the repository is still expected to appear, an empty answer may change, so it is
    // thrown but not remembered.
    const isPermanent = !this.expectRepositoryProvisioning;
    const failure = new GitFetchError(message, kind, isPermanent);
    throw isPermanent ? this.remember(url, failure) : failure;
  }

  /**
   * Returns the failure so that callers can record and throw it in one expression. Once the
   * fetcher is disposed of nothing is recorded, since an aborted request tells nothing about the
   * server.
   */
  private remember(url: string, failure: GitFetchError): GitFetchError {
    if (!this.lifecycleSignal.aborted) this.permanentFailures.set(url, failure);
    return failure;
  }

  /** Fails when the server can't be read. */
  async getServerCaps(url: string, signal?: AbortSignal): Promise<readonly string[]> {
    // Refs already at hand in the cache answer without a request, even if a failure is remembered
    // for the URL.
    const info = this.cache.peekInfoRefs(url) ?? (await this.fetchInfoRefs(url, signal));
    return info.capabilities;
  }

  /** Sends one request to the server behind a clone URL. */
  private send<T>(
    url: string,
    capabilities: readonly string[],
    signal: AbortSignal,
    run: (server: UploadPackServer) => Promise<T>,
  ): Promise<T> {
    // The route is worked out inside the callback, so a retry after refused headers resolves it
    // afresh along with the new headers.
    return this.withAuthorizationRetry(url, signal, (headers) =>
      run({
        url: this.cors.resolveUrl(url),
        capabilities,
        headers,
        // Recorded under the clone URL and not the resolved one, so that `hasHeardSince` works the
        // same whether or not a proxy was used.
        onResponse: () => this.responses.set(url, performance.now()),
      }),
    );
  }

  /** Whether a server has begun to answer any request since then, in the clock of `performance`. */
  hasHeardSince(url: string, time: number): boolean {
    // A server that hasn't answered yet counts as time 0, which is before any positive time that
    // is asked about.
    return (this.responses.get(url) ?? 0) >= time;
  }

  /** The same for small answers, whose time tells how fast the server is rather than how big the repository. */
  private request<T>(
    url: string,
    capabilities: readonly string[],
    signal: AbortSignal,
    run: (server: UploadPackServer) => Promise<T>,
  ): Promise<T> {
    // The clock starts inside `send`, so time spent getting headers isn't counted, and a retry is
    // measured on its own. Reads that may carry many files or whole trees call `send` directly and
    // stay out of the measurement.
    return this.send(url, capabilities, signal, (server) => this.timed(url, run(server)));
  }

  /** Reads from a server whose capabilities are known: from then on a failure gives nothing. */
  private async attempt<T>(
    url: string,
    signal: AbortSignal | undefined,
    read: (capabilities: readonly string[], signal: AbortSignal) => Promise<T | undefined>,
  ): Promise<T | undefined> {
    const operationSignal = this.operationSignal(signal);
    // Stands outside the `try` block on purpose of the contract above: a server whose refs can't
    // be read must fail for the caller, while whatever goes wrong after this line becomes
    // undefined.
    const capabilities = await this.getServerCaps(url, signal);
    try {
      throwIfAborted(operationSignal);
      const result = await read(capabilities, operationSignal);
      // A read may swallow an abort and return part of its work, so a result that arrives after
      // the abort is dropped.
      return operationSignal.aborted ? undefined : result;
    } catch {
      return undefined;
    }
  }

  /**
   * Returns from the cache only when both commit and README are there. A cached commit without a
   * cached README still leads to a look on the server, so a commit that has no README goes through
   * this each time.
   */
  async fetchCommit(
    url: string,
    commitId: string,
    signal?: AbortSignal,
  ): Promise<CommitWithReadme | undefined> {
    const id = commitId.toLowerCase();
    const cached = await this.cache.getCommit(id);
    const cachedReadme = this.cachedReadme(id);
    if (cached && cachedReadme) return { commit: cached, ...cachedReadme };
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      // Without the `filter` capability the server can't leave file contents out, so the commit
      // and its README are taken from one larger answer. If the commit is cached, only the README
      // is still needed.
      if (!cached && !capabilities.includes("filter")) {
        return this.fetchCommitWithFiles(url, id, capabilities, operationSignal);
      }
      const commit = cached ?? (await this.fetchCommitWithTrees(url, id, capabilities, operationSignal));
      // The commit counts for more than its README, so a failure here just leaves the README out.
      // Trees fetched for the commit on the line before are taken from the cache if they are still
      // there.
      const readme = await this.fetchReadme(url, id, capabilities, operationSignal).catch(() => undefined);
      return commit && { commit, ...readme };
    });
  }

  private cachedReadme(commitId: string): Readme | undefined {
    for (const readmeFilename of README_FILE_NAMES) {
      const readmeContent = this.cache.getText(commitId, readmeFilename);
      // Compared with undefined because an empty README gives an empty string, which is still a
      // hit.
      if (readmeContent !== undefined) return { readmeFilename, readmeContent };
    }
    return undefined;
  }

  /**
   * Decodes as UTF-8, with replacement characters for invalid bytes instead of an error. The text
   * is stored under the commit and file name, where `cachedReadme` looks for it.
   */
  private keepReadme(commitId: string, readmeFilename: string, data: Uint8Array): Readme {
    const readmeContent = new TextDecoder().decode(data);
    this.cache.putText(commitId, readmeFilename, readmeContent);
    return { readmeFilename, readmeContent };
  }

  private async fetchReadme(
    url: string,
    commitId: string,
    capabilities: readonly string[],
    signal: AbortSignal,
  ): Promise<Readme | undefined> {
    // Depth 0 is enough, as only a README in the root directory counts.
    const { files } = await this.fetchTreeWith(url, commitId, 0, capabilities, signal);
    for (const name of README_FILE_NAMES) {
      const file = files.find((entry) => entry.name === name);
      const data = file && (await this.fetchBlobByHash(url, file.hash, capabilities, signal));
      // If the server doesn't supply this blob, the next name is tried. A blob of no bytes is
      // still an object and so counts as found.
      if (data) return this.keepReadme(commitId, name, data);
    }
    return undefined;
  }

  /** For servers that can't leave out file contents. */
  private async fetchCommitWithFiles(
    url: string,
    commitId: string,
    capabilities: readonly string[],
    signal: AbortSignal,
  ): Promise<CommitWithReadme> {
    const { commit, tree } = await this.send(url, capabilities, signal, (server) =>
      fetchCommitWithTree(server, commitId, signal),
    );
    this.cache.putCommit(commit);
    for (const name of README_FILE_NAMES) {
      const file = tree.files.find((entry) => entry.name === name);
      // An entry whose content didn't come with the answer is passed over in favour of the next
      // name.
      if (!file?.content) continue;
      this.cache.putBlob(file.hash, file.content);
      return { commit, ...this.keepReadme(commitId, name, file.content) };
    }
    return { commit };
  }

  private async fetchCommitWithTrees(
    url: string,
    commitId: string,
    capabilities: readonly string[],
    signal: AbortSignal,
  ): Promise<GitCommit | undefined> {
    // Called for what it leaves behind: a fresh request puts the commit into the cache as well as
    // its trees. If the raw objects were cached already, the commit has to be in the cache still,
    // or the result is undefined.
    await this.getRawObjects(url, commitId, capabilities, signal);
    return this.cache.peekCommit(commitId);
  }

  /** Newest first. A history that ended early, at the stop commit or with the connection, is not kept. */
  async fetchCommitHistory(
    url: string,
    tipId: string,
    maximum: number,
    signal?: AbortSignal,
    stopCommit?: string,
  ): Promise<GitCommit[] | undefined> {
    const tip = tipId.toLowerCase();
    const cached = await this.cache.getCommitHistory(tip, maximum);
    // Returned as it is, without regard to `stopCommit`, so it can reach further back than the
    // caller asked.
    if (cached) return cached;
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      // Gives the walk its view of one server: the cache answers first, `missingCommits` holds
      // where this server's history ends, and each fetched batch goes into the cache, so even a
      // walk that breaks off saves later requests.
      const source: HistorySource = {
        peek: (id) => this.cache.peekCommit(id),
        isMissing: (id) => this.missingCommits.get(url)?.has(id) ?? false,
        markMissing: (id) => {
          this.missingCommits.set(url, (this.missingCommits.get(url) ?? new Set()).add(id));
          this.cache.markMissingCommit(id);
        },
        fetch: async (tips, depth) => {
          const commits = await this.request(url, capabilities, operationSignal, (server) =>
            fetchCommitsFiltered(server, tips, depth, operationSignal),
          );
          this.cache.putCommits(commits);
          return commits;
        },
      };
      const commits = await walkCommitHistory(source, tip, maximum, stopCommit?.toLowerCase());
      if (operationSignal.aborted || commits.length === 0) return undefined;
      // The cache entry is keyed by tip and maximum alone, with nothing to say that it was cut
      // short, so a partial history stored here would later pass for the full one.
      if (isWholeHistory(commits, maximum)) this.cache.putCommitHistory(tip, maximum, commits);
      return commits;
    });
  }

  /** Fails when the server doesn't supply the tree. Depth 0 is the root's entries only. */
  async fetchTree(url: string, commitId: string, depth: number, signal?: AbortSignal): Promise<GitTree> {
    const id = commitId.toLowerCase();
    // Looked up before the capabilities, so that a cached tree needs no contact with the server.
    const cached = await this.cache.getTree(id, depth);
    if (cached) return cached;
    const capabilities = await this.getServerCaps(url, signal);
    return this.fetchTreeWith(url, id, depth, capabilities, signal);
  }

  private async fetchTreeWith(
    url: string,
    commitId: string,
    depth: number,
    capabilities: readonly string[],
    signal?: AbortSignal,
  ): Promise<GitTree> {
    // `fetchReadme` comes here directly without a lookup of its own, and another read may have
    // stored the tree while the capabilities were awaited.
    const cached = await this.cache.getTree(commitId, depth);
    if (cached) return cached;
    const raw = await this.getRawObjects(url, commitId, capabilities, signal);
    const tree = await materializeTree(rootTreeOf(commitId, raw), raw.objects, depth);
    this.cache.putTree(commitId, depth, tree);
    this.scheduleBackgroundFullParse(commitId, raw);
    return tree;
  }

  /** A commit with all its trees, in one request for all who ask; fails when the server doesn't supply them. */
  async getRawObjects(
    url: string,
    commitId: string,
    capabilities: readonly string[],
    signal?: AbortSignal,
  ): Promise<CommitTreeObjects> {
    throwIfAborted(signal);
    throwIfAborted(this.lifecycleSignal);
    const cached = this.cache.peekRawObjects(commitId);
    if (cached) return cached;
    // The resolved URL is part of the key so that, when the route changes between direct and
    // proxy, a new caller starts its own request instead of joining one on the old route.
    const key = `${url}\n${this.cors.resolveUrl(url)}\n${commitId}`;
    let request = this.inFlightRawObjects.get(key);
    if (!request) {
      request = this.requestRawObjects(url, commitId, capabilities).finally(() =>
        this.inFlightRawObjects.delete(key),
      );
      this.inFlightRawObjects.set(key, request);
    }
    return raceWithAbort(request, signal);
  }

  private async requestRawObjects(
    url: string,
    commitId: string,
    capabilities: readonly string[],
  ): Promise<CommitTreeObjects> {
    // Uses the lifecycle signal, as several callers may share this request; each caller's own
    // signal is handled in `getRawObjects`.
    const { commit, ...raw } = await this.send(url, capabilities, this.lifecycleSignal, (server) =>
      fetchCommitTreeObjects(server, commitId, this.lifecycleSignal),
    );
    this.cache.putRawObjects(commitId, raw);
    this.cache.putCommit(commit);
    return raw;
  }

  /** So that browsing deeper needs no further request: the rest of the tree is built while the page is idle. */
  scheduleBackgroundFullParse(commitId: string, raw: CommitTreeObjects): void {
    // Checked before queueing, after the idle wait and again after the build, because the fetcher
    // may be disposed of, or another read may store the full tree, in between.
    const isDone = () =>
      this.lifecycleSignal.aborted || this.cache.peekTree(commitId, FULL_TREE_DEPTH) !== undefined;
    if (isDone() || this.pendingBackgroundParse.has(commitId)) return;
    this.pendingBackgroundParse.add(commitId);
    const parse = async () => {
      await idleTime();
      const root = raw.objects.get(raw.rootTreeHash);
      if (!root || isDone()) return;
      const tree = await materializeTree(root, raw.objects);
      if (!isDone()) this.cache.putTree(commitId, FULL_TREE_DEPTH, tree);
    };
    // Nobody awaits this promise, so a failure has to be caught here, where it ends as a warning.
    // The mark is removed either way, and a later read of the commit can schedule the work again.
    parse()
      .catch((error: unknown) => console.warn("[git] a tree could not be read in full:", error))
      .finally(() => this.pendingBackgroundParse.delete(commitId));
  }

  /** A commit with its whole tree, without file contents. */
  async fetchFullTree(
    url: string,
    commitId: string,
    signal?: AbortSignal,
  ): Promise<{ commit: GitCommit; tree: GitTree } | undefined> {
    const id = commitId.toLowerCase();
    const [commit, tree] = await Promise.all([
      this.cache.getCommit(id),
      this.cache.getFullTree(id).then((full) => full ?? this.cache.getTree(id, FULL_TREE_DEPTH)),
    ]);
    // Both are needed; if either is absent, the request below brings commit and trees together.
    if (commit && tree) return { commit, tree };
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      const raw = await this.getRawObjects(url, id, capabilities, operationSignal);
      const fullTree = await materializeTree(rootTreeOf(id, raw), raw.objects);
      this.cache.putFullTree(id, fullTree);
      // The raw objects come without the commit, which `requestRawObjects` stores separately, so
      // it is read back from the cache.
      const itsCommit = this.cache.peekCommit(id);
      return itsCommit && { commit: itsCommit, tree: fullTree };
    });
  }

  /** Undefined when the server lacks the tag; fails for anything that is no annotated tag. */
  async fetchTagMessage(url: string, tagId: string, signal?: AbortSignal): Promise<string | undefined> {
    const id = tagId.toLowerCase();
    // Tags share the blob cache with file contents, keyed by hash. Those that `fetchTags` has
    // stored are therefore found here and in `fetchTaggedCommit` without another request.
    let data = await this.cache.getBlob(id);
    if (!data) {
      const operationSignal = this.operationSignal(signal);
      const capabilities = await this.getServerCaps(url, signal);
      // Doesn't go through `attempt`, which would turn every failure into undefined: here only a
      // missing object means that, and network errors reach the caller.
      const tag = await this.request(url, capabilities, operationSignal, (server) =>
        fetchSingleObject(server, id, operationSignal),
      ).catch((failure: unknown) => {
        if (failure instanceof MissingRefError) return undefined;
        throw failure;
      });
      if (!tag) return undefined;
      if (packObjectType(tag) !== "tag") throw new Error("The selected object is not an annotated tag.");
      this.cache.putBlob(id, tag.data);
      data = tag.data;
    }
    return parseTagObject(data).message;
  }

  /** The commit that a tag stands for, though other tags may lie between; a commit stands for itself. */
  fetchTaggedCommit(url: string, objectId: string, signal?: AbortSignal): Promise<string | undefined> {
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      let id = objectId;
      // With tag A pointing to tag B and B to commit C, step 0 reads A and moves on to B, and step
      // 1 reads B and returns C without asking for C itself. A tag on a tree or a blob ends in
      // undefined.
      for (let step = 0; step < MOST_NESTED_TAGS; step++) {
        let data = this.cache.peekBlob(id);
        if (!data) {
          const object = await this.request(url, capabilities, operationSignal, (server) =>
            fetchSingleObject(server, id, operationSignal),
          );
          const type = object && packObjectType(object);
          // Reached when the given id is itself a commit, since a tag's commit target returns
          // further down.
          if (type === "commit") return id;
          if (!object || type !== "tag") return undefined;
          data = object.data;
          this.cache.putBlob(id, data);
        }
        const { targetId, targetType } = parseTagObject(data);
        if (targetType === "commit") return targetId;
        id = targetId;
      }
      return undefined;
    });
  }

  /** Puts the annotated tags that the server has into the cache, in one request. */
  async fetchTags(url: string, tagIds: readonly string[]): Promise<void> {
    await this.attempt(url, undefined, async (capabilities, signal) => {
      const objects = await this.request(url, capabilities, signal, (server) =>
        fetchObjects(server, tagIds, signal),
      );
      // Objects of other types are left out, since readers of these ids parse what they find as
      // tags.
      this.cache.putBlobs([...objects.values()].filter((object) => packObjectType(object) === "tag"));
    });
  }

  async fetchBlob(url: string, blobId: string, signal?: AbortSignal): Promise<Uint8Array | undefined> {
    const id = blobId.toLowerCase();
    return (
      (await this.cache.getBlob(id)) ??
      this.attempt(url, signal, (capabilities, operationSignal) =>
        this.fetchBlobByHash(url, id, capabilities, operationSignal),
      )
    );
  }

  private async fetchBlobByHash(
    url: string,
    blobId: string,
    capabilities: readonly string[],
    signal: AbortSignal,
  ): Promise<Uint8Array | undefined> {
    const cached = await this.cache.getBlob(blobId);
    if (cached) return cached;
    const blob = await this.request(url, capabilities, signal, (server) =>
      fetchSingleObject(server, blobId, signal),
    );
    if (blob) this.cache.putBlob(blobId, blob.data);
    return blob?.data;
  }

  /** The blobs that the server has, in one request; undefined when it has none of them. */
  async fetchBlobs(
    url: string,
    blobIds: readonly string[],
    signal?: AbortSignal,
  ): Promise<Map<string, Uint8Array> | undefined> {
    const found = new Map<string, Uint8Array>();
    const missing: string[] = [];
    // The set drops repeated ids, so each blob is looked up and asked for once.
    for (const id of new Set(blobIds)) {
      const cached = this.cache.peekBlob(id);
      if (cached) found.set(id, cached);
      else missing.push(id);
    }
    if (missing.length > 0) {
      // A request that fails here still leaves the cached blobs to return. Unreadable refs,
      // however, fail the whole call, even if some blobs were found.
      const fetched = await this.attempt(url, signal, (capabilities, operationSignal) =>
        this.send(url, capabilities, operationSignal, (server) =>
          fetchObjects(server, missing, operationSignal),
        ),
      );
      const blobs = [...(fetched?.values() ?? [])].filter((object) => packObjectType(object) === "blob");
      this.cache.putBlobs(blobs);
      for (const { hash, data } of blobs) found.set(hash, data);
    }
    return found.size > 0 ? found : undefined;
  }

  async fetchObjectByPath(
    url: string,
    commitId: string,
    path: string,
    signal?: AbortSignal,
  ): Promise<ObjectAtPath | undefined> {
    // Turns "a\\b//c/" into a, b, c. Git separates paths with "/", so every backslash is taken as
    // a separator. A path with no names left, such as "/", gives undefined.
    const segments = path
      .replaceAll("\\", "/")
      .split("/")
      .filter((segment) => segment !== "");
    if (segments.length === 0) return undefined;
    const id = commitId.toLowerCase();
    // For "src/git/x.ts" there are 3 segments and the depth is 2: depth 0 lists src, depth 1 lists
    // git, and depth 2 lists x.ts.
    const cachedTree = await this.cache.getTree(id, segments.length - 1);
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      const entry = cachedTree
        ? findTreeEntryByPath(cachedTree, segments)
        : await this.findEntryOnServer(url, id, segments, capabilities, operationSignal);
      // A missing entry gives undefined, while a directory or submodule gives its entry without
      // data.
      if (!entry || entry.isDir || entry.mode === SUBMODULE_MODE) return entry && { entry };
      const data = await this.fetchBlobByHash(url, entry.hash, capabilities, operationSignal);
      // For a file, the entry alone isn't returned when its content can't be had, so absent data
      // can be read as "not a file".
      return data && { entry, data };
    });
  }

  private async findEntryOnServer(
    url: string,
    commitId: string,
    segments: readonly string[],
    capabilities: readonly string[],
    signal: AbortSignal,
  ): Promise<TreeEntry | undefined> {
    const raw = await this.getRawObjects(url, commitId, capabilities, signal);
    this.scheduleBackgroundFullParse(commitId, raw);
    // Follows just this one path through the raw objects, which spares the caller the wait for a
    // materialized tree; the background parse prepares that for later lookups.
    return findTreeEntryInObjects(rootTreeOf(commitId, raw), raw.objects, segments);
  }

  async fetchSingleCommit(
    url: string,
    commitId: string,
    signal?: AbortSignal,
  ): Promise<GitCommit | undefined> {
    return (
      (await this.cache.getCommit(commitId.toLowerCase())) ??
      this.fetchSingleCommitFromNetwork(url, commitId, signal)
    );
  }

  /** Tells whether the server has the commit now. */
  fetchSingleCommitFromNetwork(
    url: string,
    commitId: string,
    signal?: AbortSignal,
  ): Promise<GitCommit | undefined> {
    const id = commitId.toLowerCase();
    // Skips the commit cache, because a cached commit may have come from a different server and
    // proves nothing about this one.
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      const commits = await this.request(url, capabilities, operationSignal, (server) =>
        fetchCommitsFiltered(server, [id], 1, operationSignal),
      );
      // The answer is searched by hash, so another commit in it can't be taken for the one that
      // was asked for.
      const commit = commits.find(({ hash }) => hash === id);
      if (commit) this.cache.putCommit(commit);
      return commit;
    });
  }

  /** Puts the commits that the server has into the cache, in as few requests as possible. */
  async fetchCommits(url: string, commitIds: readonly string[], signal?: AbortSignal): Promise<void> {
    await this.attempt(url, signal, async (capabilities, operationSignal) => {
      // Splits the list on a missing commit. For a, b, c, d with c missing, the full request
      // fails, a and b arrive together, c with d fails, then c alone is given up and d arrives:
      // five requests in all. Other kinds of failure drop their part of the list without
      // splitting.
      const read = async (ids: readonly string[]): Promise<void> => {
        try {
          const commits = await this.request(url, capabilities, operationSignal, (server) =>
            fetchCommitsFiltered(server, ids, 1, operationSignal),
          );
          this.cache.putCommits(commits);
        } catch (failure) {
          // One missing commit fails the request for all: narrow it down.
          if (!(failure instanceof MissingRefError) || ids.length === 1) return;
          // Rounded up, so 5 ids become 3 and 2. With at least two ids both halves hold something
          // and are shorter than the whole, which ends the recursion.
          const half = Math.ceil(ids.length / 2);
          await Promise.all([read(ids.slice(0, half)), read(ids.slice(half))]);
        }
      };
      await read(commitIds);
    });
  }

  /**
   * All objects of the commits up to `depth` steps back, file contents included, as a push sends them; with
   * `have`, those that somebody who has these commits lacks.
   */
  fetchPackableObjects(
    url: string,
    commitId: string,
    depth: number,
    signal?: AbortSignal,
    have: readonly string[] = [],
  ): Promise<PackableObject[] | undefined> {
    return this.attempt(url, signal, async (capabilities, operationSignal) => {
      const body = buildWantRequest(
        [commitId.toLowerCase()],
        negotiateCapabilities(capabilities),
        have.length > 0 ? { have } : { depth },
      );
      const { objects } = await this.send(url, capabilities, operationSignal, (server) =>
        postUploadPack(server, body, operationSignal),
      );
      // Objects for which `toPackableObject` gives nothing are left out of the result.
      const packable = [...objects.values()].flatMap((object) => toPackableObject(object) ?? []);
      this.cache.putBlobs(packable.filter(({ type }) => type === "blob"));
      this.cache.putCommits(packable.filter(({ type }) => type === "commit").flatMap(readCommit));
      return packable;
    });
  }
}

/** Commits that can't be read are passed on all the same: git took them once. */
function readCommit({ data, hash }: PackableObject): GitCommit[] {
  try {
    return [parseCommitObject(data, hash)];
  } catch {
    return [];
  }
}

/**
 * Without the root tree nothing can be looked up in the pack. The error is marked as not permanent
 * and isn't remembered, so the server can be asked again.
 */
function rootTreeOf(commitId: string, { objects, rootTreeHash }: CommitTreeObjects) {
  const root = objects.get(rootTreeHash);
  if (root) return root;
  throw new GitFetchError(`root tree object not found for commit ${commitId}`, "packfile-error", false);
}

/**
 * The message is that of the attempt that failed last, the one through the proxy. Both callers
 * hand the result to `remember`, which keeps the URL from being tried again until a reset.
 */
function blockedBothWays(url: string, message: string): GitFetchError {
  return new GitFetchError(`Both direct and proxy fetch failed for ${url}: ${message}`, "cors-blocked");
}
