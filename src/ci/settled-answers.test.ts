/*
 * Checks on a fake clock that silence is turned into a settled but partial answer, and that a late
 * real answer replaces it.
 */
import { Subject } from "rxjs";
import { expect, test, vi } from "vitest";
import type { RelaySettlement } from "@/nostr/subscriptions/relay-settlement";
import { toldBy, withoutEndlessWait } from "./settled-answers";

test("a relay that never answers leaves the picture incomplete, and the wait ends", () => {
  vi.useFakeTimers();
  const settlement$ = new Subject<RelaySettlement>();
  const told: object[] = [];
  withoutEndlessWait(settlement$).subscribe((settlement) => told.push(toldBy([settlement])));
  settlement$.next({ settled: false, relayCount: 3, failedRelayCount: 0 });
  // Exactly the longest silence allowed. Giving up counts at least one failed relay, so 0 becomes
  // 1 and the picture turns partial.
  vi.advanceTimersByTime(5000);
  settlement$.next({ settled: true, relayCount: 3, failedRelayCount: 0 }); // it was only slow
  expect(told).toEqual([
    { settled: false, partial: false },
    { settled: true, partial: true },
    { settled: true, partial: false },
  ]);
  vi.useRealTimers();
});
