import type { NostrEvent } from "nostr-tools/pure";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { classifyPublishFailure } from "@/nostr/outbox/publish-failure";
import type { RelayAck } from "@/nostr/outbox/publish-to-each-relay";

/**
 * A maintainer's signed announcement on its way. A closed page must not lose it, and until it has arrived everywhere
 * another change of the members could undo it unseen. Stored as JSON; times in milliseconds since the epoch.
 */
export interface MaintainerAnnouncementDeliveryJob {
  readonly key: string;
  readonly accountPubkey: string;
  /** The maintainer whose copy of the repository was open. */
  readonly invitationAnchor: string;
  readonly dTag: string;
  readonly announcement: NostrEvent;
  /** Git servers that must come to serve the signed branches: those of a new maintainer. */
  readonly cloneUrls: readonly string[];
  readonly relayUrls: readonly string[];
  readonly confirmationRelayUrls: readonly string[];
  readonly deliveredRelayUrls: readonly string[];
  readonly syncedCloneUrls: readonly string[];
  /** The last word of each relay that refused, and what else went wrong, by name. */
  readonly relayErrors: Readonly<Record<string, string>>;
  /** Attempts in a row that left out a relay. */
  readonly deliveryAttempt: number;
  readonly nextDeliveryRetryAt?: number | undefined;
  /** A relay has sent the announcement back. */
  readonly broadcastReceived: boolean;
  /** When the change was seen to have the effect that was meant. */
  readonly initialVerificationAt?: number | undefined;
  readonly initialVerificationRelayUrl?: string | undefined;
  /** Nobody will look for the effect any more: the page that signed the change was closed, or gave up. */
  readonly isLeftAlone?: boolean | undefined;
  readonly phase: DeliveryPhase;
  /** The branches and tags that the clone URLs must come to serve. */
  readonly stateRefs: readonly SignedRefName[];
  readonly knownHeadCommit?: string | undefined;
  /** In Unix seconds. */
  readonly stateCreatedAt?: number | undefined;
  readonly completedAt?: number | undefined;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** "quarantined" is final: nobody knows what the announcement does, so it is sent no further. */
export type DeliveryPhase = "quarantined" | "publishing" | "delivery-error" | "syncing" | "synced";

export interface SignedRefName {
  readonly name: string;
  readonly commitId: string;
}

export const DELIVERY_JOB_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;
export const COMPLETED_JOB_RETENTION_MS = 60_000;
/** By then the page that signed a change has seen its effect, or never will. */
export const VERIFICATION_LIMIT_MS = 30_000;
/** Some half a minute. */
const ATTEMPTS_WAITED_FOR = 3;
const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 300_000;

export function deliveryJobKey(accountPubkey: string, invitationAnchor: string, dTag: string): string {
  return `${accountPubkey}:${invitationAnchor}:${dTag}`;
}

export function isDeliveryJobExpired({ createdAt }: { createdAt: number }, now = Date.now()): boolean {
  return now - createdAt >= DELIVERY_JOB_MAX_AGE_MS;
}

/**
 * Whether another change of the members has to wait for it. Git servers that still lack a new maintainer's copy are no
 * reason: some only get it with the next push. Nor are relays that several attempts didn't reach: they may be gone for
 * good, and get the next announcement in place of this one.
 */
export function isDeliveryOpen(job: MaintainerAnnouncementDeliveryJob | undefined): boolean {
  if (!job || job.completedAt !== undefined || isDeliveryJobExpired(job)) return false;
  if (job.phase === "quarantined") return true;
  const isTriedEnough = job.deliveredRelayUrls.length > 0 && job.deliveryAttempt >= ATTEMPTS_WAITED_FOR;
  return !isKnown(job) || !(isTriedEnough || isTakenWhereAwaited(job));
}

export function undeliveredRelays(job: MaintainerAnnouncementDeliveryJob): string[] {
  return job.relayUrls.filter((url) => !job.deliveredRelayUrls.includes(url));
}

/** A relay that refuses for good (it wants to be paid, say) is not waited for: that would take the whole week. */
function isTakenWhereAwaited(job: MaintainerAnnouncementDeliveryJob): boolean {
  const isAwaited = (url: string) => classifyPublishFailure(job.relayErrors[url] ?? "").kind !== "permanent";
  return !undeliveredRelays(job).some(isAwaited);
}

/** A relay has sent it back, and its effect was checked as far as it will be. */
function isKnown(job: MaintainerAnnouncementDeliveryJob): boolean {
  return job.broadcastReceived && (job.initialVerificationAt !== undefined || job.isLeftAlone === true);
}

export function isDelivered(job: MaintainerAnnouncementDeliveryJob): boolean {
  const isSynced = job.cloneUrls.every((url) => job.syncedCloneUrls.includes(url));
  return isKnown(job) && isTakenWhereAwaited(job) && isSynced;
}

type Changes = Partial<MaintainerAnnouncementDeliveryJob>;

/** What the relays' answers change about the job, and when those that refused are asked again. */
export function deliveryResultChanges(
  job: MaintainerAnnouncementDeliveryJob,
  results: readonly RelayAck[],
  now = Date.now(),
): Changes {
  const delivered = new Set(job.deliveredRelayUrls);
  const errors = new Map(Object.entries(job.relayErrors));
  for (const { relayUrl, ok, message } of results) {
    if (ok) {
      delivered.add(relayUrl);
      errors.delete(relayUrl);
    } else errors.set(relayUrl, message);
  }
  const isComplete = job.relayUrls.every((url) => delivered.has(url));
  const deliveryAttempt = isComplete || results.length === 0 ? 0 : job.deliveryAttempt + 1;
  const delay = Math.min(FIRST_RETRY_MS * 2 ** Math.max(0, deliveryAttempt - 1), LONGEST_RETRY_MS);
  return {
    deliveredRelayUrls: [...delivered],
    relayErrors: Object.fromEntries(errors),
    deliveryAttempt,
    nextDeliveryRetryAt: isComplete ? undefined : now + delay,
    phase: job.phase === "synced" ? "synced" : delivered.size > 0 ? "syncing" : "delivery-error",
  };
}

/** Whether a git server has every signed branch and tag where the signature says. */
export function cloneUrlMatchesStateRefs(
  server: Pick<CloneUrlState, "status" | "infoRefs" | "refCommits"> | undefined,
  stateRefs: readonly SignedRefName[],
): boolean {
  if (server?.status !== "ok" || !server.infoRefs) return false;
  const { refs } = server.infoRefs;
  // Some programs sign the tag object, others the commit that it tags.
  return stateRefs.every(
    ({ name, commitId }) => server.refCommits.get(name) === commitId || refs.get(name) === commitId,
  );
}
