// When enough relays have been read. The rules differ in which relays stand in for missing outbox relays.

export const PREFLIGHT_MIN_LOOKUP_RELAYS = 2;
export const PREFLIGHT_MIN_OUTBOX_RELAYS = 3;
export const PREFLIGHT_MIN_OUTBOX_SHARE = 0.5;

/** Whether the person's latest list is known, given where they publish; lookup relays back up a single outbox relay. */
export function hasPreflightQuorum(
  coveredOutboxes: number,
  outboxCount: number,
  coveredLookup: number,
): boolean {
  if (coveredOutboxes === 0) return false;
  if (coveredOutboxes === 1) return coveredLookup >= PREFLIGHT_MIN_LOOKUP_RELAYS;
  return (
    coveredOutboxes >= PREFLIGHT_MIN_OUTBOX_RELAYS ||
    coveredOutboxes / outboxCount >= PREFLIGHT_MIN_OUTBOX_SHARE
  );
}

/** Two thirds of the relays, and never more than three. */
export function meetsRelayQuorum(covered: number, total: number): boolean {
  return total > 0 && covered >= Math.max(1, Math.min(3, Math.ceil((2 * total) / 3)));
}

/** For a repository, each of whose relays is sent every version. */
export function isMost(covered: number, total: number): boolean {
  return covered > total / 2;
}

/** For software: without outbox relays the fallbacks must have a quorum of their own. */
export function hasPublicationQuorum(
  coveredOutboxes: number,
  outboxCount: number,
  coveredFallbacks: number,
  fallbackCount: number,
  coveredDistribution: number,
): boolean {
  return outboxCount === 0
    ? meetsRelayQuorum(coveredFallbacks, fallbackCount)
    : hasPreflightQuorum(coveredOutboxes, outboxCount, coveredDistribution);
}

/** A rule for what is sent to a person's outbox relays and to the fallbacks. */
export type WriterQuorum = (
  coveredOutboxes: number,
  outboxCount: number,
  coveredFallbacks: number,
  fallbackCount: number,
) => boolean;

/** For what the app itself keeps for a person: the fallbacks are the backup in every case. */
export function canReadNotificationState(
  coveredOutboxes: number,
  outboxCount: number,
  coveredFallbacks: number,
  fallbackCount: number,
): boolean {
  return hasPublicationQuorum(
    coveredOutboxes,
    outboxCount,
    coveredFallbacks,
    fallbackCount,
    coveredFallbacks,
  );
}

/** Stricter, since a second key would cut the devices off from each other: all outbox relays, of many all but one. */
export function canCreateNotificationKey(
  coveredOutboxes: number,
  outboxCount: number,
  coveredFallbacks: number,
  fallbackCount: number,
): boolean {
  const needed = outboxCount >= 3 ? outboxCount - 1 : outboxCount;
  if (outboxCount === 0 || coveredOutboxes < needed) return false;
  return fallbackCount === 0 || meetsRelayQuorum(coveredFallbacks, fallbackCount);
}
