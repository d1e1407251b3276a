import { linkAbortSignal } from "@/lib/abort-signals";
import { isDoneWithin } from "@/lib/done-within";
import { PAGE_GOES_FIRST_MS, pageDrawn } from "@/lib/page-drawn";
import type { RefName } from "@/lib/ref-name";
import { isNonHttpCloneUrl } from "@/links/clone-url-text";
import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import { GitFetchError } from "../wire/git-errors";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { ServerAccess } from "../wire/server-access";
import type { AnsweringServer } from "./answering-servers";
import type { CloneUrlManager, CloneUrlTracker } from "./clone-url-tracker";
import { reflectsSignedRefs } from "./compare-servers";
import type { LivePoolState, PoolStateChange } from "./live-pool-state";
import { type FoundCommit, recordFailure } from "./pool-reads";
import type { GitPoolState, StateWarning } from "./pool-state";
import { headRefOf, judgeSignedRef } from "./ref-authority";
import type { RepositoryStateTracker } from "./repository-state-tracker";
import { chooseShownHead, type HeadOffer, type SignedHead } from "./shown-head";

/** What a cycle works with: all of it outlives the cycle. */
interface FetchCycleTools {
  access: ServerAccess;
  servers: CloneUrlManager;
  signed: RepositoryStateTracker;
  live: LivePoolState;
  /** Reads a commit from that server, unless it is here already. */
  readCommit: (url: string, commitId: string, signal: AbortSignal) => Promise<GitCommit | undefined>;
  /** Looks for a commit on all servers. */
  findCommit: (commitId: string, signal: AbortSignal) => Promise<FoundCommit | "missing" | "unread">;
  /** Asks all servers anew. */
  refresh: () => void;
}

const UNREACHABLE = "Could not reach any clone URL";
/** After this long without an answer, the next server is asked for the same commit. */
const PATIENCE_MS = 3_000;

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

function computeHealth(statuses: readonly CloneUrlTracker["status"][]): GitPoolState["health"] {
  if (statuses.length === 0) return "idle";
  if (statuses.every((status) => status === "permanent-failure")) return "all-failed";
  if (!statuses.includes("ok")) return "connecting";
  return statuses.includes("permanent-failure") ? "degraded" : "ok";
}

/** What a server has for the default branch; that of its own may be another one. */
function headOn({ refs, symrefs }: InfoRefs, headRef: RefName | undefined): string | undefined {
  const ownHeadRef = symrefs.get("HEAD");
  return ((headRef && refs.get(headRef)) ?? (ownHeadRef && refs.get(ownHeadRef)))?.commitId;
}

interface HeadSearch {
  /** Aborts once the commit is there. */
  readonly end: AbortController;
  lastAttempt?: Promise<void>;
}

/**
 * One round of asking every server for its refs. The newest commit is shown as early as possible, from the
 * device when it is there; what servers and signed state make of each other is told once all have answered.
 */
export class FetchCycle {
  private readonly abort = new AbortController();
  private readonly offers = new Map<string, HeadOffer>();
  /** By commit id. */
  private readonly searches = new Map<string, HeadSearch>();
  private isSignedCommitMissing = false;
  isFinished = false;

  constructor(private readonly tools: FetchCycleTools) {}

  private get isCancelled(): boolean {
    return this.abort.signal.aborted;
  }

  cancel(): void {
    this.abort.abort();
  }

  private get headRef(): RefName | undefined {
    return headRefOf(this.tools.live.evidence);
  }

  /** Undefined without a signed state, and where it doesn't list the branch. */
  private get signedHeadCommit(): string | undefined {
    const { headRef } = this;
    return headRef && this.tools.live.evidence.signed?.get(headRef)?.commitId;
  }

  private get signedHead(): SignedHead | undefined {
    const { signed, live } = this.tools;
    const { evidence } = live;
    const { headRef } = this;
    const ref = headRef && evidence.signed?.get(headRef);
    if (!ref || !signed.currentState) return undefined;
    const { commitId, isPending } = judgeSignedRef(headRef, ref, evidence);
    const currentId = isPending ? "pending" : commitId;
    const { createdAt } = signed.currentState;
    return { commitId: ref.commitId, currentId, isMissing: this.isSignedCommitMissing, createdAt };
  }

  /** Completes once the servers are being asked. */
  async start(): Promise<void> {
    const { access, servers, signed, live } = this.tools;
    const usable = servers.getUsable();
    if (usable.length === 0) {
      this.isFinished = true;
      live.publish({ loading: false, pulling: false, error: UNREACHABLE, health: "all-failed" });
      return;
    }
    // What was signed can be shown by itself, and each server lists its refs by the thousand.
    const isUrgent = !signed.currentState;
    // Asked at once: the device may take longer to look than a server to answer.
    if (isUrgent)
      for (const { url } of usable) if (!isNonHttpCloneUrl(url)) access.fetchInfoRefs(url).catch(() => {});
    await this.offerCachedHeads(usable);
    if (this.isCancelled) return;
    const head = this.chooseHead();
    const { latestCommit, lastCheckedAt, error } = live.value;
    const isShown = (head.latestCommit ?? latestCommit) !== undefined;
    // Another look at servers that are known to work goes unnoticed, unless there is news.
    const isFirst = lastCheckedAt === undefined || error !== undefined;
    live.publish(isFirst ? { ...head, loading: true, pulling: isShown, error: undefined } : head);
    if (!isUrgent) await isDoneWithin(PAGE_GOES_FIRST_MS, pageDrawn());
    if (!this.isCancelled) this.askAll(usable);
  }

  /** What the signed state and the servers' last answers stand for, as far as it is on the device. */
  private async offerCachedHeads(usable: readonly CloneUrlTracker[]): Promise<void> {
    const { cache } = this.tools.access;
    if (!this.tools.signed.currentState) return;
    const { headRef, signedHeadCommit } = this;
    const heads = await Promise.all(
      usable.map(async ({ url }) => {
        const infoRefs = await cache.getInfoRefs(url);
        return { url, commitId: infoRefs && headOn(infoRefs, headRef) };
      }),
    );
    const known = [{ url: undefined, commitId: signedHeadCommit }, ...heads].map(
      async ({ url, commitId }) => {
        const commit = commitId === undefined ? undefined : await cache.commits.get(commitId);
        return commit && { url, commit };
      },
    );
    for (const offer of await Promise.all(known)) {
      if (offer && !this.offers.has(offer.commit.hash)) this.offers.set(offer.commit.hash, offer);
    }
  }

  /** The commit to show, and how it relates to the signed one, by what is known now. */
  chooseHead(): PoolStateChange {
    const { live } = this.tools;
    const { signedHead } = this;
    const { latestCommit: before, warning: lastWarning } = live.value;
    // A server that is known to be ahead may have moved on: it stays ahead until that is known.
    const isStillAhead =
      lastWarning?.kind === "state-behind-git" && lastWarning.stateCommitId === signedHead?.commitId;
    if (isStillAhead && signedHead?.currentId === "pending")
      return { latestCommit: before, warning: lastWarning };
    const { offer, warning } = chooseShownHead([...this.offers.values()], signedHead);
    if (!offer) return {};
    const latestCommit = offer.commit;
    if (this.isFinished) return { latestCommit, warning };
    // Until all servers have answered, the shown commit only gives way to a newer one.
    const shown = live.value.latestCommit;
    const isOlder = shown && (commitTimestamp(latestCommit) ?? 0) <= (commitTimestamp(shown) ?? 0);
    if (isOlder && latestCommit.hash !== shown.hash) return {};
    // And without the signed commit nobody can tell what the others are to it.
    return this.isSignedCommitKnown() ? { latestCommit, warning } : { latestCommit };
  }

  private async askAll(usable: readonly CloneUrlTracker[]): Promise<void> {
    const answers = usable.map(async (tracker) => {
      const headCommit = await this.askForRefs(tracker);
      if (this.isCancelled) return;
      this.tools.live.publish(this.chooseServer());
      if (headCommit !== undefined) await this.obtain(headCommit, tracker.url);
    });
    const all = Promise.all(answers).then(() => true);
    const isComplete = await Promise.race([all, this.hearEnough(answers).then(() => false)]);
    await this.settle();
    if (isComplete) return;
    await all;
    await this.settle();
  }

  /**
   * Completes when some servers keep everybody waiting, and the others suffice to tell how what is shown relates to
   * what was signed.
   */
  private async hearEnough(answers: readonly Promise<void>[]): Promise<void> {
    await pause(PATIENCE_MS);
    const judge = async (answer: Promise<void>) => {
      await answer;
      if (this.isFinished || this.offers.size === 0) throw new Error("nothing to compare");
      if (!this.isSignedCommitKnown()) await this.findSignedCommit();
      if (!this.isSignedCommitKnown()) throw new Error("the signed commit may be on a server that is late");
    };
    await Promise.any(answers.map(judge)).catch(() => Promise.allSettled(answers));
  }

  /** Concludes the cycle, and concludes it anew when another signed state becomes known later. */
  async settle(): Promise<void> {
    if (this.isCancelled) return;
    const { live, signed } = this.tools;
    const { currentState } = signed;
    if (!this.isSignedCommitKnown()) {
      this.isFinished = false;
      live.publish({ ...this.chooseServer(), ...this.chooseHead(), pulling: this.offers.size > 0 });
      await this.findSignedCommit();
    }
    if (this.isCancelled) return;
    if (currentState !== signed.currentState) return this.settle();
    this.isFinished = true;
    const head = this.chooseHead();
    this.planNextCycle(head.warning);
    const hasHead = this.offers.size > 0;
    live.publish({
      ...this.chooseServer(),
      ...head,
      loading: false,
      pulling: false,
      error: hasHead ? undefined : UNREACHABLE,
      lastCheckedAt: hasHead ? Math.floor(Date.now() / 1000) : live.value.lastCheckedAt,
    });
  }

  /** Gives the commit that the server has for the default branch. */
  private async askForRefs(tracker: CloneUrlTracker): Promise<string | undefined> {
    const { access } = this.tools;
    const { url } = tracker;
    try {
      if (isNonHttpCloneUrl(url)) {
        throw new GitFetchError(
          `URL uses a non-HTTP scheme and cannot be fetched by the browser: ${url}`,
          "not-http",
        );
      }
      const infoRefs = await access.fetchInfoRefs(url, this.abort.signal);
      if (this.isCancelled) return undefined;
      tracker.recordInfoRefsSuccess(infoRefs);
      return headOn(infoRefs, this.headRef);
    } catch (failure) {
      if (!this.isCancelled) recordFailure(tracker, failure);
      return undefined;
    }
  }

  /**
   * Reads a commit. Servers that name the same one are asked in turn: the next when the last has failed or takes
   * long.
   */
  private obtain(commitId: string, url: string): Promise<void> {
    const search = this.searches.get(commitId) ?? { end: new AbortController() };
    this.searches.set(commitId, search);
    const { signal } = search.end;
    if (!search.lastAttempt) linkAbortSignal(search.end, this.abort.signal);
    const attempt = async (earlier: Promise<void> | undefined) => {
      if (earlier) await Promise.race([earlier, pause(PATIENCE_MS)]);
      if (signal.aborted) return;
      const commit = await this.tools.readCommit(url, commitId, signal).catch(() => undefined);
      if (!commit || signal.aborted) return;
      search.end.abort();
      this.offers.set(commitId, { commit, url });
      this.tools.live.publish({ ...this.chooseHead(), loading: false, pulling: false });
    };
    search.lastAttempt = attempt(search.lastAttempt);
    return search.lastAttempt;
  }

  private chooseServer(): PoolStateChange {
    const { servers, live } = this.tools;
    return {
      winnerUrl: servers.selectBestUrl(live.value.winnerUrl),
      health: computeHealth(servers.getAll().map(({ status }) => status)),
    };
  }

  private isSignedCommitKnown(): boolean {
    const { signedHeadCommit } = this;
    return signedHeadCommit === undefined || this.offers.has(signedHeadCommit);
  }

  /** Servers that are ahead name another commit, but have the signed one too. */
  private async findSignedCommit(): Promise<void> {
    const commitId = this.signedHeadCommit;
    if (commitId === undefined) return;
    const found = await this.tools.findCommit(commitId, this.abort.signal);
    this.isSignedCommitMissing = found === "missing";
    if (typeof found === "object") this.offers.set(commitId, found);
  }

  /** Servers that don't have yet what was signed a moment ago are asked again soon. */
  private planNextCycle(warning: StateWarning | undefined): void {
    const { live, signed, refresh } = this.tools;
    const { servers, signed: signedRefs } = live.evidence;
    const isAhead = warning?.kind === "state-behind-git";
    const lags = (server: AnsweringServer) => signedRefs && !reflectsSignedRefs(server, signedRefs);
    const isWaiting = this.offers.size === 0 || servers.some(lags);
    if (signedRefs && isWaiting && !isAhead) signed.scheduleBackoffFetch(refresh);
    else signed.resetBackoff();
  }
}
