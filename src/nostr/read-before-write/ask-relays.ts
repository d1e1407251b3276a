import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { type ClientRelayPool, relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";
import { RelayProgress } from "../subscriptions/relay-progress";

export interface RelayAnswers {
  readonly events: readonly NostrEvent[];
  /** The relays that told all they have, by addresses in normal form. */
  readonly toldBy: ReadonlySet<string>;
  /** Why that isn't enough, if it isn't: the time was over, no relay was left to wait for, or asking failed. */
  readonly problem?: "late" | "ended" | Error | undefined;
}

interface AskOptions {
  /** In milliseconds, by the clock. */
  readonly deadline: number;
  readonly retryCount: number;
  /** Also what relays give only when they are asked for older events. */
  readonly allPages?: boolean;
  readonly isEnough: (toldBy: ReadonlySet<string>) => boolean;
  readonly pool?: ClientRelayPool;
}

/** Asks once what nobody follows, such as whether a name is taken, until enough relays have told all they have. */
export function askRelays(
  relays: readonly string[],
  filters: Filter[],
  { deadline, retryCount, allPages = false, isEnough, pool = relayPool }: AskOptions,
): Promise<RelayAnswers> {
  return new Promise((resolve) => {
    const events = new Map<string, NostrEvent>();
    const progress = new RelayProgress();
    const toldBy = () => new Set([...progress.relays.keys()].filter(progress.isUpToDate));
    const watching = progress.changes$.subscribe(() => {
      const told = toldBy();
      if (told.size > 0 && isEnough(told)) end();
    });
    const end = (problem?: RelayAnswers["problem"]) => {
      clearTimeout(timer);
      watching.unsubscribe();
      // Not in the turn in which the request is made: it may end before there is anything to unsubscribe.
      queueMicrotask(() => request.unsubscribe());
      resolve({ events: [...events.values()], toldBy: toldBy(), problem });
    };
    const timer = setTimeout(() => end("late"), Math.max(0, deadline - Date.now()));
    const asked = uniqueWebSocketRelayUrls(relays);
    pool.connectNow(asked);
    const request = resilientRequest(pool, asked, filters, {
      retryCount,
      progress,
      paginate: allPages && "all",
    }).subscribe({
      next: (event) => events.set(event.id, event),
      error: (error: unknown) => end(error instanceof Error ? error : new Error(String(error))),
      complete: () => end("ended"),
    });
  });
}
