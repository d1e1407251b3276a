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
