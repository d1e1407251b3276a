import type { NostrEvent } from "nostr-tools/pure";
import { unique } from "@/lib/sets";
import { type AnnouncementRoleAnalysis, analyzeAnnouncementRoles } from "./announcement-roles";
import type { RepositoryView } from "./repository-view";

type Known = Pick<
  RepositoryView,
  "discoveredAnnouncements" | "historicalAnnouncements" | "deletedAnnouncementTimestamps"
>;

/** What those say who are known here and haven't deleted their announcement. */
export function standingRoles(view: Known): AnnouncementRoleAnalysis[] {
  const known = unique([...view.discoveredAnnouncements, ...view.historicalAnnouncements]);
  return known
    .filter(({ pubkey }) => !view.deletedAnnouncementTimestamps.has(pubkey))
    .map((announcement) => analyzeAnnouncementRoles(announcement));
}

export const leadsItself = ({ event, listedRoles }: AnnouncementRoleAnalysis) =>
  listedRoles.some(({ role, pubkey }) => role === "M" && pubkey === event.pubkey);

export interface Succession {
  /** People whom the open copy names and who lead a copy of their own. */
  readonly successors: readonly string[];
  /** The reader's announcement, if they maintained the repository and can carry it on. */
  readonly own: NostrEvent | undefined;
}

/** How a repository can go on whose lead deleted it or is gone; nothing where it has one. */
export function successionOf(view: RepositoryView, reader: string | undefined): Succession | undefined {
  if (view.leadResolution.leadMaintainer !== undefined) return undefined;
  const roles = standingRoles(view);
  const own = roles.find(({ event }) => event.pubkey === reader);
  return {
    successors: roles.filter(leadsItself).map(({ event }) => event.pubkey),
    own: own && !own.authorCannotMaintain && !leadsItself(own) ? own.event : undefined,
  };
}
