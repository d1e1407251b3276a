/*
 * Sends a job's announcement to the relays that still lack it and writes their answers back to the
 * job store. The job is read once before sending and again afterwards, because it may be removed,
 * replaced or updated while the relays answer.
 */
import { SharedWork } from "@/lib/shared-work";
import { publishAnnouncementToRelay, type RelayAck } from "@/nostr/outbox/publish-to-each-relay";
import {
  deliveryResultChanges,
  type MaintainerAnnouncementDeliveryJob,
  undeliveredRelays,
} from "./delivery-job";
import { deliveryJobs } from "./delivery-job-store";

/**
 * Starting an attempt clears the retry time, which the runner takes as due at once, so it calls
 * again while the first attempt is still under way. Joining by key keeps that from sending twice.
 */
const attempts = new SharedWork<void>();

/** Sends the announcement to every relay that lacks it; one attempt at a time for each job. */
export function deliverAnnouncementNow(key: string): Promise<void> {
  return attempts.join(key, () => deliverAnnouncement(key));
}

async function deliverAnnouncement(key: string): Promise<void> {
  const job = deliveryJobs.get(key);
  if (!job || job.phase === "quarantined") return;
  // A retry must not set the phase back: a job that one relay already took stays "syncing" and
  // doesn't return to "publishing".
  const hasBegun = job.deliveredRelayUrls.length > 0 || job.phase === "synced";
  deliveryJobs.update(key, {
    phase: hasBegun ? job.phase : "publishing",
    relayErrors: {},
    nextDeliveryRetryAt: undefined,
  });
  const results = await Promise.all(
    undeliveredRelays(job).map((relay) => publishAnnouncementToRelay(job.announcement, relay)),
  );
  // Passes the id of the announcement that was sent, not of the one the job holds by now.
  recordDeliveryResults(key, job.announcement.id, results);
}

/** Answers to an announcement that was replaced meanwhile don't count. */
export function recordDeliveryResults(
  key: string,
  announcementId: string,
  results: readonly RelayAck[],
): MaintainerAnnouncementDeliveryJob | undefined {
  const job = deliveryJobs.get(key);
  if (job?.announcement.id !== announcementId) return job;
  return deliveryJobs.update(key, deliveryResultChanges(job, results));
}
