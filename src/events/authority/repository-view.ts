/*
 * Combines what a repository's members announce into one flat view, taking the member graph, the
 * lead and the role history as already worked out. buildRepositoryView chooses which announcements
 * count and derives the rest from them, while statusOf judges separately how the selected
 * maintainer's own copy stands. Addresses are pooled from all the chosen announcements, whereas
 * texts and flags come only from those that announcementsOfMaintainers returns. Nothing is kept
 * here between calls.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import {
  getRepoCloneUrls,
  getRepoRelays,
  isBuzzRepoAnnouncement,
  isPrivateRepoAnnouncement,
} from "@/events/repository/announcement";
import { getGraspCloneUrlHost, getGraspServiceAddress, isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { sortedUnique, unique, without } from "@/lib/sets";
import { analyzeAnnouncementRoles } from "./announcement-roles";
import type { LeadResolution } from "./lead-maintainer";
import type { MaintainerGraph } from "./maintainer-graph";
import type { RoleHistory } from "./role-history";
import { isMaintainerRole, type RoleRecord } from "./role-record";
import {
  announcementsOfMaintainers,
  type RepositoryTexts,
  speakingAnnouncement,
  textsOf,
} from "./speaking-announcement";

/** A clone URL or relay, and whose announcement contributed it. */
export interface ProvenanceValue {
  readonly pubkey: string;
  readonly createdAt: number;
  /**
   * Kept as the first announcement holding it gave it; the normalized form serves only to match
   * duplicates.
   */
  readonly value: string;
}

/**
 * How the selected maintainer's own copy stands. "redirect": not theirs any more or not yet, but a lead is known;
 * "restarted": they ended their role and declared themselves the lead again.
 */
type CoordinateStatus = "deleted" | "restarted" | "active" | "redirect" | "archived" | "unresolved";

/** One repository, combined from the announcements of its confirmed members. */
export interface RepositoryView extends MaintainerGraph, RepositoryTexts {
  /** The same for all copies of one repository. */
  readonly componentId: string;
  readonly selectedCoordinate: RepoCoordinate;
  readonly coordinateStatus: CoordinateStatus;
  /**
   * Set for "deleted", "restarted" and "archived", whose moment a deletion or a role boundary
   * supplies; absent for the other statuses.
   */
  readonly coordinateStatusChangedAt?: number;
  /** When its texts were announced. */
  readonly updatedAt: number;
  readonly cloneUrls: readonly string[];
  readonly graspCloneUrls: readonly string[];
  /**
   * The clone URLs that are not in graspCloneUrls, so the two lists together make up cloneUrls.
   */
  readonly additionalGitServerUrls: readonly string[];
  readonly graspServerDomains: readonly string[];
  readonly graspServerAddresses: readonly string[];
  readonly relays: readonly string[];
  readonly isPrivate: boolean;
  readonly isBuzz: boolean;
  readonly confirmedMaintainerCoordinates: readonly RepoCoordinate[];
  readonly confirmedMemberCoordinates: readonly RepoCoordinate[];
  readonly leadResolution: LeadResolution;
  readonly roleHistory: RoleHistory;
  readonly cloneUrlProvenance: readonly ProvenanceValue[];
  readonly relayProvenance: readonly ProvenanceValue[];
}

/**
 * Sorting makes the key independent of the order of maintainers, which differs between callers
 * because a lead may be put first. Moderators don't enter into it.
 */
function repoComponentKey(identifier: string, maintainers: Iterable<string>): string {
  return JSON.stringify([identifier, sortedUnique(maintainers)]);
}

/**
 * Boundaries alternate between start and end, and none at all means an unlimited role. A span
 * excludes its start but includes its end: [100, 200] covers 200 but not 100. ownRoleOf needs
 * this, since a restart must not count as covered by the very span it opens.
 */
function covers({ boundaries }: RoleRecord, time: number): boolean {
  if (boundaries.length === 0) return true;
  return boundaries.some((start, position) => {
    if (position % 2 === 1 || typeof start !== "number" || start >= time) return false;
    const end = boundaries[position + 1];
    return end === undefined || (typeof end === "number" && end >= time);
  });
}

interface OwnRole {
  readonly latestEnd?: number;
  /** When the selected maintainer declared itself the lead again, after its role had ended. */
  readonly restartedAt?: number;
}

/**
 * Reads only what the announcement says about its own author as maintainer. With an "M" record of
 * [100, 200, 300] left open, latestEnd is 200 and restartedAt is 300. An open "m" record from 150
 * would cover 300, so there would be no restart: the role never lapsed in between.
 */
function ownRoleOf(announcement: NostrEvent | undefined): OwnRole {
  if (!announcement) return {};
  const records = analyzeAnnouncementRoles(announcement).roleRecords.filter(
    (record) => record.subject === announcement.pubkey && isMaintainerRole(record.role),
  );
  // Ends sit at odd positions; the position must be tested here, before filtering shifts the
  // indexes.
  const ends = records.flatMap((record) =>
    record.boundaries.filter((end, position) => typeof end === "number" && position % 2 === 1).map(Number),
  );
  // An open-ended record finishes with a start, so its last boundary is when the current span
  // began. Records without boundaries are skipped because they have no such moment.
  const restarts = records
    .filter((record) => record.role === "M" && record.isOpenEnded && record.boundaries.length > 0)
    .map((record) => Number(record.boundaries.at(-1)))
    .filter((start) => ends.some((end) => end < start) && !records.some((record) => covers(record, start)));
  return {
    ...(ends.length > 0 && { latestEnd: Math.max(...ends) }),
    ...(restarts.length > 0 && { restartedAt: Math.max(...restarts) }),
  };
}

type Status = Pick<RepositoryView, "coordinateStatus" | "coordinateStatusChangedAt">;

/**
 * The first match wins, so the order carries meaning: a deletion outweighs everything, and a
 * restart is reported even if the selected maintainer is also a confirmed member.
 */
function statusOf(
  graph: MaintainerGraph,
  leadResolution: LeadResolution,
  { latestEnd, restartedAt }: OwnRole,
): Status {
  const { selectedMaintainer: selected } = graph;
  const deletedAt = graph.deletedAnnouncementTimestamps.get(selected);
  if (deletedAt !== undefined) return { coordinateStatus: "deleted", coordinateStatusChangedAt: deletedAt };
  if (restartedAt !== undefined)
    return { coordinateStatus: "restarted", coordinateStatusChangedAt: restartedAt };
  if (graph.confirmedMembers.includes(selected)) return { coordinateStatus: "active" };
  if (leadResolution.leadMaintainer !== undefined) return { coordinateStatus: "redirect" };
  // A longer path means their announcement leads on to somebody else, so the copy counts as
  // archived only when the path has a single entry.
  const hasLeft = graph.departedMaintainers.includes(selected) && leadResolution.path.length === 1;
  if (latestEnd !== undefined && hasLeft)
    return { coordinateStatus: "archived", coordinateStatusChangedAt: latestEnd };
  return { coordinateStatus: "unresolved" };
}

/** Every visitor's browser connects to all relays and git servers of a repository. */
export const MOST_ADDRESSES = 30;

/** The first of each value that reads the same, with the announcement it came from. */
function gatherEach(
  announcements: readonly NostrEvent[],
  read: (announcement: NostrEvent) => readonly string[],
): ProvenanceValue[] {
  const gathered = new Map<string, ProvenanceValue>();
  for (const announcement of announcements) {
    for (const value of read(announcement)) {
      // Clone URLs go through the relay normalization too, purely as a comparison key. Map order
      // keeps results in the order of announcements, then of values within each.
      const key = normalizeRelayUrl(value);
      if (!gathered.has(key))
        gathered.set(key, { pubkey: announcement.pubkey, createdAt: announcement.created_at, value });
    }
  }
  return [...gathered.values()];
}

/** Where there are too many, each announcement lends its first few, so that none drives out the others'. */
function gather(
  announcements: readonly NostrEvent[],
  read: (announcement: NostrEvent) => readonly string[],
): ProvenanceValue[] {
  const all = gatherEach(announcements, read);
  if (all.length <= MOST_ADDRESSES) return all;
  // Rounding up gives every announcement at least one place, so the total may pass the limit: 4
  // announcements get 8 each, up to 32. The cut comes before duplicates are merged, so fewer may
  // remain. Without announcements the early return has already prevented a division by zero.
  const share = Math.ceil(MOST_ADDRESSES / announcements.length);
  return gatherEach(announcements, (announcement) => read(announcement).slice(0, share));
}

interface RepositoryParts {
  /** The members, as one of the repository's copies shows them. */
  readonly graph: MaintainerGraph;
  /** The lead, as that copy's announcement leads to it. */
  readonly leadResolution: LeadResolution;
  /** The same person, where they declare themselves the lead. */
  readonly lead: string | undefined;
  readonly roleHistory: RoleHistory;
}

export function buildRepositoryView({
  graph,
  leadResolution,
  lead,
  roleHistory,
}: RepositoryParts): RepositoryView {
  const { selectedMaintainer, identifier, confirmedModerators, confirmedAnnouncements } = graph;
  // Looked up among the discovered announcements, because the selected maintainer need not be
  // confirmed.
  const own = graph.discoveredAnnouncements.find(({ pubkey }) => pubkey === selectedMaintainer);
  const status = statusOf(graph, leadResolution, ownRoleOf(own));

  // Where nobody is confirmed, a copy tells of itself.
  const sources = confirmedAnnouncements.length > 0 ? confirmedAnnouncements : own ? [own] : [];
  const speakers = announcementsOfMaintainers({ confirmedAnnouncements: sources, confirmedModerators });
  const speaking = speakingAnnouncement(speakers);
  const texts = speaking ? textsOf(speaking) : { name: identifier, description: "", webUrls: [], labels: [] };
  // If the lead is among the speakers, their announcement alone decides isPrivate and isBuzz.
  // Otherwise a single speaker claiming either is enough, and without speakers both are false.
  const byLead = speakers.filter(({ pubkey }) => pubkey === lead);
  const deciding = byLead.length > 0 ? byLead : speakers;

  const cloneUrlProvenance = gather(sources, getRepoCloneUrls);
  const relayProvenance = gather(sources, getRepoRelays);
  const cloneUrls = cloneUrlProvenance.map(({ value }) => value);
  const graspCloneUrls = cloneUrls.filter(isGraspCloneUrl);
  const coordinatesOf = (pubkeys: readonly string[]) =>
    pubkeys.map((pubkey) => repoCoordinate(pubkey, identifier));

  return {
    ...graph,
    ...status,
    leadResolution,
    roleHistory,
    componentId: repoComponentKey(identifier, graph.confirmedMaintainers),
    selectedCoordinate: repoCoordinate(selectedMaintainer, identifier),
    ...texts,
    updatedAt: (speaking ?? own)?.created_at ?? 0,
    cloneUrls,
    graspCloneUrls,
    additionalGitServerUrls: without(cloneUrls, graspCloneUrls),
    graspServerDomains: unique(graspCloneUrls.flatMap((url) => getGraspCloneUrlHost(url) ?? [])),
    graspServerAddresses: unique(graspCloneUrls.flatMap((url) => getGraspServiceAddress(url) ?? [])),
    relays: relayProvenance.map(({ value }) => value),
    isPrivate: deciding.some(isPrivateRepoAnnouncement),
    isBuzz: deciding.some(isBuzzRepoAnnouncement),
    confirmedMaintainerCoordinates: coordinatesOf(graph.confirmedMaintainers),
    confirmedMemberCoordinates: coordinatesOf(graph.confirmedMembers),
    cloneUrlProvenance,
    relayProvenance,
  };
}
