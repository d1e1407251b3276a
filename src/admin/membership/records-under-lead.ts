import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import {
  closeRoleRecordTag,
  isMaintainerRole,
  parseInvalidSelfDeferRecord,
  type RoleRecord,
  unlimitedRecord,
} from "@/events/authority/role-record";
import {
  commonSpans,
  heldFrom,
  heldUntil,
  lasts,
  type RoleSpan,
  spansOf,
  tagsOfSpans,
} from "@/events/authority/role-spans";
import { otherLeads, standingRoles } from "@/events/authority/succession";
import { unique } from "@/lib/sets";

/** What becomes of somebody's own role when they name the lead. */
type OwnRole = "stays" | "begins" | "ends";

/**
 * Somebody's role records with another lead from now on: somebody else, or themselves.
 *
 * What people once decided counts only as long as all members agree on who led at that time. So whoever names a lead takes
 * over from the lead's list who led when, and when they maintained the repository themselves; a new lead takes over the
 * list of the former one. A leads, and has B since 10 and C since 20. At 50 B takes the lead, and at 60 the others follow:
 *
 *     A   M A | m B 10 | m C 20       →  M A 0 50 | M B 50 | m A 50 | m B 10 60 | m C 20 60
 *     B   M A 10 | m B 10             →  M A 0 50 | M B 50 | m A 50 | m B 10 50 | m C 20
 *     C   M A 20 | m C 20             →  M A 0 50 | M B 50 | m C 20
 *
 * Where A has deleted their copy at 40, nobody could tell any more who decided before. B counts as the lead since they
 * have maintained the repository:
 *
 *     B   M A 10 | m B 10 | m C 20    →  M B 10 | m A 10 40 | m C 20
 *     C   M A 20 | m C 20             →  M B 10 | m C 20
 */
export function recordsUnderLead(
  own: NostrEvent,
  lead: string,
  view: RepositoryView,
  now: number,
  ownRole: OwnRole = "stays",
): string[][] {
  const { pubkey: self, tags } = own;
  const { roleRecords, hasIndexedRoles } = analyzeAnnouncementRoles(own);
  const records = hasIndexedRoles
    ? roleRecords
    : listedMaintainerPubkeys(own).map((subject) => unlimitedRecord(self, "m", subject));
  const unclear = tags.filter((tag) => parseInvalidSelfDeferRecord(self, tag)).map((tag) => [...tag]);
  return [
    ...(lead === self
      ? recordsOfNewLead(self, records, view, now)
      : recordsOfFollower(self, records, lead, view, now, ownRole)),
    ...unclear,
  ];
}

const isAbout = (subject: string) => (record: RoleRecord) => record.subject === subject;
const isLead = ({ role }: RoleRecord) => role === "M";

/** Also when they led. */
function maintainedBy(subject: string, records: readonly RoleRecord[]): RoleSpan[] {
  return spansOf(records.filter(({ role }) => isMaintainerRole(role)).filter(isAbout(subject)));
}

/** When an announcement's author maintained the repository by their own word. Whom no record there names always did. */
function claimedBy(self: string, records: readonly RoleRecord[]): RoleSpan[] {
  return records.some(isAbout(self))
    ? maintainedBy(self, records)
    : spansOf([unlimitedRecord(self, "m", self)]);
}

/** When somebody maintained the repository, others led it, and both say so. */
function ownSpans(self: string, claimed: readonly RoleSpan[], known: readonly RoleRecord[]) {
  const byOthers = known.filter(isAbout(self)).filter(({ author }) => author !== self);
  const listed = byOthers.filter(({ role }) => role === "m");
  return byOthers.length === 0 ? claimed : commonSpans(claimed, spansOf(listed));
}

function recordsOfFollower(
  self: string,
  records: readonly RoleRecord[],
  lead: string,
  view: RepositoryView,
  now: number,
  ownRole: OwnRole,
): string[][] {
  const known = resolveCopyOf(view, lead)?.roleHistory.resolvedRecords ?? [];
  const leads = known.filter(isLead).filter(({ author }) => author === lead);
  const led = spansOf(leads.filter(isAbout(lead)));
  // The lead's clock may run ahead.
  const time = Math.max(now, lasts(led) ? (led.at(-1)?.[0] ?? 0) : 0);
  const claimed = claimedBy(self, records);
  const own = ownSpans(self, claimed, known);
  const stays = ownRole === "begins" || (ownRole === "stays" && lasts(claimed));
  const ofSelf = records.filter(isAbout(self));
  const sinceHere: RoleSpan = [
    (ofSelf.length > 0 ? spansOf(ofSelf) : claimed)[0]?.[0] ?? time,
    Number.POSITIVE_INFINITY,
  ];
  const leadTags = lasts(led)
    ? leads.flatMap((record) => tagsOfSpans("M", record.subject, commonSpans(spansOf([record]), [sinceHere])))
    : [
        ...tagsOfSpans("M", lead, heldFrom(maintainedBy(lead, records), time)),
        ...records
          .filter(isLead)
          .filter(({ subject }) => subject !== lead)
          .map((record) => closeRoleRecordTag(record, time)),
      ];

  const former = records.filter(isLead).map(({ subject }) => subject);
  const ofLead = standingRoles(view).find(({ event }) => event.pubkey === lead)?.listedMaintainers;
  const others = records.filter(
    ({ role, subject }) => role === "m" && subject !== self && (lasts(led) || subject !== lead),
  );
  // Whom others list as well, the lead couldn't remove alone.
  const isLeftToLead = ({ subject }: RoleRecord) =>
    ownRole !== "stays" || former.includes(subject) || ofLead?.has(subject) === true;
  const moderators = records.filter(({ role }) => role === "o");
  return [
    ...leadTags,
    ...tagsOfSpans("m", self, stays ? heldFrom(own, time) : heldUntil(own, time)),
    ...others.map((record) => (isLeftToLead(record) ? closeRoleRecordTag(record, time) : tagOf(record))),
    ...moderators.map((record) =>
      ownRole === "ends" && record.subject === self ? closeRoleRecordTag(record, time) : tagOf(record),
    ),
  ];
}

function recordsOfNewLead(
  self: string,
  records: readonly RoleRecord[],
  view: RepositoryView,
  now: number,
): string[][] {
  const copy = view.selectedMaintainer === self ? view : (resolveCopyOf(view, self) ?? view);
  // Whom the records name as the lead may have handed over long ago.
  const present = otherLeads(copy, self).find((pubkey) => copy.confirmedMaintainers.includes(pubkey));
  const named = records.find((record) => isLead(record) && record.isOpenEnded && record.subject !== self);
  const former = present ?? named?.subject;
  const source = present === undefined ? copy : (resolveCopyOf(copy, present) ?? copy);
  const known = source.roleHistory.resolvedRecords;
  const own = ownSpans(self, claimedBy(self, records), known);
  const list = takeOverList(
    records.filter((record) => !isLead(record)),
    known,
    source,
    now,
  ).filter((record) => record.subject !== self || record.role === "o");
  const others = list.filter(({ role, subject }) => role === "o" || subject !== former);

  if (former === undefined || !isStanding(former, copy)) {
    const goneSince = copy.deletedAnnouncementTimestamps.get(former ?? "") ?? now;
    return [
      ...tagsOfSpans("M", self, heldFrom(own, now)),
      ...others.map(tagOf),
      ...(former ? tagsOfSpans("m", former, heldUntil(maintainedBy(former, records), goneSince)) : []),
    ];
  }
  const leads =
    present === undefined
      ? records.filter(isLead)
      : known.filter(isLead).filter(({ author }) => author === present);
  const starts = leads
    .filter(({ isOpenEnded }) => isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1) ?? 0));
  const time = Math.max(now, ...starts);
  const ledBy = (pubkey: string) => spansOf(leads.filter(isAbout(pubkey)));
  const formerLeads = unique(leads.map(({ subject }) => subject)).filter((pubkey) => pubkey !== self);
  return [
    ...formerLeads.flatMap((pubkey) => tagsOfSpans("M", pubkey, heldUntil(ledBy(pubkey), time))),
    ...tagsOfSpans("M", self, heldFrom(ledBy(self), time)),
    ...tagsOfSpans("m", self, heldUntil(own, time)),
    ...tagsOfSpans(
      "m",
      former,
      heldFrom(spansOf(list.filter(({ role }) => role === "m").filter(isAbout(former))), time),
    ),
    ...others.map(tagOf),
  ];
}

/**
 * Whom a new lead lists: who held a role so far, as the former lead's list has it. Where only people's own word was to say
 * when a role ends, they have it unless they left.
 */
function takeOverList(
  own: readonly RoleRecord[],
  known: readonly RoleRecord[],
  view: RepositoryView,
  now: number,
): RoleRecord[] {
  const isClear = ({ boundaries }: RoleRecord) => boundaries.at(-1) !== "defer";
  const taken = known.filter((record) => !isLead(record) && isClear(record));
  const records = new Map([...own, ...taken].map((record) => [record.key, record]));
  const declining = standingRoles(view).filter(
    ({ authorDeclinesMaintainership }) => authorDeclinesMaintainership,
  );
  const hasLeft = new Set([
    ...declining.map(({ event }) => event.pubkey),
    ...view.deletedAnnouncementTimestamps.keys(),
  ]);
  return [...records.values()].map((record) => {
    if (isClear(record)) return record;
    const started = record.boundaries.slice(0, -1);
    const isOpenEnded = !hasLeft.has(record.subject);
    return { ...record, boundaries: isOpenEnded ? started : [...started, now], isOpenEnded };
  });
}

function isStanding(pubkey: string, view: RepositoryView): boolean {
  return standingRoles(view).some(
    ({ event, authorCannotMaintain }) => event.pubkey === pubkey && !authorCannotMaintain,
  );
}

const tagOf = ({ role, subject, boundaries }: RoleRecord): string[] => [
  role,
  subject,
  ...boundaries.map(String),
];
