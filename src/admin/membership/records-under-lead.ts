import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import {
  closeRoleRecordTag,
  isMaintainerRole,
  type RoleRecord,
  roleKey,
  unlimitedRecord,
} from "@/events/authority/role-record";
import { otherLeads, standingRoles } from "@/events/authority/succession";
import { buildRosterRoleTags } from "./roster-role-tags";

const tagOf = ({ role, subject, boundaries }: RoleRecord, ...more: readonly number[]): string[] => [
  role,
  subject,
  ...[...boundaries, ...more].map(String),
];

/** The record with its last interval open, from when on it was. */
function inForce(record: RoleRecord, now: number): string[] {
  if (record.isOpenEnded) return tagOf(record);
  if (record.boundaries.at(-1) === "defer")
    return tagOf({ ...record, boundaries: record.boundaries.slice(0, -1) });
  return tagOf(record, now);
}

/**
 * The list of somebody who becomes the lead: what held so far, as the former lead's list has it. Where only people's own
 * word was to say when a role ends, they have it unless they left.
 */
function takeOverList(
  own: readonly RoleRecord[],
  self: string,
  view: RepositoryView,
  now: number,
): RoleRecord[] {
  const isClear = ({ boundaries }: RoleRecord) => boundaries.at(-1) !== "defer";
  const known = view.roleHistory.resolvedRecords.filter(
    (record) => record.role !== "M" && record.subject !== self && isClear(record),
  );
  const records = new Map([...own, ...known].map((record) => [record.key, record]));
  const declining = standingRoles(view).filter(
    ({ authorDeclinesMaintainership }) => authorDeclinesMaintainership,
  );
  const hasLeft = new Set([
    ...declining.map(({ event }) => event.pubkey),
    ...view.deletedAnnouncementTimestamps.keys(),
  ]);
  return [...records.values()].map((record) => {
    if (isClear(record) || record.role === "M") return record;
    const started = record.boundaries.slice(0, -1);
    const isOpenEnded = !hasLeft.has(record.subject);
    return { ...record, boundaries: isOpenEnded ? started : [...started, now], isOpenEnded };
  });
}

/** Somebody's role records with another lead from now on: somebody else, or themselves. */
export function recordsUnderLead(
  own: NostrEvent,
  lead: string,
  view: RepositoryView,
  now: number,
): string[][] {
  const { roleRecords, hasIndexedRoles } = analyzeAnnouncementRoles(own);
  const records = hasIndexedRoles
    ? roleRecords
    : listedMaintainerPubkeys(own).map((subject) => unlimitedRecord(own.pubkey, "m", subject));
  return lead === own.pubkey
    ? recordsOfNewLead(own, records, view, now)
    : recordsOfFollower(own, records, lead, view, now);
}

function recordsOfNewLead(
  own: NostrEvent,
  records: readonly RoleRecord[],
  view: RepositoryView,
  now: number,
): string[][] {
  const self = own.pubkey;
  // Whom they name as the lead may have handed over long ago.
  const present = otherLeads(view, self).find((pubkey) => view.confirmedMaintainers.includes(pubkey));
  if (present === undefined) {
    const list = takeOverList(records, self, view, now);
    const former = leadBefore(self, records);
    return former && isStanding(former.subject, view)
      ? rewrite(own, list, self, openMaintainers(list), now)
      : recordsInPlaceOf(former, list, self, self, view, now);
  }
  const copy = resolveCopyOf(view, present) ?? view;
  // They may have come after others led: once these leave, nobody else could tell who decided then.
  const leads = copy.roleHistory.resolvedRecords.filter(
    ({ role, author, subject }) => role === "M" && author === present && subject !== self,
  );
  const members = takeOverList(records, self, copy, now).filter(
    ({ role, subject }) => role !== "M" || subject === self,
  );
  const list = [...members, ...leads];
  return rewrite(own, list, self, openMaintainers(list), now);
}

function recordsOfFollower(
  own: NostrEvent,
  records: readonly RoleRecord[],
  lead: string,
  view: RepositoryView,
  now: number,
): string[][] {
  const self = own.pubkey;
  const former = leadBefore(lead, records);
  // Who led a copy apart from the new lead's, and joins it: of two who led at the same time, neither would count.
  const isJoining = former?.subject === self && !view.confirmedMaintainers.includes(lead);
  if (!former || !isStanding(former.subject, view) || isJoining)
    return recordsInPlaceOf(former, records, self, lead, view, now);
  // Whom others list as well, the lead couldn't remove alone.
  const ofLead = standingRoles(view).find(({ event }) => event.pubkey === lead)?.listedMaintainers;
  const isLeftToLead = (pubkey: string) => pubkey === former.subject || ofLead?.has(pubkey) === true;
  const listed = openMaintainers(records).filter((pubkey) => pubkey === self || !isLeftToLead(pubkey));
  return rewrite(own, records, lead, listed, now);
}

/** Whom the records name as the lead now, if it is somebody else than the next one. */
function leadBefore(next: string, records: readonly RoleRecord[]): RoleRecord | undefined {
  return records.find(({ role, subject, isOpenEnded }) => role === "M" && isOpenEnded && subject !== next);
}

function isStanding(pubkey: string, view: RepositoryView): boolean {
  return standingRoles(view).some(
    ({ event, authorCannotMaintain }) => event.pubkey === pubkey && !authorCannotMaintain,
  );
}

function openMaintainers(records: readonly RoleRecord[]): string[] {
  const open = records.filter(({ role, isOpenEnded }) => isMaintainerRole(role) && isOpenEnded);
  return open.map(({ subject }) => subject);
}

function rewrite(
  own: NostrEvent,
  records: readonly RoleRecord[],
  lead: string,
  maintainers: readonly string[],
  now: number,
): string[][] {
  const tags = records.map((record) => tagOf(record));
  return buildRosterRoleTags({ ...own, tags }, [lead, ...maintainers], lead, now);
}

/**
 * The same where the former lead is gone, or there was none. Nobody's earlier statuses would count any more if they rested
 * on a lead whose announcement can't be read: the new one counts as the lead since they have maintained the repository.
 */
function recordsInPlaceOf(
  former: RoleRecord | undefined,
  list: readonly RoleRecord[],
  author: string,
  lead: string,
  view: RepositoryView,
  now: number,
): string[][] {
  const ofLead =
    list.find(({ role, subject }) => isMaintainerRole(role) && subject === lead) ??
    (former ? { ...former, subject: lead } : unlimitedRecord(author, "M", lead));
  const others = list.filter(
    (record) => record !== former && !(isMaintainerRole(record.role) && record.subject === lead),
  );
  const isListed = others.some(({ key }) => former && key === roleKey("m", former.subject));
  const colleagues = former && !isListed ? [...others, { ...former, role: "m" } as const] : others;
  const goneSince = (former && view.deletedAnnouncementTimestamps.get(former.subject)) ?? now;
  return [
    inForce({ ...ofLead, role: "M" }, now),
    ...colleagues.map((record) => {
      if (record.subject !== former?.subject || !isMaintainerRole(record.role)) return tagOf(record);
      return former.subject === author ? inForce(record, now) : closeRoleRecordTag(record, goneSince);
    }),
  ];
}
