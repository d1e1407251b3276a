import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import { SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import {
  isValidSoftwareApplication,
  isValidSoftwareRelease,
  SoftwareApplication,
  SoftwareRelease,
} from "./software-records";

export function toSoftwareApplications(events: readonly NostrEvent[]): SoftwareApplication[] {
  return events.filter(isValidSoftwareApplication).map((event) => new SoftwareApplication(event));
}

/** Asks for the releases of each application by its own publisher; `limit` counts for each application. */
export function releaseFiltersForApplications(
  applications: readonly SoftwareApplication[],
  limit?: number,
): Filter[] {
  return applications.map(({ pubkey, appId }) => ({
    kinds: [SOFTWARE_RELEASE_KIND],
    authors: [pubkey],
    "#i": [appId],
    ...(limit !== undefined && { limit }),
  }));
}

/** The releases of these applications, the newest first. Nobody releases the application of somebody else. */
export function toSoftwareReleases(
  events: readonly NostrEvent[],
  applications: readonly SoftwareApplication[],
): SoftwareRelease[] {
  const publishers = new Map(applications.map(({ coordinate, pubkey }) => [coordinate, pubkey]));
  return events
    .filter(isValidSoftwareRelease)
    .map((event) => new SoftwareRelease(event))
    .filter((release) => publishers.get(release.applicationCoordinate) === release.pubkey)
    .sort(({ event: a }, { event: b }) => b.created_at - a.created_at || (a.id < b.id ? 1 : -1));
}
