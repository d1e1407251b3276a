/*
 * Runs one invisible component for each delivery job, which sends it, retries, watches for its
 * return and removes it in the end. The effects don't call each other: each reads the job, changes
 * it through the store, and the render that follows sets the next timer or subscription. Git
 * servers are watched only after a relay has taken the announcement.
 */
import { useEffect, useEffectEvent, useMemo } from "react";
import { repoCoordinate } from "@/events/coordinates";
import { usePoolState, useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { isNewerEvent } from "@/lib/newest-first";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { useStoredEventByAddress } from "@/nostr/use-event";
import { toast } from "@/ui/feedback/toast-store";
import { deliverAnnouncementNow } from "./deliver-announcement";
import {
  COMPLETED_JOB_RETENTION_MS,
  cloneUrlMatchesStateRefs,
  DELIVERY_JOB_MAX_AGE_MS,
  isDeliveryJobExpired,
  type MaintainerAnnouncementDeliveryJob,
  undeliveredRelays,
  VERIFICATION_LIMIT_MS,
} from "./delivery-job";
import {
  completeDeliveryJobIfDone,
  deliveryJobs,
  markAnnouncementBroadcastReceived,
  markCloneUrlSynced,
  useDeliveryJobs,
} from "./delivery-job-store";
import { keepsRoles } from "./kept-roles";

/** Brings signed announcements to their relays, whatever page is open. */
export function AnnouncementDeliveryRunners() {
  const reader = useActivePubkey();
  return useDeliveryJobs().map((job) => {
    // The relays of a private repository would refuse anybody else, and hear who asked.
    const mayRun = !deliveryJobs.isPrivate(job.key) || job.accountPubkey === reader;
    return mayRun && <AnnouncementDeliveryRunner key={job.key} job={job} />;
  });
}

function AnnouncementDeliveryRunner({ job }: { job: MaintainerAnnouncementDeliveryJob }) {
  // Quarantined jobs are neither sent nor watched, but the two removal timers below still apply to
  // them.
  const isActive = job.phase !== "quarantined";
  useAt(job.createdAt + DELIVERY_JOB_MAX_AGE_MS, () => deliveryJobs.remove(job.key));
  // Without a completion time this is undefined and sets no timer. Otherwise the job stays for
  // another 60 seconds.
  useAt(job.completedAt && job.completedAt + COMPLETED_JOB_RETENTION_MS, () => deliveryJobs.remove(job.key));

  const isIncomplete = isActive && undeliveredRelays(job).length > 0;
  // A job without a retry time is sent at once. After a failed attempt the store holds a new time,
  // which restarts the timer: 5 seconds after the first failure, 10 after the second, and at most
  // 300.
  useAt(isIncomplete ? (job.nextDeliveryRetryAt ?? 0) : undefined, () => {
    void deliverAnnouncementNow(job.key);
  });
  useBroadcastWatch(job, isActive);
  // Has no dependencies on purpose of checking after every render, as any change of the job may
  // complete it. The completion time is set only once, so this doesn't loop.
  useEffect(() => {
    if (isActive) completeDeliveryJobIfDone(job.key);
  });
  const isAttended = isActive && job.initialVerificationAt === undefined && !job.isLeftAlone;
  // After 30 seconds without a verified effect, the job no longer needs one to count as delivered.
  // If the page is opened later than that, this happens at once.
  useAt(isAttended ? job.createdAt + VERIFICATION_LIMIT_MS : undefined, () => {
    deliveryJobs.update(job.key, { isLeftAlone: true });
  });
  useReplacementWatch(job, isActive);

  const hasArrived = job.deliveredRelayUrls.length > 0;
  const isWatched = isActive && job.cloneUrls.length > 0 && hasArrived && !isDeliveryJobExpired(job);
  return isWatched && <CloneUrlWatch job={job} />;
}

/** Runs at the time given, in milliseconds since the epoch, or at once when that has passed. */
function useAt(time: number | undefined, run: () => void): void {
  // Lets the timer call the latest callback although the effect depends on the time alone; a
  // render with the same time doesn't restart it.
  const act = useEffectEvent(run);
  useEffect(() => {
    if (time === undefined) return;
    // Browsers fire at once when a delay exceeds 2147483647 ms. The longest one here, seven days,
    // is 604800000.
    const timer = setTimeout(act, Math.max(0, time - Date.now()));
    return () => clearTimeout(timer);
  }, [time]);
}

/** The announcement counts as known once a relay sends it to whoever asks; a newer one may come from another device. */
function useBroadcastWatch(job: MaintainerAnnouncementDeliveryJob, isActive: boolean): void {
  const { key, accountPubkey, dTag, announcement } = job;
  // Compared as text, so that a new array with the same relays doesn't open the subscription
  // again.
  const relays = job.relayUrls.join("\n");
  useEffect(() => {
    if (!isActive || relays === "") return;
    // Asks by author and identifier, not by event id, so that a newer version arrives as well.
    const filter = { kinds: [announcement.kind], authors: [accountPubkey], "#d": [dTag] };
    const events = resilientSubscription(relayPool, relays.split("\n"), [filter]).subscribe((event) => {
      if (event === "EOSE") return;
      // Puts a newer version where useReplacementWatch finds it, whereas marking ignores any event
      // but the job's own.
      eventStore.add(event);
      markAnnouncementBroadcastReceived(key, event);
    });
    return () => events.unsubscribe();
  }, [isActive, relays, key, accountPubkey, dTag, announcement.kind]);
}

/** No relay takes an announcement that was replaced or deleted since: its delivery would never end. */
function useReplacementWatch(job: MaintainerAnnouncementDeliveryJob, isActive: boolean): void {
  const { key, accountPubkey, dTag, announcement } = job;
  const current = useStoredEventByAddress({
    kind: announcement.kind,
    pubkey: accountPubkey,
    identifier: dTag,
  });
  useEffect(() => {
    const isReplaced = current !== undefined && isNewerEvent(current, announcement);
    if (!isActive || !(isReplaced || deletionTombstones.check(announcement))) return;
    // Both a replacement and a deletion end the job; only a replacement that lost the roles is
    // worth a message.
    deliveryJobs.remove(key);
    if (!isReplaced || keepsRoles(announcement, current)) return;
    toast({
      variant: "destructive",
      duration: Number.POSITIVE_INFINITY,
      title: `Your change to the maintainers of ${dTag} was undone`,
      description:
        "A newer version of your announcement, saved elsewhere, doesn’t contain it. Check the maintainers in the repository’s settings.",
    });
  }, [isActive, current, announcement, key, dTag]);
}

/** Waits until the new maintainer's git servers serve what the repository's state names. */
function CloneUrlWatch({ job }: { job: MaintainerAnnouncementDeliveryJob }) {
  const { key, cloneUrls, syncedCloneUrls, stateRefs, stateCreatedAt } = job;
  // Keeps the same array while the job's lists are unchanged, so the effect that depends on it
  // doesn't run for other updates of the job.
  const waitedFor = useMemo(
    () => cloneUrls.filter((url) => !syncedCloneUrls.includes(url)),
    [cloneUrls, syncedCloneUrls],
  );
  const git = useRepositoryGitPool(waitedFor, {
    repository: repoCoordinate(job.accountPubkey, job.dTag),
    private: deliveryJobs.isPrivate(key),
    expectRepositoryProvisioning: true,
  });
  const { pool } = git;
  useEffect(() => {
    // The refs can be seeded only along with the time of their state event.
    if (stateCreatedAt !== undefined) pool?.seedStateEvent({ refs: stateRefs, createdAt: stateCreatedAt });
  }, [pool, stateRefs, stateCreatedAt]);
  // Does nothing when it starts; its cleanup withdraws the expectation from the pool when the pool
  // changes or the watch ends.
  useEffect(() => () => pool?.setRepositoryProvisioningExpected(false), [pool]);
  const { urls } = usePoolState(git);
  // Marking a server shortens waitedFor through the store, so the next render no longer asks about
  // it.
  useEffect(() => {
    for (const url of waitedFor)
      if (cloneUrlMatchesStateRefs(urls.get(url), stateRefs)) markCloneUrlSynced(key, url);
  }, [waitedFor, urls, stateRefs, key]);
  // Shows nothing. Being a component lets its hooks run only while the job is watched.
  return null;
}
