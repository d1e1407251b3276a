/*
 * Holds the delivery jobs in memory, copies those that aren't private to localStorage and feeds
 * them to React components. Storage is read on first use. A change goes into the map first, then
 * the jobs that other windows stored are merged in, the result is written back and the listeners
 * are told. Where two windows hold the same job, the later updatedAt wins.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { useSyncExternalStore } from "react";
import { isPrivateEvent } from "@/device/private-repository-registry";
import {
  deliveryJobKey,
  isDelivered,
  isDeliveryJobExpired,
  type MaintainerAnnouncementDeliveryJob,
} from "./delivery-job";

type Job = MaintainerAnnouncementDeliveryJob;

const STORAGE_KEY = "brambleport:maintainer-acceptance:v4";
/** Of an earlier version, which judged differently what an announcement does. Never written. */
const FORMER_STORAGE_KEY = "brambleport:maintainer-acceptance:v3";
const FORMER_JOB_NOTE =
  "Automatic delivery is paused until this signed announcement is revalidated against the stabilized membership model.";

/**
 * Counted from the most recently updated; older jobs live on in memory until the page closes.
 */
const JOBS_STORED = 20;

/** The announcements on their way, in memory and, unless they are private, on the device. */
class DeliveryJobStore {
  private readonly jobs = new Map<string, Job>();
  /** Replaced on every change only. */
  private sorted: readonly Job[] = [];
  private readonly listeners = new Set<() => void>();
  private isLoaded = false;
  /** When this window removed a job: other windows may still write it. */
  private readonly removedAt = new Map<string, number>();
  /** Announcements of private repositories: nothing of them is ever stored. */
  private readonly privateKeys = new Set<string>();

  get(key: string): Job | undefined {
    this.load();
    return this.jobs.get(key);
  }

  /**
   * An arrow property, so that it can be handed to useSyncExternalStore without its object. It
   * must return the same array until something changes, or React would render without end.
   */
  readonly list = (): readonly Job[] => {
    this.load();
    return this.sorted;
  };

  readonly subscribe = (listener: () => void): (() => void) => {
    this.load();
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  add(job: Job): void {
    this.load();
    // Has to precede changed(), which would otherwise write the private job to the device.
    if (isPrivateEvent(job.announcement)) this.privateKeys.add(job.key);
    this.jobs.set(job.key, job);
    this.changed();
  }

  /** A quarantined job stays as it is. */
  update(key: string, changes: Partial<Job>): Job | undefined {
    const job = this.get(key);
    if (!job || job.phase === "quarantined") return job;
    // A new object tells components that the job changed. The time comes last, so it overrides one
    // in the changes; merging between windows depends on it.
    const updated = { ...job, ...changes, updatedAt: Date.now() };
    this.jobs.set(key, updated);
    this.changed();
    return updated;
  }

  remove(key: string): void {
    this.load();
    if (!this.jobs.delete(key)) return;
    // Must be noted before changed(), which first merges a storage that still holds the job. With
    // a removal at 5000, the stored copy from 4000 stays out, but another window's update at 6000
    // brings the job back.
    this.removedAt.set(key, Date.now());
    this.privateKeys.delete(key);
    this.changed();
  }

  /** Nothing of a private repository outlives the session that could read it. */
  forgetPrivate(accountPubkey: string): void {
    // remove() deletes from this set during the loop, which a JavaScript Set allows.
    for (const key of this.privateKeys)
      if (this.jobs.get(key)?.accountPubkey === accountPubkey) this.remove(key);
  }

  /**
   * Needs no load(): keys get in only through add(), never from storage.
   */
  isPrivate(key: string): boolean {
    return this.privateKeys.has(key);
  }

  private load(): void {
    if (this.isLoaded) return;
    // Set before reading, so the listener below is registered just once.
    this.isLoaded = true;
    // Read before the current jobs, so that one stored under the current key replaces its former
    // namesake. The retry time is dropped, since a quarantined job is not sent.
    for (const job of readStoredJobs(FORMER_STORAGE_KEY)) {
      const { nextDeliveryRetryAt, ...former } = job;
      const relayErrors = { ...job.relayErrors, quarantined: FORMER_JOB_NOTE };
      if (!this.jobs.has(job.key)) this.jobs.set(job.key, { ...former, phase: "quarantined", relayErrors });
    }
    for (const job of readStoredJobs(STORAGE_KEY)) this.jobs.set(job.key, job);
    this.sort();
    globalThis.addEventListener?.("storage", ({ key }) => {
      // The key is null when the whole storage was cleared. Jobs in memory survive that.
      if (key !== STORAGE_KEY && key !== null) return;
      this.takeOverStored();
      this.tell();
    });
  }

  /** Other windows work on jobs of their own, and on the same ones. */
  private takeOverStored(): void {
    // Only adds or replaces. A job absent from storage is kept, as it may be private or beyond the
    // number stored.
    for (const stored of readStoredJobs(STORAGE_KEY)) {
      const known = this.jobs.get(stored.key);
      // An equal time keeps this window's copy. For a job neither known nor removed here, the
      // comparison is with 0, so it is taken.
      const isNewer = stored.updatedAt > (known?.updatedAt ?? this.removedAt.get(stored.key) ?? 0);
      if (isNewer && known?.phase !== "quarantined") this.jobs.set(stored.key, stored);
    }
    this.sort();
  }

  private changed(): void {
    // Without this merge, the write below would erase jobs that another window stored and this one
    // hasn't seen.
    this.takeOverStored();
    // Private jobs are left out before the cut, so they take up none of the 20 places.
    const stored = this.sorted.filter(({ key }) => !this.privateKeys.has(key)).slice(0, JOBS_STORED);
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(stored));
    } catch {
      // The jobs go on for as long as the page is open.
    }
    this.tell();
  }

  private sort(): void {
    // Builds a new array each time; that is how useSyncExternalStore notices a change.
    this.sorted = [...this.jobs.values()].sort((a, b) => b.updatedAt - a.updatedAt);
  }

  private tell(): void {
    for (const listener of this.listeners) listener();
  }
}

function readStoredJobs(storageKey: string): Job[] {
  try {
    const text = localStorage.getItem(storageKey);
    if (text === null) return [];
    const stored: unknown = parseOrRemove(storageKey, text);
    if (!Array.isArray(stored)) return [];
    // Each record is judged by itself, so a broken or expired one doesn't cost the others.
    return stored.flatMap((record: unknown) => (isDeliveryJob(record) ? withDefaults(record) : []));
  } catch {
    return []; // storage is blocked
  }
}

function parseOrRemove(storageKey: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    localStorage.removeItem(storageKey);
    return undefined;
  }
}

type StoredJob = Omit<Job, "confirmationRelayUrls" | "syncedCloneUrls"> & Partial<Job>;

/**
 * Returns a list of one, or an empty one for an expired job, to fit the flatMap of the caller.
 */
function withDefaults(job: StoredJob): Job[] {
  if (isDeliveryJobExpired(job)) return [];
  return [
    {
      ...job,
      confirmationRelayUrls: job.confirmationRelayUrls ?? [],
      syncedCloneUrls: job.syncedCloneUrls ?? [],
    },
  ];
}

const PHASES: ReadonlySet<unknown> = new Set([
  "quarantined",
  "publishing",
  "delivery-error",
  "syncing",
  "synced",
]);

/**
 * A field that becomes mandatory in a job must be tested here, or get a default in withDefaults;
 * otherwise older records would pass without it.
 */
function isDeliveryJob(value: unknown): value is StoredJob {
  if (typeof value !== "object" || value === null) return false;
  const field = (name: string): unknown => Reflect.get(value, name);
  const all = (names: readonly string[], test: (value: unknown) => boolean) =>
    names.every((name) => test(field(name)));
  const isText = (value: unknown) => typeof value === "string";
  const isNumber = (value: unknown) => typeof value === "number";
  const isObject = (value: unknown) => typeof value === "object" && value !== null;
  const orAbsent = (test: (value: unknown) => boolean) => (value: unknown) =>
    value === undefined || test(value);
  return (
    all(["key", "accountPubkey", "invitationAnchor", "dTag"], isText) &&
    all(["announcement", "relayErrors"], isObject) &&
    all(["cloneUrls", "relayUrls", "deliveredRelayUrls", "stateRefs"], Array.isArray) &&
    all(["confirmationRelayUrls", "syncedCloneUrls"], orAbsent(Array.isArray)) &&
    all(["deliveryAttempt", "createdAt", "updatedAt"], isNumber) &&
    all(["initialVerificationAt"], orAbsent(isNumber)) &&
    all(["initialVerificationRelayUrl"], orAbsent(isText)) &&
    typeof field("broadcastReceived") === "boolean" &&
    PHASES.has(field("phase"))
  );
}

export const deliveryJobs = new DeliveryJobStore();

export function markAnnouncementBroadcastReceived(key: string, event: Pick<NostrEvent, "id">): void {
  const job = deliveryJobs.get(key);
  // The subscription also brings other versions of the announcement, so the id must match. Testing
  // the flag first avoids a write for each relay that sends it.
  if (job && !job.broadcastReceived && job.announcement.id === event.id)
    deliveryJobs.update(key, { broadcastReceived: true });
}

export function markCloneUrlSynced(key: string, cloneUrl: string): void {
  const job = deliveryJobs.get(key);
  if (!job?.cloneUrls.includes(cloneUrl) || job.syncedCloneUrls.includes(cloneUrl)) return;
  // The first server to catch up already sets the phase to "synced"; whether all have is judged by
  // isDelivered from the two lists.
  deliveryJobs.update(key, { syncedCloneUrls: [...job.syncedCloneUrls, cloneUrl], phase: "synced" });
}

export function completeDeliveryJobIfDone(key: string): void {
  const job = deliveryJobs.get(key);
  // Keeps the first completion time, from which the removal of the job is counted, and makes
  // repeated calls harmless.
  if (job && job.completedAt === undefined && isDelivered(job))
    deliveryJobs.update(key, { completedAt: Date.now() });
}

/** Newest first. */
export function useDeliveryJobs(): readonly Job[] {
  return useSyncExternalStore(deliveryJobs.subscribe, deliveryJobs.list);
}

export function useDeliveryJob(
  accountPubkey: string | undefined,
  invitationAnchor: string,
  dTag: string,
): Job | undefined {
  // A job stays the same object until it changes, so updates to other jobs don't render this
  // component again.
  return useSyncExternalStore(deliveryJobs.subscribe, () =>
    accountPubkey === undefined
      ? undefined
      : deliveryJobs.get(deliveryJobKey(accountPubkey, invitationAnchor, dTag)),
  );
}
