import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import { SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import { isDatedAhead } from "@/lib/newest-first";
import {
  isValidSoftwareApplication,
  isValidSoftwareAsset,
  isValidSoftwareRelease,
  SoftwareApplication,
  SoftwareAsset,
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

/**
 * The latest of these releases, the newest first, that is meant for everybody. One that claims a time that no clock shows
 * yet is it only where there is no other: none with an honest date could follow it.
 */
export function latestReleaseOf(releases: readonly SoftwareRelease[]): SoftwareRelease | undefined {
  const forEverybody = releases.filter(({ channel }) => channel === "main");
  return forEverybody.find(({ event }) => !isDatedAhead(event)) ?? forEverybody[0];
}

/** Each file that the releases name, with the people who released it. */
export function releasedFiles(releases: readonly SoftwareRelease[]): Map<string, Set<string>> {
  const releasedBy = new Map<string, Set<string>>();
  for (const { pubkey, assets } of releases) {
    for (const { id } of assets) releasedBy.set(id, (releasedBy.get(id) ?? new Set()).add(pubkey));
  }
  return releasedBy;
}

/** Those files of the releases that are known. A release brings files of its own author only. */
export function toSoftwareAssets(
  events: readonly NostrEvent[],
  releasedBy: ReadonlyMap<string, ReadonlySet<string>>,
): SoftwareAsset[] {
  return events
    .filter((event) => isValidSoftwareAsset(event) && releasedBy.get(event.id)?.has(event.pubkey))
    .map((event) => new SoftwareAsset(event));
}
