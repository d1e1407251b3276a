import {
  type AnnouncementRoleAnalysis,
  analyzeAnnouncementRoles,
} from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleRecordStateAt } from "@/events/authority/role-record";
import { otherLeads } from "@/events/authority/succession";
import { MOST_CLOCK_LEAD_SECONDS } from "@/lib/newest-first";
import { without } from "@/lib/sets";
import { invitedOrPresent } from "./own-list";
import type { RosterChange } from "./roster-role-tags";

type Team = Pick<RepositoryView, "confirmedAnnouncements">;

const ownLeadRecord = ({ event, roleRecords }: AnnouncementRoleAnalysis) =>
  roleRecords.find(({ role, subject }) => role === "M" && subject === event.pubkey);

/** Since when somebody leads by their own word; without a record, since always. */
function leadsSince({ confirmedAnnouncements }: Team, pubkey: string): number {
  const own = confirmedAnnouncements.find((event) => event.pubkey === pubkey);
  return Number((own && ownLeadRecord(analyzeAnnouncementRoles(own))?.boundaries.at(-1)) ?? 0);
}

/** Who has taken the lead from somebody who hasn't followed them yet. Whoever led before says so too until they follow. */
export function successorsOf(repo: RepositoryView, lead: string): readonly string[] {
  return otherLeads(repo, lead).filter(
    (pubkey) =>
      repo.confirmedMaintainers.includes(pubkey) && leadsSince(repo, pubkey) >= leadsSince(repo, lead),
  );
}

/** From whom somebody has taken the lead, by their own list: any maintainer may claim to have led before. */
export function predecessorsOf(repo: RepositoryView, lead: string): readonly string[] {
  const own = repo.confirmedAnnouncements.find(({ pubkey }) => pubkey === lead);
  const leads = own ? analyzeAnnouncementRoles(own).roleRecords.filter(({ role }) => role === "M") : [];
  const named = leads.map(({ subject }) => subject);
  return without(
    repo.confirmedMaintainers.filter((pubkey) => named.includes(pubkey)),
    [lead, ...successorsOf(repo, lead)],
  );
}

/** What a former lead did to their list, which the one of today's lead lacks. */
interface MissedChange extends RosterChange {
  readonly by: string;
}

/**
 * Until a former lead follows the new one, they may go on inviting and removing people. Only the new lead can sign that for
 * the repository. Whatever these have written since counts as their answer. Within the minutes that clocks may be apart, only
 * what they decided about the same person does.
 */
export function missedChanges(repo: RepositoryView): readonly MissedChange[] {
  const { selectedMaintainer: self, confirmedAnnouncements, leadResolution } = repo;
  const own = confirmedAnnouncements.find(({ pubkey }) => pubkey === self);
  if (!own || leadResolution.leadMaintainer !== self) return [];
  const { roleRecords: decided } = analyzeAnnouncementRoles(own);
  const hasDecidedSince = (pubkey: string, time: number) =>
    decided.some(({ subject, boundaries }) => subject === pubkey && Number(boundaries.at(-1)) > time);
  const listed = invitedOrPresent(repo, self);
  const predecessors = predecessorsOf(repo, self);
  return confirmedAnnouncements.flatMap((event) => {
    const { pubkey: by } = event;
    if (!predecessors.includes(by)) return [];
    const analysis = analyzeAnnouncementRoles(event);
    const leading = ownLeadRecord(analysis);
    const changed = analysis.roleRecords.filter(({ role, subject, boundaries }) => {
      const time = Number(boundaries.at(-1));
      return (
        role === "m" &&
        time > own.created_at - MOST_CLOCK_LEAD_SECONDS &&
        !hasDecidedSince(subject, time) &&
        leading &&
        roleRecordStateAt(leading, time) === "active"
      );
    });
    const standing = invitedOrPresent(repo, by);
    const subjects = changed.map(({ subject }) => subject);
    const addPubkeys = without(
      standing.filter((pubkey) => subjects.includes(pubkey)),
      [self, ...listed],
    );
    const removePubkeys = without(
      listed.filter((pubkey) => subjects.includes(pubkey)),
      standing,
    );
    return addPubkeys.length + removePubkeys.length > 0 ? { by, addPubkeys, removePubkeys } : [];
  });
}
