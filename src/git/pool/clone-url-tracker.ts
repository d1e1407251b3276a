import type { RefName } from "@/lib/ref-name";
import { isSameMap } from "@/lib/same-map";
import type { CorsProxyResolver } from "../wire/cors-proxy";
import type { GitFailureKind } from "../wire/git-errors";
import type { InfoRefs } from "../wire/ref-advertisement";

export type ServerRefStatus =
  /** The server holds what is expected of it. */
  | "match"
  /** It holds another commit, older or newer. */
  | "behind"
  /** It has the ref, and nothing is known to compare it with. */
  | "connected"
  | "error"
  | "unknown";

/** How a server answered the last request for the files of a commit. */
export interface ObjectFetchOutcome {
  commitHash: string;
  result: "ok" | "object-missing" | "fetch-error";
  /** Set for "fetch-error". */
  errorKind?: GitFailureKind["kind"];
}

/** What is known of one clone URL. Replaced on every change, never altered. */
export interface CloneUrlState {
  url: string;
  status: "untested" | "ok" | "error" | "permanent-failure";
  usesProxy: boolean;
  infoRefs?: InfoRefs;
  headRef?: RefName;
  /** Of the last successful operations, in milliseconds. */
  latencyMs?: number;
  lastError?: string;
  lastErrorKind?: GitFailureKind["kind"];
  /** In milliseconds since the epoch. */
  lastSuccessAt?: number;
  /** As compared at the end of the last fetch cycle. */
  refStatus: ReadonlyMap<RefName, ServerRefStatus>;
  lastObjectFetch?: ObjectFetchOutcome;
}

export function hasFailed(server: Pick<CloneUrlState, "status"> | undefined): boolean {
  return server?.status === "error" || server?.status === "permanent-failure";
}

/** Whether any server can be asked. */
export function isAnyReached(servers: Iterable<Pick<CloneUrlState, "status">>): boolean {
  return [...servers].some(({ status }) => status === "ok");
}

/** The commit that a server has for a ref, or says it has. */
export function commitOn(
  server: Pick<CloneUrlState, "infoRefs"> | undefined,
  refName: RefName,
): string | undefined {
  return server?.infoRefs?.refs.get(refName)?.commitId;
}

const LATENCY_SAMPLES = 5;
const NO_REFS: ReadonlyMap<RefName, never> = new Map<RefName, never>();

export class CloneUrlTracker {
  private current: CloneUrlState;
  private latencies: number[] = [];

  constructor(
    readonly url: string,
    private readonly cors: CorsProxyResolver,
  ) {
    this.current = {
      url,
      status: "untested",
      usesProxy: cors.originNeedsProxy(url),
      refStatus: NO_REFS,
    };
  }

  get state(): CloneUrlState {
    return this.current;
  }
  get status(): CloneUrlState["status"] {
    return this.current.status;
  }
  /** Whether it is worth asking at all. */
  get isUsable(): boolean {
    return this.status !== "permanent-failure";
  }
  get averageLatency(): number {
    return this.current.latencyMs ?? Number.POSITIVE_INFINITY;
  }

  private change(change: Partial<CloneUrlState>): void {
    this.current = { ...this.current, ...change };
  }

  private succeed(change: Partial<CloneUrlState>): void {
    this.change({
      ...change,
      status: "ok",
      lastError: undefined,
      lastErrorKind: undefined,
      lastSuccessAt: Date.now(),
    });
  }

  recordInfoRefsSuccess(infoRefs: InfoRefs): void {
    this.succeed({
      usesProxy: this.cors.originNeedsProxy(this.url),
      infoRefs,
      headRef: infoRefs.symrefs.get("HEAD"),
    });
  }

  /** Only for answers that came from the server itself: a cached one would make it look fast. */
  recordOperationSuccess(latencyMs: number): void {
    this.latencies = [...this.latencies, latencyMs].slice(-LATENCY_SAMPLES);
    this.succeed({ latencyMs: this.latencies.reduce((sum, next) => sum + next, 0) / this.latencies.length });
  }

  /** It kept a reader waiting, so how fast it was before says nothing any more. */
  recordSilence(latencyMs: number): void {
    this.latencies = [latencyMs];
    this.change({ latencyMs });
  }

  recordObjectFetch(lastObjectFetch: ObjectFetchOutcome): void {
    this.change({ lastObjectFetch });
  }

  recordFailure(status: "error" | "permanent-failure", message: string, kind: GitFailureKind["kind"]): void {
    this.change({ status, lastError: message, lastErrorKind: kind });
  }

  resetFailure(): void {
    if (!hasFailed(this)) return;
    this.change({ status: "untested", lastError: undefined, lastErrorKind: undefined });
  }

  updateRefStatus(refStatus: CloneUrlState["refStatus"] = NO_REFS): void {
    if (!isSameMap(refStatus, this.current.refStatus)) this.change({ refStatus });
  }
}

/** The clone URLs of one repository, in the order in which they became known. */
export class CloneUrlManager {
  private readonly trackers = new Map<string, CloneUrlTracker>();
  private lastRecord: ReadonlyMap<string, CloneUrlState> = new Map();

  constructor(
    private readonly cors: CorsProxyResolver,
    urls: readonly string[],
  ) {
    this.addUrls(urls);
  }

  getAll(): CloneUrlTracker[] {
    return [...this.trackers.values()];
  }

  get(url: string | undefined): CloneUrlTracker | undefined {
    return url === undefined ? undefined : this.trackers.get(url);
  }

  /** Gives those that were new. */
  addUrls(urls: readonly string[]): CloneUrlTracker[] {
    return urls.flatMap((url) => {
      if (this.trackers.has(url)) return [];
      const tracker = new CloneUrlTracker(url, this.cors);
      this.trackers.set(url, tracker);
      return [tracker];
    });
  }

  /** Forgets all others, and gives whether there were any. */
  keepOnly(urls: ReadonlySet<string>): boolean {
    const others = [...this.trackers.keys()].filter((url) => !urls.has(url));
    for (const url of others) this.trackers.delete(url);
    return others.length > 0;
  }

  getUsable(): CloneUrlTracker[] {
    return this.getAll().filter((tracker) => tracker.isUsable);
  }

  resetFailures(): void {
    for (const tracker of this.trackers.values()) tracker.resetFailure();
  }

  /** The same map as before while no tracker has changed. */
  toStateRecord(): ReadonlyMap<string, CloneUrlState> {
    const trackers = this.getAll();
    const isCurrent =
      trackers.length === this.lastRecord.size &&
      trackers.every(({ url, state }) => this.lastRecord.get(url) === state);
    if (!isCurrent) this.lastRecord = new Map(trackers.map(({ url, state }) => [url, state]));
    return this.lastRecord;
  }

  /** The URL to prefer: the current one stays until another is more than twice as fast. */
  selectBestUrl(winnerUrl: string | undefined): string | undefined {
    const trackers = this.getAll();
    const healthy = trackers.filter(({ status }) => status === "ok");
    const winner = healthy.find(({ url }) => url === winnerUrl);
    if (winner) {
      const faster = healthy.find(({ averageLatency }) => averageLatency < winner.averageLatency / 2);
      return (faster ?? winner).url;
    }
    const [first] = healthy;
    if (first) {
      return healthy.reduce((best, next) => (next.averageLatency < best.averageLatency ? next : best), first)
        .url;
    }
    return (
      trackers.find(({ status }) => status === "untested") ??
      trackers.find(({ status }) => status === "error")
    )?.url;
  }
}
