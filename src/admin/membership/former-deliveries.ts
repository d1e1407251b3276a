import { isEvent } from "applesauce-core/helpers/event";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { isRecord } from "@/lib/is-record";
import { without } from "@/lib/sets";
import { addPendingChange, type PendingChange } from "./pending-changes";

/** Of a version that judged differently what an announcement does: it was sent no further already. */
const UNCLEAR_KEY = "brambleport:maintainer-acceptance:v3";
/** Where earlier versions of the client kept the announcements that they brought to relays without the outbox. */
const STORAGE_KEYS = [UNCLEAR_KEY, "brambleport:maintainer-acceptance:v4"];

/** Takes over what an earlier version of the client left on the device, so that it arrives after the update as well. */
export function takeOverFormerDeliveries(): void {
  for (const key of STORAGE_KEYS) {
    try {
      const text = localStorage.getItem(key);
      if (text === null) continue;
      localStorage.removeItem(key);
      const jobs: unknown = JSON.parse(text);
      const changes = Array.isArray(jobs)
        ? jobs.flatMap((job) => changeOf(job, key === UNCLEAR_KEY) ?? [])
        : [];
      for (const change of changes.reverse()) addPendingChange(change); // of one announcement, the newest came first
    } catch (error) {
      console.warn(`Failed to take over ${key}:`, error);
    }
  }
}

function changeOf(job: unknown, isUnclear: boolean): PendingChange | undefined {
  if (!isRecord(job) || !isEvent(job.announcement) || typeof job.createdAt !== "number") return undefined;
  if (job.completedAt !== undefined) return undefined;
  if (isPrivateRepoAnnouncement(job.announcement)) return undefined; // the device keeps nothing of these
  const change = { announcement: job.announcement, signedAt: job.createdAt };
  // Nobody knew what it does, so it was sent no further.
  if (isUnclear || job.phase === "quarantined")
    return { ...change, isMistaken: isRecord(job.relayErrors) && "verification" in job.relayErrors };
  const delivered = textsOf(job.deliveredRelayUrls);
  const owedTo = without(textsOf(job.relayUrls), delivered);
  return owedTo.length > 0 ? { ...change, owedTo } : undefined;
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text) => typeof text === "string") : [];
