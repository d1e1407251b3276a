import { concat, map, type Observable, of, switchMap, timer } from "rxjs";
import type { RelaySettlement } from "@/nostr/subscriptions/relay-settlement";

/**
 * Whether all has been told that relays know, and whether something may be missing: a relay failed, or there was none to
 * ask.
 */
export function toldBy(settlements: readonly RelaySettlement[]): { settled: boolean; partial: boolean } {
  const settled = settlements.every((settlement) => settlement.settled);
  const partial = settlements.some(
    ({ relayCount, failedRelayCount }) => failedRelayCount > 0 || (settled && relayCount === 0),
  );
  return { settled, partial };
}

const LONGEST_SILENCE_MS = 5_000;

/**
 * A relay that takes the question and never answers would keep everything that rests on it waiting for ever: after a
 * while it counts as failed, until it does answer.
 */
export function withoutEndlessWait(settlement$: Observable<RelaySettlement>): Observable<RelaySettlement> {
  return settlement$.pipe(
    switchMap((settlement) => {
      if (settlement.settled) return of(settlement);
      const { relayCount, failedRelayCount } = settlement;
      const givenUp = { settled: true, relayCount, failedRelayCount: Math.max(1, failedRelayCount) };
      return concat(of(settlement), timer(LONGEST_SILENCE_MS).pipe(map(() => givenUp)));
    }),
  );
}
