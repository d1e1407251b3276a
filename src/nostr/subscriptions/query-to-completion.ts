import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { Relay, RelayPool } from "applesauce-relay";
import {
  combineLatest,
  distinctUntilChanged,
  firstValueFrom,
  map,
  type Observable,
  race,
  switchMap,
  timer,
  toArray,
} from "rxjs";
import { LONGEST_AUTHENTICATION_MS, watchAuthentication } from "../relay-authentication";
import { resilientRequest } from "./many-relays-subscription";
import { type Refusal, RelayProgress } from "./relay-progress";

/**
 * All that one relay holds for the filters. Unless it said so itself in time, the answer is not complete, and then it
 * holds nothing: half an answer reads like a whole one.
 */
export async function queryRelayToCompletion(
  pool: RelayPool,
  relay: string,
  filters: Filter[],
  timeLimitMs: number,
): Promise<{ events: NostrEvent[]; complete: boolean; refusal?: Refusal }> {
  const progress = new RelayProgress();
  const answer = resilientRequest(pool, [relay], filters, { retryCount: 1, progress }).pipe(toArray());
  try {
    const events = await firstValueFrom(race(answer, tooLate(pool.relay(relay), timeLimitMs)));
    if (progress.isUpToDate(relay)) return { events, complete: true };
    const told = progress.get(relay);
    return { events: [], complete: false, ...(told?.state === "refused" && { refusal: told.refusal }) };
  } catch {
    return { events: [], complete: false };
  }
}

/** Fails when the time is over. While a person is asked to sign in to the relay, they have theirs. */
function tooLate(relay: Relay, timeLimitMs: number): Observable<never> {
  return combineLatest([relay.challenge$, watchAuthentication(relay)]).pipe(
    map(([challenge, state]) => challenge !== null && state === "pending"),
    distinctUntilChanged(),
    switchMap((isSigning) => timer(isSigning ? LONGEST_AUTHENTICATION_MS : timeLimitMs)),
    map(() => {
      throw new Error(`${relay.url} did not answer in time`);
    }),
  );
}
