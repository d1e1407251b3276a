import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { filter, firstValueFrom, timeout, toArray } from "rxjs";
import { resilientRequest } from "./many-relays-subscription";

/**
 * All that one relay holds for the filters. Unless it said so itself in time, the answer is not complete, and then it
 * holds nothing: half an answer reads like a whole one.
 */
export async function queryRelayToCompletion(
  pool: RelayPool,
  relay: string,
  filters: Filter[],
  timeLimitMs: number,
): Promise<{ events: NostrEvent[]; complete: boolean }> {
  let finished = false;
  const answer = resilientRequest(pool, [relay], filters, {
    retryCount: 1,
    settle: false,
    onRelayEose: () => {
      finished = true;
    },
    onRelayError: () => {
      finished = false;
    },
  }).pipe(
    filter((item) => item !== "EOSE"),
    toArray(),
    timeout(timeLimitMs),
  );
  try {
    const events = await firstValueFrom(answer);
    return finished ? { events, complete: true } : { events: [], complete: false };
  } catch {
    return { events: [], complete: false };
  }
}
