import { distinctUntilChanged, map, type Observable, type Subscription } from "rxjs";
import { handBackThread } from "@/lib/hand-back-thread";
import type { RefName } from "@/lib/ref-name";
import type { GitAuthorizationProvider } from "../access/git-authorization";
import { GitObjectCache } from "../cache/object-cache";
import { CorsProxyResolver } from "../wire/cors-proxy";
import { ServerAccess } from "../wire/server-access";
import { CloneUrlManager } from "./clone-url-tracker";
import { FetchCycle } from "./fetch-cycle";
import { LivePoolState } from "./live-pool-state";
import { PoolReads } from "./pool-reads";
import { type AuthoritativeRef, type ExplorerSource, type GitPoolState, isConcluded } from "./pool-state";
import { headRefOf } from "./ref-authority";
import { ANCESTRY_HISTORY_DEPTH, RefProofs } from "./ref-proofs";
import {
  type KnownState,
  type RepositoryStateSnapshot,
  RepositoryStateTracker,
  repositoryStateSnapshotsEqual,
} from "./repository-state-tracker";

export interface GitServerPoolOptions {
  cloneUrls: readonly string[];
  /** Makes the pool a private one: for one account, without proxy and without traces on the device. */
  authorizationProvider?: GitAuthorizationProvider;
}

const EVICTION_GRACE_MS = 60_000;

/**
 * One repository as seen through all its clone URLs at once. Nothing is fetched until somebody subscribes, and
 * the pool ends a minute after the last subscriber has left; a private one at once.
 */
export class GitServerPool extends PoolReads {
  private readonly signed: RepositoryStateTracker;
  private readonly proofs: RefProofs;
  /** With the clone URLs that each subscriber knows the repository by, if it tells. */
  private readonly subscriptions = new Map<Subscription, readonly string[]>();
  private evictionTimer: ReturnType<typeof setTimeout> | undefined;
  private cycle: FetchCycle | undefined;
  /** Runs while the newest cycle starts. */
  private fetchTask: Promise<void> | undefined;
  private hasAuthoritativeState = false;
  /** Those that pages show, and what is merged into. */
  private readonly askedRefs = new Set<RefName>();

  constructor({ cloneUrls, authorizationProvider }: GitServerPoolOptions) {
    const cors = new CorsProxyResolver(authorizationProvider ? null : undefined);
    const servers = new CloneUrlManager(cors, cloneUrls);
    const access = new ServerAccess(
      new GitObjectCache(authorizationProvider?.accessScope),
      cors,
      authorizationProvider,
      (url, latencyMs) => servers.get(url)?.recordOperationSuccess(latencyMs),
    );
    const signed = new RepositoryStateTracker();
    const proofs = new RefProofs({
      readAncestry: async ({ commitId, sourceUrl }, stopCommit) => {
        const depth = ANCESTRY_HISTORY_DEPTH;
        const history = await this.getCommitHistory(commitId, depth, undefined, [sourceUrl], stopCommit);
        return history && this.answersHistory(history, depth, stopCommit) ? history : undefined;
      },
      readTaggedObject: (id) => this.getTaggedObject(id),
      findLoss: (commitId) => this.isOnNoServer(commitId, access.lifecycleSignal),
    });
    super(access, servers, new LivePoolState(servers, signed, proofs));
    this.signed = signed;
    this.proofs = proofs;
    const told$ = this.observable.pipe(
      map((state) => {
        const { servers, signed } = this.live.evidence;
        return [servers, signed, isConcluded(state)];
      }),
      distinctUntilChanged((a, b) => a.every((part, i) => part === b[i])),
    );
    told$.subscribe(() => this.judgeAnew());
  }

  getState(): GitPoolState {
    return this.live.value;
  }

  /** The state and its changes. Listening doesn't keep the pool alive: `subscribe` does. */
  get observable(): Observable<GitPoolState> {
    return this.live.changes;
  }

  get isDisposed(): boolean {
    return this.access.lifecycleSignal.aborted;
  }

  /** Signed reads need the user's signer, so pages offer to retry them by hand only. */
  get requiresSigningForReads(): boolean {
    return this.access.authorizationProvider !== undefined;
  }

  /**
   * Calls back with the state, now and after every change, until the returned function is called. Servers that no
   * subscriber names any more are left out from then on: maintainers may have had a reason to remove them.
   */
  subscribe(callback: (state: GitPoolState) => void, cloneUrls: readonly string[] = []): () => void {
    clearTimeout(this.evictionTimer);
    const subscription = this.observable.subscribe(callback);
    this.subscriptions.set(subscription, cloneUrls);
    if (cloneUrls.length > 0) this.dropUnnamedServers();
    if (!this.cycle) this.startFetch();
    return () => {
      subscription.unsubscribe();
      if (!this.subscriptions.delete(subscription) || this.subscriptions.size > 0) return;
      if (this.requiresSigningForReads) this.dispose();
      else this.evictionTimer = setTimeout(() => this.dispose(), EVICTION_GRACE_MS);
    };
  }

  private dropUnnamedServers(): void {
    if (!this.servers.keepOnly(new Set([...this.subscriptions.values()].flat()))) return;
    const { winnerUrl, viewSource } = this.live.value;
    const isSourceGone = URL.canParse(viewSource) && !this.servers.get(viewSource);
    this.live.publish({
      winnerUrl: this.servers.selectBestUrl(winnerUrl),
      viewSource: isSourceGone ? "default" : viewSource,
    });
    if (this.cycle) this.startFetch();
  }

  dispose(): void {
    this.cycle?.cancel();
    this.access.dispose();
    this.signed.cancelBackoff();
    clearTimeout(this.evictionTimer);
    this.live.changes.complete();
  }

  /** The repository's newest state event, or null when it has none: it goes before every seed. */
  setAuthoritativeStateEvent(state: RepositoryStateSnapshot | null): void {
    if (this.isDisposed) return;
    this.hasAuthoritativeState = true;
    if (!repositoryStateSnapshotsEqual(state, this.signed.currentState)) this.changeState(state);
  }

  /** A state from somebody who may know less than the repository's page. */
  seedStateEvent(state: RepositoryStateSnapshot): void {
    const known = this.signed.currentState;
    if (this.isDisposed || this.hasAuthoritativeState || (known && known.createdAt >= state.createdAt))
      return;
    this.changeState(state);
  }

  private changeState(state: KnownState): void {
    const isFirst = !this.signed.currentState;
    this.signed.currentState = state;
    this.signed.resetBackoff();
    if (state && this.cycle?.isFinished) {
      this.cycle.settle();
      return;
    }
    this.live.publish();
    if (state && this.cycle && isFirst) this.startFetch();
  }

  addUrls(urls: readonly string[]): void {
    if (this.servers.addUrls(urls).length === 0) return;
    this.live.publish();
    if (this.cycle) this.startFetch();
  }

  /** Asks every server for its refs, unless they were read within the last minute. */
  private startFetch(): void {
    this.signed.cancelBackoff();
    this.runFetch();
  }

  private runFetch(): Promise<void> {
    this.cycle?.cancel();
    this.proofs.doubtLosses();
    this.cycle = new FetchCycle({
      access: this.access,
      servers: this.servers,
      signed: this.signed,
      live: this.live,
      judgeHead: async () => {
        const headRef = headRefOf(this.live.evidence);
        if (headRef !== undefined) await this.resolveRef(headRef);
      },
      refresh: () => this.refreshAdvertisedRefs(),
    });
    const task = this.cycle.start().finally(() => {
      if (this.fetchTask === task) this.fetchTask = undefined;
    });
    this.fetchTask = task;
    return task;
  }

  /** Asks every server for its refs as they are now, such as after a push. */
  refreshAdvertisedRefs(): void {
    if (this.isDisposed) return;
    for (const { url } of this.servers.getUsable()) this.cache.invalidateInfoRefs(url);
    if (this.cycle) this.startFetch();
  }

  /**
   * What every retry button does: servers that failed get another chance. Without `refreshRefs` their refs are
   * only read anew when there are none. Completes once the servers are being asked.
   */
  async retryReads({ refreshRefs = true } = {}): Promise<void> {
    if (this.isDisposed) return;
    if (this.fetchTask) return this.fetchTask;
    this.access.resetReadFailures();
    this.servers.resetFailures();
    const hasRefs = this.servers.getAll().some(({ state }) => state.infoRefs);
    if (!refreshRefs && hasRefs && this.live.value.health !== "all-failed") {
      return this.live.publish();
    }
    for (const { url } of this.servers.getAll()) this.cache.invalidateInfoRefs(url);
    this.signed.cancelBackoff();
    return this.runFetch();
  }

  setViewSource(viewSource: ExplorerSource): void {
    this.live.publish({ viewSource });
  }

  /**
   * Gives what a ref stands for once all that speaks for another commit has been judged, or could not be read. From then
   * on it is judged anew whenever servers or maintainers say something else.
   */
  async resolveRef(ref: RefName): Promise<AuthoritativeRef | undefined> {
    for (;;) {
      const { servers, signed } = this.live.evidence;
      const { revision } = this.proofs;
      await this.judgeFromNowOn([ref]);
      const found = this.live.value.authoritativeRefs.get(ref);
      // Meanwhile another server may have answered.
      const { evidence } = this.live;
      const isNews =
        evidence.servers !== servers || evidence.signed !== signed || this.proofs.revision !== revision;
      if (!found?.isPending || !isNews || this.isDisposed) return found;
    }
  }

  /** For the refs of a list: what follows from all of them is worked out once. */
  judgeFromNowOn(refs: readonly RefName[]): Promise<void> {
    for (const ref of refs) this.askedRefs.add(ref);
    return this.judge(refs);
  }

  private async judge(refs: readonly RefName[]): Promise<void> {
    const { revision } = this.proofs;
    const { evidence } = this.live;
    await Promise.all(refs.map((ref) => this.proofs.ensure(ref, evidence)));
    // Proofs for many refs arrive together: what follows from them is worked out once.
    if (revision !== this.proofs.revision) await handBackThread();
    this.live.publish();
  }

  private judgeAnew(): void {
    const headRef = headRefOf(this.live.evidence);
    void this.judge([...new Set([headRef ?? [], ...this.askedRefs].flat())]);
  }
}
