import { isDoneWithin } from "@/lib/done-within";
import { PAGE_GOES_FIRST_MS, pageDrawn } from "@/lib/page-drawn";
import { isNonHttpCloneUrl } from "@/links/clone-url-text";
import { GitFetchError } from "../wire/git-errors";
import type { ServerAccess } from "../wire/server-access";
import type { AnsweringServer } from "./answering-servers";
import { type CloneUrlManager, type CloneUrlTracker, commitOn, isAnyReached } from "./clone-url-tracker";
import { reflectsSignedRefs } from "./compare-servers";
import type { LivePoolState, PoolStateChange } from "./live-pool-state";
import { recordFailure } from "./pool-reads";
import { type GitPoolState, isBeyondSigned } from "./pool-state";
import type { RepositoryStateTracker } from "./repository-state-tracker";

/** What a cycle works with: all of it outlives the cycle. */
interface FetchCycleTools {
  access: ServerAccess;
  servers: CloneUrlManager;
  signed: RepositoryStateTracker;
  live: LivePoolState;
  /** Completes once it is known which commit the default branch is at, as far as servers let it. */
  judgeHead: () => Promise<unknown>;
  /** Asks all servers anew. */
  refresh: () => void;
}

const UNREACHABLE = "Could not reach any clone URL";
/** After this long without an answer, those that others gave have to do. */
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

/** One round of asking every server for its refs. What follows from them is read from the refs themselves. */
export class FetchCycle {
  private readonly abort = new AbortController();
  isFinished = false;

  constructor(private readonly tools: FetchCycleTools) {}

  private get isCancelled(): boolean {
    return this.abort.signal.aborted;
  }

  cancel(): void {
    this.abort.abort();
  }

  /** Completes once the servers are being asked. */
  async start(): Promise<void> {
    const { servers, signed, live } = this.tools;
    const usable = servers.getUsable();
    if (usable.length === 0) {
      this.isFinished = true;
      live.publish({ loading: false, pulling: false, error: UNREACHABLE, health: "all-failed" });
      return;
    }
    const { authoritativeHead, lastCheckedAt, error } = live.value;
    // Another look at servers that are known to work goes unnoticed, unless there is news.
    if (lastCheckedAt === undefined || error !== undefined)
      live.publish({ loading: true, pulling: authoritativeHead !== undefined, error: undefined });
    // What was signed can be shown by itself, and each server lists its refs by the thousand.
    if (signed.currentState) await isDoneWithin(PAGE_GOES_FIRST_MS, pageDrawn());
    if (!this.isCancelled) this.askAll(usable);
  }

  private async askAll(usable: readonly CloneUrlTracker[]): Promise<void> {
    const answers = usable.map(async (tracker) => {
      await this.askForRefs(tracker);
      if (this.isCancelled) return;
      const { live } = this.tools;
      live.publish(this.chooseServer());
      if (this.isHeadServed() && !live.value.authoritativeHead?.isPending)
        live.publish({ loading: false, pulling: false });
    });
    const all = Promise.all(answers).then(() => true);
    const isComplete = await Promise.race([all, this.hearEnough(answers).then(() => false)]);
    await this.settle();
    if (isComplete) return;
    await all;
    await this.settle();
  }

  /** Completes when some servers keep everybody waiting, and another one has what the default branch stands for. */
  private async hearEnough(answers: readonly Promise<void>[]): Promise<void> {
    await pause(PATIENCE_MS);
    const judge = async (answer: Promise<void>) => {
      await answer;
      if (!this.isFinished) await this.tools.judgeHead();
      if (!this.isHeadServed()) throw new Error("its commit may be on a server that is late");
    };
    await Promise.any(answers.map(judge)).catch(() => Promise.allSettled(answers));
  }

  /** Whether a server says to have the commit that the default branch is at. */
  private isHeadServed(): boolean {
    const { servers, live } = this.tools;
    const { headRef, authoritativeHead: head } = live.value;
    if (headRef === undefined || !head || head.isSubstitute) return false;
    if (head.source === "git") return true;
    return servers.getAll().some(({ state }) => commitOn(state, headRef) === head.commitId);
  }

  /** Concludes the cycle, and concludes it anew when another signed state becomes known later. */
  async settle(): Promise<void> {
    if (this.isCancelled) return;
    const { live, signed, servers, judgeHead } = this.tools;
    const { currentState } = signed;
    this.isFinished = false;
    live.publish(this.chooseServer());
    const { authoritativeHead: head } = live.value;
    // A thing is missing only once it was looked for everywhere.
    if (!this.isHeadServed() && !head?.isLost) live.publish({ pulling: head !== undefined });
    await judgeHead();
    if (this.isCancelled) return;
    if (currentState !== signed.currentState) return this.settle();
    this.isFinished = true;
    this.planNextCycle();
    const isAnswered = isAnyReached(servers.getAll());
    live.publish({
      ...this.chooseServer(),
      loading: false,
      pulling: false,
      error: isAnswered ? undefined : UNREACHABLE,
      lastCheckedAt: isAnswered ? Math.floor(Date.now() / 1000) : live.value.lastCheckedAt,
    });
  }

  private async askForRefs(tracker: CloneUrlTracker): Promise<void> {
    const { url } = tracker;
    try {
      if (isNonHttpCloneUrl(url)) {
        throw new GitFetchError(
          `URL uses a non-HTTP scheme and cannot be fetched by the browser: ${url}`,
          "not-http",
        );
      }
      const infoRefs = await this.tools.access.fetchInfoRefs(url, this.abort.signal);
      if (!this.isCancelled) tracker.recordInfoRefsSuccess(infoRefs);
    } catch (failure) {
      if (!this.isCancelled) recordFailure(tracker, failure);
    }
  }

  private chooseServer(): PoolStateChange {
    const { servers, live } = this.tools;
    return {
      winnerUrl: servers.selectBestUrl(live.value.winnerUrl),
      health: computeHealth(servers.getAll().map(({ status }) => status)),
    };
  }

  /** Servers that don't have yet what was signed a moment ago are asked again soon. */
  private planNextCycle(): void {
    const { live, signed, refresh } = this.tools;
    const { servers, signed: signedRefs } = live.evidence;
    const lags = (server: AnsweringServer) => signedRefs && !reflectsSignedRefs(server, signedRefs);
    const isWaiting = servers.length === 0 || servers.some(lags);
    if (signedRefs && isWaiting && !isBeyondSigned(live.value.authoritativeHead))
      signed.scheduleBackoffFetch(refresh);
    else signed.resetBackoff();
  }
}
