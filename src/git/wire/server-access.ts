import { anyAbortSignal, throwIfAborted } from "@/lib/abort-signals";
import { SharedWork } from "@/lib/shared-work";
import { authorizationHeaders, type GitAuthorizationProvider } from "../access/git-authorization";
import type { GitObjectCache } from "../cache/object-cache";
import type { GitCommit } from "../objects/commit-objects";
import type { FullTree, GitTree } from "../objects/tree-objects";
import type { CorsProxyResolver } from "./cors-proxy";
import { classifyGitError, failureMessage, GitFetchError, GitStatusError } from "./git-errors";
import { fetchUploadPackRefs, type InfoRefs, objectIdsOf, type RequestHeaders } from "./ref-advertisement";
import type { UploadPackServer } from "./upload-pack";

/** A server that answers: what it can do is known, and its objects can be read. */
export interface GitServer {
  readonly access: ServerAccess;
  /** Its clone URL. */
  readonly url: string;
  readonly capabilities: readonly string[];
  /** Where its objects are asked for, if not there. */
  readonly movedTo?: string | undefined;
  /** Undefined as long as it hasn't told its refs. */
  readonly isShallow?: boolean;
  /** Called while an answer takes long: another server may be asked as well. */
  readonly onSlow?: (() => void) | undefined;
}

/** What nearly every server can do. */
export const USUAL_CAPABILITIES = [
  "multi_ack_detailed",
  "side-band-64k",
  "no-progress",
  "ofs-delta",
  "shallow",
  "filter",
  "object-format=sha1",
];

/**
 * The way to the git servers of one pool: whom to authorize at, which to read through the proxy, and which have
 * failed for good. Which server to ask, and what to do when it fails, is the pool's choice.
 */
export class ServerAccess {
  private readonly lifecycleAbort = new AbortController();
  private readonly refRequests = new SharedWork<InfoRefs>();
  /** Commits and trees that are on their way. */
  readonly commitRequests = new SharedWork<GitCommit[]>();
  readonly treeRequests = new SharedWork<GitTree>();
  readonly fullTreeRequests = new SharedWork<ReadonlyMap<string, FullTree>>();
  /** Servers that are not asked again until somebody retries. */
  private readonly permanentFailures = new Map<string, GitFetchError>();
  /** Commits that a server was found to lack, by its clone URL: shallow copies end somewhere. */
  private readonly missingCommits = new Map<string, Set<string>>();
  /** Filters that servers refuse, though they say that they know filters; after the clone URL and a blank. */
  readonly refusedFilters = new Set<string>();

  constructor(
    readonly cache: GitObjectCache,
    readonly cors: CorsProxyResolver,
    readonly authorizationProvider?: GitAuthorizationProvider,
    /** Told how long a server took to answer a small request. */
    private readonly onAnswer?: (url: string, latencyMs: number) => void,
  ) {}

  /** Aborts when the pool is disposed of. */
  get lifecycleSignal(): AbortSignal {
    return this.lifecycleAbort.signal;
  }

  dispose(): void {
    this.lifecycleAbort.abort();
  }

  operationSignal(signal?: AbortSignal): AbortSignal {
    return signal ? anyAbortSignal([signal, this.lifecycleSignal]) : this.lifecycleSignal;
  }

  resetReadFailures(): void {
    this.permanentFailures.clear();
    this.missingCommits.clear();
  }

  isMissing(url: string, commitId: string): boolean {
    return this.missingCommits.get(url)?.has(commitId) ?? false;
  }

  markMissing(url: string, commitId: string): void {
    this.missingCommits.set(url, (this.missingCommits.get(url) ?? new Set()).add(commitId));
  }

  /** Runs a request with the headers for the clone URL, and once more with new ones when they are refused. */
  private async withAuthorizationRetry<T>(
    url: string,
    signal: AbortSignal,
    request: (headers: RequestHeaders | undefined) => Promise<T>,
  ): Promise<T> {
    const headers = () => authorizationHeaders(this.authorizationProvider, url, signal);
    try {
      return await request(await headers());
    } catch (failure) {
      const isRefused =
        failure instanceof GitStatusError && (failure.status === 401 || failure.status === 403);
      if (!isRefused || !this.authorizationProvider) throw failure;
      this.authorizationProvider.invalidateAuthorization(url);
      return request(await headers());
    }
  }

  private async timed<T>(url: string, request: Promise<T>): Promise<T> {
    const start = performance.now();
    const answer = await request;
    this.onAnswer?.(url, performance.now() - start);
    return answer;
  }

  /** Fails when the server can't be read. */
  async fetchInfoRefs(url: string, signal?: AbortSignal, onSlow?: () => void): Promise<InfoRefs> {
    throwIfAborted(signal);
    throwIfAborted(this.lifecycleSignal);
    const failure = this.permanentFailures.get(url);
    if (failure) throw failure;
    return this.refRequests.join(url, (tellSlow) => this.requestInfoRefs(url, tellSlow), { signal, onSlow });
  }

  private async requestInfoRefs(url: string, onSlow: () => void): Promise<InfoRefs> {
    const cached = await this.cache.getInfoRefs(url);
    if (cached) return cached;
    const requestUrl = this.cors.resolveUrl(url);
    const isProxied = this.cors.originNeedsProxy(url);
    try {
      const answer = await this.withAuthorizationRetry(url, this.lifecycleSignal, (headers) =>
        this.timed(url, fetchUploadPackRefs(requestUrl, headers, this.lifecycleSignal, onSlow)),
      );
      const info = answer ?? this.refuseNonGit(url, isProxied ? "proxy-error" : "not-git", url);
      if (!isProxied) this.cors.markOriginDirect(url);
      this.cache.putInfoRefs(url, info);
      return info;
    } catch (failure) {
      if (failure instanceof GitFetchError || this.lifecycleSignal.aborted) throw failure;
      const { errorClass, kind } = classifyGitError(failure);
      const message = failureMessage(failure);
      if (errorClass === "permanent") {
        throw this.remember(url, new GitFetchError(`Permanent HTTP error for ${url}: ${message}`, kind));
      }
      if (isProxied) throw this.remember(url, failedBothWays(url, failure));
      if (!this.cors.enabled || !this.cors.isCorsLikeError(failure)) throw failure;
      return this.requestInfoRefsThroughProxy(url, onSlow);
    }
  }

  private async requestInfoRefsThroughProxy(url: string, onSlow: () => void): Promise<InfoRefs> {
    try {
      const proxyUrl = this.cors.toProxyUrl(url);
      const answer = await this.timed(
        url,
        fetchUploadPackRefs(proxyUrl, undefined, this.lifecycleSignal, onSlow),
      );
      const info = answer ?? this.refuseNonGit(url, "proxy-error", `${url} via proxy`);
      this.cors.markOriginNeedsProxy(url);
      this.cache.putInfoRefs(url, info);
      return info;
    } catch (failure) {
      if (failure instanceof GitFetchError || this.lifecycleSignal.aborted) throw failure;
      throw this.remember(url, failedBothWays(url, failure));
    }
  }

  private refuseNonGit(url: string, kind: "not-git" | "proxy-error", source: string): never {
    const message = `No git data returned from ${source} (server may have returned a non-git response)`;
    throw this.remember(url, new GitFetchError(message, kind));
  }

  private remember(url: string, failure: GitFetchError): GitFetchError {
    if (!this.lifecycleSignal.aborted) this.permanentFailures.set(url, failure);
    return failure;
  }

  /**
   * A server that hasn't told yet what it can do, taken for one that can do all that nearly every server can: so reading
   * needn't wait for its list of refs. Undefined when there is a better way, or every attempt has to be signed.
   */
  assume(url: string, onSlow?: () => void): GitServer | undefined {
    const isKnown = this.cache.peekInfoRefs(url) !== undefined || this.permanentFailures.has(url);
    if (isKnown || this.authorizationProvider) return undefined;
    return { access: this, url, capabilities: USUAL_CAPABILITIES, onSlow };
  }

  /** Fails when the server can't be read. */
  async reach(url: string, signal?: AbortSignal, onSlow?: () => void): Promise<GitServer> {
    const info = this.cache.peekInfoRefs(url) ?? (await this.fetchInfoRefs(url, signal, onSlow));
    // What authorizes a request is for the clone URL alone.
    const movedTo = this.authorizationProvider ? undefined : info.movedTo;
    const { isShallow = false } = info;
    // Many servers don't even tell that of an empty repository.
    const capabilities = info.capabilities.length > 0 ? info.capabilities : USUAL_CAPABILITIES;
    return { access: this, url, capabilities, movedTo, isShallow, onSlow };
  }

  /** What the server's refs stand for, as far as it has told them. */
  listRefTargets(url: string): readonly string[] {
    const info = this.cache.peekInfoRefs(url);
    return info ? objectIdsOf(info.refs) : [];
  }

  /** Sends one request. */
  send<T>(
    { url, capabilities, movedTo, onSlow }: GitServer,
    signal: AbortSignal,
    run: (server: UploadPackServer) => Promise<T>,
  ): Promise<T> {
    return this.withAuthorizationRetry(url, signal, (headers) =>
      run({ url: movedTo ?? this.cors.resolveUrl(url), capabilities, headers, onSlow }),
    );
  }

  /** The same for small answers, whose time tells how fast the server is rather than how big the repository. */
  sendTimed<T>(
    server: GitServer,
    signal: AbortSignal,
    run: (server: UploadPackServer) => Promise<T>,
  ): Promise<T> {
    return this.send(server, signal, (to) => this.timed(server.url, run(to)));
  }
}

/** The browser doesn't tell why it got no answer. A status that comes through the proxy does. */
function failedBothWays(url: string, failure: unknown): GitFetchError {
  const message = `Both direct and proxy fetch failed for ${url}: ${failureMessage(failure)}`;
  if (!(failure instanceof GitStatusError)) return new GitFetchError(message, "cors-blocked");
  const { errorClass, kind } = classifyGitError(failure);
  return new GitFetchError(message, errorClass === "permanent" ? kind : "proxy-error");
}
