import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  closeRoleRecordTag,
  isMaintainerRole,
  type RoleRecord,
  unlimitedRecord,
} from "@/events/authority/role-record";
import { standingRoles } from "@/events/authority/succession";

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
 * The role records of somebody whose lead is gone, with another lead in that place: somebody else, or themselves. The new
 * lead counts as such since they have maintained the repository, or nobody's earlier statuses would count any more.
 */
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
  const former = records.find(
    ({ role, subject, isOpenEnded }) => role === "M" && isOpenEnded && subject !== lead,
  );
  const ofLead =
    records.find(({ role, subject }) => isMaintainerRole(role) && subject === lead) ??
    (former ? { ...former, subject: lead } : unlimitedRecord(own.pubkey, "M", lead));
  const present = new Set(
    standingRoles(view).flatMap(({ event, authorCannotMaintain }) =>
      authorCannotMaintain ? [] : event.pubkey,
    ),
  );

  const others = records.filter(
    (record) => record !== former && !(isMaintainerRole(record.role) && record.subject === lead),
  );
  return [
    inForce({ ...ofLead, role: "M" }, now),
    ...others.map((record) => {
      // Somebody else's word no longer says when their role ends.
      if (lead !== own.pubkey || record.boundaries.at(-1) !== "defer") return tagOf(record);
      const open = { ...record, boundaries: record.boundaries.slice(0, -1), isOpenEnded: true };
      return present.has(record.subject) ? tagOf(open) : closeRoleRecordTag(open, now);
    }),
    ...(former && !others.some(({ key }) => key === `m:${former.subject}`)
      ? [
          closeRoleRecordTag(
            { ...former, role: "m" },
            view.deletedAnnouncementTimestamps.get(former.subject) ?? now,
          ),
        ]
      : []),
  ];
}
