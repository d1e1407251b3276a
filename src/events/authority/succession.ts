import { unique, without } from "@/lib/sets";
import { type AnnouncementRoleAnalysis, analyzeAnnouncementRoles } from "./announcement-roles";
import { knownAnnouncements, standingAnnouncements } from "./maintainer-graph";
import type { RepositoryView } from "./repository-view";
import { resolveCopyOf, resolveRepositoryView } from "./resolve-repository";
import { isMaintainerRole, roleRecordStateAt } from "./role-record";

type Known = Pick<
  RepositoryView,
  "discoveredAnnouncements" | "historicalAnnouncements" | "deletedAnnouncementTimestamps"
>;

/** What those say who are known here and haven't deleted their announcement. */
export function standingRoles(view: Known): AnnouncementRoleAnalysis[] {
  return standingAnnouncements(view).map((announcement) => analyzeAnnouncementRoles(announcement));
}

const leadsItself = ({ event, listedRoles }: AnnouncementRoleAnalysis) =>
  listedRoles.some(({ role, pubkey }) => role === "M" && pubkey === event.pubkey);

/** Others who declare themselves the lead, and whom the copy or a member ever named: whoever has gone may name a crowd. */
export function otherLeads(view: RepositoryView, reader: string | undefined): string[] {
  const speakers = [view.selectedMaintainer, ...view.confirmedMembers];
  const named = knownAnnouncements(view)
    .filter(({ pubkey }) => speakers.includes(pubkey))
    .flatMap((announcement) => analyzeAnnouncementRoles(announcement).subjects);
  const matter = new Set([...speakers, ...named]);
  return standingRoles(view)
    .filter((each) => leadsItself(each) && each.event.pubkey !== reader && matter.has(each.event.pubkey))
    .map(({ event }) => event.pubkey);
}

/** Who leads a repository, and those of its maintainers who say so of themselves: not all copies may agree. */
function leadsOf(repo: RepositoryView): readonly string[] {
  const { leadMaintainer } = repo.leadResolution;
  const declared = otherLeads(repo, undefined).filter((pubkey) => repo.confirmedMaintainers.includes(pubkey));
  return leadMaintainer === undefined ? declared : [leadMaintainer, ...declared];
}

/**
 * Whom somebody's copy could name as the lead instead. Who leads it through others isn't named by it yet, and the
 * repository that is open may be another one that the person wants to join.
 */
export function leadsToChoose(copy: RepositoryView, open: RepositoryView): string[] {
  const self = copy.selectedMaintainer;
  const own = standingRoles(copy).find(({ event }) => event.pubkey === self);
  const named = own?.listedRoles.filter(({ role }) => role === "M").map(({ pubkey }) => pubkey) ?? [];
  const others = unique([...otherLeads(copy, self), ...leadsOf(open)]);
  return others.filter((pubkey) => pubkey !== self && !(named.length === 1 && named[0] === pubkey));
}

/** The lead whom a member's copy doesn't name: whom it names is gone, or has handed over. */
export function leadToFollow(view: RepositoryView, member: string | undefined): string | undefined {
  const copy = member === undefined ? undefined : resolveCopyOf(view, member);
  if (member === undefined || !copy?.confirmedMembers.includes(member)) return undefined;
  const { source, path, leadMaintainer } = copy.leadResolution;
  if (source === "pending") return leadsOf(copy).find((pubkey) => pubkey !== member);
  return source === "explicit" && path.length > 2 ? leadMaintainer : undefined;
}

/** Who has less of a say after a change: also a maintainer who goes on as a moderator. */
export function whoLosesRole(before: RepositoryView, after: RepositoryView): readonly string[] {
  return [
    ...without(before.confirmedMaintainers, after.confirmedMaintainers),
    ...without(before.confirmedModerators, after.confirmedMembers),
  ];
}

/** Who loses their role with somebody's copy: their own ones name nobody else who stays. */
export function membersOnlyThrough(view: RepositoryView, pubkey: string): readonly string[] {
  const { leadMaintainer: lead } = view.leadResolution;
  const remaining = standingAnnouncements(view).filter((announcement) => announcement.pubkey !== pubkey);
  const after =
    lead === undefined || lead === pubkey
      ? undefined
      : resolveRepositoryView(remaining, lead, view.identifier);
  return without(after ? whoLosesRole(view, after) : view.confirmedMembers, [pubkey]);
}

/** Whether somebody's own copy is a repository by itself: they lead it, or are alone by a list that names no lead. */
export function hasOwnRepository(copy: RepositoryView | undefined): boolean {
  if (!copy) return false;
  const { confirmedMembers, leadResolution } = copy;
  const onlyMember = confirmedMembers.length === 1 ? confirmedMembers[0] : undefined;
  return (leadResolution.leadMaintainer ?? onlyMember) === copy.selectedMaintainer;
}

/**
 * Whether somebody had joined another lead with a repository of their own, which they can lead again: they no longer belong there,
 * and whom they followed then was no colleague before. Only their own word counts for it.
 */
export function canLeadOwnAgain(copy: RepositoryView | undefined): boolean {
  const own = copy && standingRoles(copy).find(({ event }) => event.pubkey === copy.selectedMaintainer);
  if (!own || copy.confirmedMembers.includes(own.event.pubkey)) return false;
  const { event, roleRecords, authorCannotMaintain } = own;
  // Where nobody leads any more, those who haven't left carry on together.
  if (copy.leadResolution.leadMaintainer === undefined && !authorCannotMaintain) return false;
  const leads = roleRecords.filter(({ role }) => role === "M");
  const others = leads.filter(({ subject }) => subject !== event.pubkey);
  const led = leads.find(({ subject }) => subject === event.pubkey);
  if (!led || !others.some(({ isOpenEnded }) => isOpenEnded)) return false;
  // Whoever has handed over may follow by now whom their successor chose, and never have listed that one.
  const time = Number(led.boundaries.at(-1) ?? 0);
  const followed = others.filter((record) => roleRecordStateAt(record, time) === "active");
  return !roleRecords.some(
    (record) =>
      followed.some(({ subject }) => subject === record.subject) &&
      isMaintainerRole(record.role) &&
      roleRecordStateAt(record, time - 1) === "active",
  );
}

/** Whether somebody could declare themselves the lead: they maintain the repository by their own word, or led their own. */
export function mayBecomeLead(view: RepositoryView, reader: string | undefined): boolean {
  const own = standingRoles(view).find(({ event }) => event.pubkey === reader);
  if (!own || leadsItself(own)) return false;
  return !own.authorCannotMaintain || canLeadOwnAgain(resolveCopyOf(view, own.event.pubkey));
}
