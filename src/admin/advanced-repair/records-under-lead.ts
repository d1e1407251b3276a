import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  closeRoleRecordTag,
  isMaintainerRole,
  type RoleRecord,
  roleKey,
  unlimitedRecord,
} from "@/events/authority/role-record";
import { standingRoles } from "@/events/authority/succession";
import { buildRosterRoleTags } from "../membership/roster-role-tags";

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
  const list = lead === own.pubkey ? takeOverList(records, lead, view, now) : records;
  const former = records.find(
    ({ role, subject, isOpenEnded }) => role === "M" && isOpenEnded && subject !== lead,
  );
  const isFormerHere = standingRoles(view).some(
    ({ event, authorCannotMaintain }) => event.pubkey === former?.subject && !authorCannotMaintain,
  );
  // Who led a copy apart from the new lead's, and joins it: of two who led at the same time, neither would count.
  const isJoining = former?.subject === own.pubkey && !view.confirmedMaintainers.includes(lead);
  if (!former || !isFormerHere || isJoining)
    return recordsInPlaceOf(former, list, own.pubkey, lead, view, now);
  const isNewLead = lead === own.pubkey;
  const leads = isNewLead ? leadsToldBy(former.subject, lead, view) : [];
  const kept = leads.length > 0 ? list.filter(({ role, subject }) => role !== "M" || subject === lead) : list;
  // The new lead lists the former one. Others needn't: whom they list too, the lead couldn't remove alone.
  const isListed = (record: RoleRecord) => record !== former || isNewLead || record.subject === own.pubkey;
  const maintainers = [...kept, ...leads].filter(
    (record) => isMaintainerRole(record.role) && record.isOpenEnded && isListed(record),
  );
  return buildRosterRoleTags(
    { ...own, tags: [...kept, ...leads].map((record) => tagOf(record)) },
    [lead, ...maintainers.map(({ subject }) => subject)],
    lead,
    now,
  );
}

/**
 * Who led before somebody, by their own list. Whoever takes the lead from them may have come later: once the former lead
 * leaves, nobody else could tell who decided until then.
 */
function leadsToldBy(former: string, lead: string, view: RepositoryView): RoleRecord[] {
  return view.roleHistory.resolvedRecords.filter(
    ({ role, author, subject }) => role === "M" && author === former && subject !== lead,
  );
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
