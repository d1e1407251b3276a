import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import { provenSpans } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf, resolveOwnCopy } from "@/events/authority/resolve-repository";
import {
  closeRoleRecordTag,
  isMaintainerRole,
  parseInvalidSelfDeferRecord,
  parseRoleRecord,
  type RoleRecord,
  unlimitedRecord,
} from "@/events/authority/role-record";
import { commonSpans, heldFrom, heldUntil, lasts, spansOf, tagsOfSpans } from "@/events/authority/role-spans";
import { canLeadOwnAgain, hasOwnRepository, otherLeads, standingRoles } from "@/events/authority/succession";
import { groupBy } from "@/lib/group-by";
import { isDatedAhead } from "@/lib/newest-first";

/** What becomes of somebody's own role when they name the lead. */
type OwnRole = "stays" | "begins" | "ends";

/**
 * Somebody's role records with another lead from now on: somebody else, or themselves.
 *
 * Whose word counted in the past, the list of the lead tells. So a new lead takes over the list of the former one, with who
 * led before; others only say from when on they follow whom, and when they maintained the repository themselves. A leads,
 * and has B since 10 and C since 20. At 50 B takes the lead, and at 60 the others follow:
 *
 *     B   M A 10 | m B 10             →  M A 0 50 | M B 50 | m B 10 50 | m A 50 | m C 20
 *     A   M A | m B 10 | m C 20       →  M A 0 60 | M B 60 | m A 50 | m B 10 60 | m C 20 60
 *     C   M A 20 | m C 20             →  M A 20 60 | M B 60 | m C 20
 *
 * Where A has deleted their copy at 40, nobody could tell any more who decided before. B counts as the lead since they
 * have maintained the repository:
 *
 *     B   M A 10 | m B 10 | m C 20    →  M B 10 | m C 20 | m A 10 40
 *     C   M A 20 | m C 20             →  M A 20 60 | M B 60 | m C 20
 *
 * Where A has handed over to B at 50, and B has deleted their copy at 70, A's list still tells of the time before:
 *
 *     C   M A 20 60 | M B 60 | m C 20 →  M C 50 | M A 0 50 | m C 20 50 | m B 10 50 60 70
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
  const records = hasIndexedRoles ? roleRecords : recordsOfOldList(own, lead, view);
  const unclear = tags.filter((tag) => parseInvalidSelfDeferRecord(self, tag)).map((tag) => [...tag]);
  return [
    ...(lead === self
      ? recordsOfNewLead(own, records, view, now)
      : recordsOfFollower(self, records, lead, view, now, ownRole)),
    ...unclear,
  ];
}

/** What a list from before there were roles says. It names no lead: whoever isn't of this lead's team led what they had. */
function recordsOfOldList(own: NostrEvent, lead: string, view: RepositoryView): RoleRecord[] {
  const { pubkey: self } = own;
  const home = resolveCopyOf(view, lead);
  const wasHere = home !== undefined && provenSpans(home.roleHistory, "m", self).length > 0;
  const wasLeading = !wasHere && hasOwnRepository(resolveOwnCopy(view, own));
  return listedMaintainerPubkeys(own).map((subject) =>
    unlimitedRecord(self, wasLeading && subject === self ? "M" : "m", subject),
  );
}

/**
 * Whether somebody belongs to another repository than this lead's, which lists the author of these records as well, or has
 * removed them. Named by them, they would make one of both, now or with an invitation that the author hasn't heard of yet, and
 * the branches of one would replace those of the other.
 */
function linksToAnother(pubkey: string, self: string, lead: string, view: RepositoryView): boolean {
  const copy = resolveCopyOf(view, pubkey);
  if (!copy || copy.confirmedMaintainers.includes(lead)) return false;
  const { leadMaintainer } = copy.leadResolution;
  const isFollowing = leadMaintainer === undefined || leadMaintainer === self;
  return !isFollowing && copy.roleHistory.resolvedRecords.some(isAbout(self));
}

const isAbout = (subject: string) => (record: RoleRecord) => record.subject === subject;
const isLead = ({ role }: RoleRecord) => role === "M";
/** Its end is not left to what others say. */
const isClear = ({ boundaries }: RoleRecord) => boundaries.at(-1) !== "defer";
const isOfMaintainer = ({ role }: RoleRecord) => isMaintainerRole(role);
const tagOf = ({ role, subject, boundaries }: RoleRecord) => [role, subject, ...boundaries.map(String)];

/** When a lead can be followed or replaced: their clock may run some minutes ahead. */
function timeAfterStart(leads: readonly RoleRecord[], now: number): number {
  const starts = leads
    .filter(({ isOpenEnded }) => isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1) ?? 0));
  return Math.max(now, ...starts.filter((start) => !isDatedAhead({ created_at: start }, now)));
}

/** What an announcement says of its author. Whom no record there names has maintained the repository since it began. */
function aboutItsAuthor(self: string, records: readonly RoleRecord[]): readonly RoleRecord[] {
  const ofSelf = records.filter(isAbout(self));
  return ofSelf.length > 0 ? ofSelf : [unlimitedRecord(self, "m", self)];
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
  const time = timeAfterStart(leads.filter(isAbout(lead)), now);

  const ofSelf = aboutItsAuthor(self, records);
  const maintained = spansOf(ofSelf.filter(isOfMaintainer));
  const isHere = ownRole === "begins" || (ownRole === "stays" && lasts(maintained));
  // Whoever comes back had nobody here while they were gone, whom they still listed.
  const goneSince = ownRole === "begins" && !lasts(maintained) ? maintained.at(-1)?.[1] : undefined;
  const closed = (record: RoleRecord) =>
    closeRoleRecordTag(record, Math.max(goneSince ?? time, Number(record.boundaries.at(-1) ?? 0)));
  const formerLeads = records.filter(isLead).filter(({ subject }) => subject !== lead);
  const ofLead = known.filter(({ author }) => author === lead);
  const decidedByLead = ofLead.filter(isOfMaintainer);
  const own = spansOf(ofSelf.filter(({ role }) => role === "m"));

  const isRemoved = (pubkey: string) => {
    const decided = decidedByLead.filter(isAbout(pubkey));
    return decided.length > 0 && !decided.some(({ isOpenEnded }) => isOpenEnded);
  };
  const standing = standingRoles(view);
  // A copy from before there were roles names no lead: that of whom only this list links to the new one would part from it.
  const needsThis = (pubkey: string) =>
    !isRemoved(pubkey) &&
    standing.some(
      ({ event, hasIndexedRoles, listedMaintainers }) =>
        event.pubkey === pubkey &&
        !hasIndexedRoles &&
        listedMaintainers.has(self) &&
        !listedMaintainers.has(lead),
    );
  // Whoever comes from another repository brings along nobody of whom this one knows nothing.
  const isComing = !resolveCopyOf(view, lead)?.confirmedMaintainers.includes(self);
  const isLeftBehind = (pubkey: string) =>
    linksToAnother(pubkey, self, lead, view) ||
    (isComing && standing.every(({ event }) => event.pubkey !== pubkey));
  const ends = ({ role, subject }: RoleRecord) => {
    if (role === "o") return ownRole === "ends" && subject === self;
    // The lead couldn't remove alone whom others list as well, and whom they have removed would still be here.
    return (
      ownRole !== "stays" ||
      subject === lead ||
      isLeftBehind(subject) ||
      ([...formerLeads, ...decidedByLead].some(isAbout(subject)) && !needsThis(subject))
    );
  };
  const others = records.filter(({ role, subject }) => role === "o" || (role === "m" && subject !== self));
  // Whom no record of their own names maintains by that, also who leaves a list on which they never were. A moderator who
  // never maintained hasn't left, and can be invited.
  const untilNow = own.length > 0 || others.some(isAbout(self)) ? own : [[time, time] as const];
  return [
    ...formerLeads.map((record) => closeRoleRecordTag(record, time)),
    ...tagsOfSpans("M", lead, heldFrom(spansOf(records.filter(isLead).filter(isAbout(lead))), time)),
    ...tagsOfSpans("m", self, isHere ? heldFrom(own, time) : heldUntil(untilNow, time)),
    ...others.map((record) => (ends(record) ? closed(record) : tagOf(record))),
  ];
}

function recordsOfNewLead(
  own: NostrEvent,
  records: readonly RoleRecord[],
  view: RepositoryView,
  now: number,
): string[][] {
  const { pubkey: self } = own;
  if (canLeadOwnAgain(resolveOwnCopy(view, own))) return recordsOfOwnAgain(self, records, now);
  // A copy that names no lead may lead to none of the team that its author belongs to.
  const isHere = view.selectedMaintainer === self || view.confirmedMaintainers.includes(self);
  const copy = isHere ? view : (resolveOwnCopy(view, own) ?? view);
  // Whom the records name as the lead may have handed over long ago, and any member may claim to lead.
  const leading = otherLeads(copy, self).filter((pubkey) => copy.confirmedMaintainers.includes(pubkey));
  const present = leading.find((pubkey) => pubkey === copy.leadResolution.leadMaintainer) ?? leading[0];
  const ofSelf = aboutItsAuthor(self, records);
  const earlier =
    present === undefined && !ofSelf.some(isLead) ? lastToHandOver(records, copy, now) : undefined;
  const named = [...records, ...(earlier?.records ?? [])].find(
    (record) => isLead(record) && record.isOpenEnded && record.subject !== self,
  );
  const former = present ?? named?.subject;
  // The own list may tell only of the time since its author came.
  const isFollowing = former !== undefined && copy.confirmedMaintainers.includes(former);
  const source = (isFollowing && resolveCopyOf(copy, former)) || copy;
  const { resolvedRecords: known } = source.roleHistory;
  const list = takeOverList(self, records, source, copy, now);
  const isElsewhere = ({ role, subject }: RoleRecord) =>
    role === "m" && linksToAnother(subject, self, former ?? self, copy);
  const others = list
    .filter(({ role, subject }) => role === "o" || subject !== former)
    .map((record) => (isElsewhere(record) ? closeRoleRecordTag(record, now) : tagOf(record)));

  if (former !== undefined && isStanding(former, copy)) {
    const leads = present
      ? known.filter(isLead).filter(({ author }) => author === present)
      : (earlier?.records ?? records).filter(isLead);
    const time = timeAfterStart(leads, now);
    // Of two who named each other as the lead, neither list tells of the time since.
    const asMaintainer = present
      ? provenSpans(copy.roleHistory, "m", self)
      : spansOf(ofSelf.filter(({ role }) => role === "m"));
    const ofFormer = spansOf(list.filter(({ role, subject }) => role === "m" && subject === former));
    const isParting = linksToAnother(former, self, self, copy);
    return withPast(self, earlier, [
      ...leads.filter(({ subject }) => subject !== self).map((record) => closeRoleRecordTag(record, time)),
      ...tagsOfSpans("M", self, heldFrom(spansOf(leads.filter(isAbout(self))), time)),
      ...tagsOfSpans("m", self, heldUntil(asMaintainer, time)),
      ...tagsOfSpans("m", former, isParting ? heldUntil(ofFormer, time) : heldFrom(ofFormer, time)),
      ...others,
    ]);
  }

  // Nobody is left who could tell who decided before.
  const goneSince = copy.deletedAnnouncementTimestamps.get(former ?? "") ?? now;
  const ofFormer = records.filter(isOfMaintainer).filter(({ subject }) => subject === former);
  const maintained = commonSpans(spansOf(ofSelf.filter(isOfMaintainer)), [
    [earlier?.until ?? 0, Number.POSITIVE_INFINITY],
  ]);
  return withPast(self, earlier, [
    ...tagsOfSpans("M", self, heldFrom(maintained, now)),
    ...others,
    ...(former ? tagsOfSpans("m", former, heldUntil(spansOf(ofFormer), goneSince)) : []),
  ]);
}

/** They have led it all the while, alone. Whom they had joined still finds here that they belonged there, and until when. */
function recordsOfOwnAgain(self: string, records: readonly RoleRecord[], now: number): string[][] {
  const isOwnLead = (record: RoleRecord) => isLead(record) && record.subject === self;
  const [[since] = [now]] = spansOf(records.filter(isOwnLead));
  const maintained = spansOf(records.filter(({ role, subject }) => role === "m" && subject === self));
  const time = Math.min(maintained.at(-1)?.[1] ?? now, now); // when they left, if they did
  return [
    ...tagsOfSpans("M", self, [[since, Number.POSITIVE_INFINITY]]),
    ...records
      .filter((record) => !isOwnLead(record))
      .map((record) => closeRoleRecordTag(record, Math.max(time, Number(record.boundaries.at(-1) ?? 0)))),
  ];
}

/** What somebody's list says of the time until they handed over the lead. */
interface EarlierList {
  readonly until: number;
  readonly records: readonly RoleRecord[];
}

/**
 * Of those whom these records name as a lead, the last one who has handed over: who came after them can't tell any more. What
 * they say of the time since isn't theirs to tell, whenever they claim to have gone.
 */
function lastToHandOver(
  records: readonly RoleRecord[],
  view: RepositoryView,
  now: number,
): EarlierList | undefined {
  const followed = records.filter(isLead);
  const leads = [view.roleHistory.selectedMaintainer, ...followed.map(({ subject }) => subject)];
  const endOf = (record: RoleRecord | undefined) =>
    record && !record.isOpenEnded ? Number(record.boundaries.at(-1)) : undefined;
  return standingRoles(view)
    .filter(({ event }) => leads.includes(event.pubkey))
    .flatMap(({ event, roleRecords }) => {
      const end = endOf(roleRecords.filter(isLead).find(isAbout(event.pubkey)));
      const until = Math.min(end ?? now, endOf(followed.find(isAbout(event.pubkey))) ?? now, now);
      return end === undefined ? [] : { until, records: roleRecords };
    })
    .sort((a, b) => b.until - a.until)[0];
}

/** The roles that a new lead lists, with those that the list of an earlier one tells of. */
function withPast(self: string, earlier: EarlierList | undefined, tags: string[][]): string[][] {
  if (!earlier) return tags;
  const past = earlier.records
    .filter(isClear)
    .flatMap((record) =>
      tagsOfSpans(record.role, record.subject, commonSpans(spansOf([record]), [[0, earlier.until]])),
    );
  const records = [...tags, ...past].flatMap((tag) => parseRoleRecord(self, tag) ?? []);
  return [...groupBy(records, ({ key }) => key).values()].flatMap((same) =>
    tagsOfSpans(same[0].role, same[0].subject, spansOf(same)),
  );
}

/**
 * Whom a new lead lists: who held a role so far, as the former lead's list has it. Of whom colleagues brought in, or whose
 * role the own list leaves to others to end, it says no more than what was true: else a moderator would become a maintainer,
 * since always, and somebody removed would be back.
 */
function takeOverList(
  self: string,
  own: readonly RoleRecord[],
  view: RepositoryView,
  copy: RepositoryView,
  now: number,
): RoleRecord[] {
  const isOfOthers = ({ role, subject }: RoleRecord) => role === "o" || (role === "m" && subject !== self);
  if (view.confirmedMaintainers.length === 0) return endedByThemselves(own.filter(isOfOthers), view, now);
  const { resolvedRecords, selectedMaintainer: former } = view.roleHistory;
  const proven = [...resolvedRecords, ...own]
    .flatMap(({ role, subject }) => tagsOfSpans(role, subject, provenSpans(view.roleHistory, role, subject)))
    .flatMap((tag) => parseRoleRecord(self, tag) ?? []);
  const ofFormer = resolvedRecords.filter(({ author }) => author === former);
  const records = [...proven, ...[...own, ...ofFormer].filter(isClear)].filter(isOfOthers);
  const byKey = new Map(records.map((record) => [record.key, record]));
  return [...byKey.values()].flatMap((record) => {
    const { role, subject } = record;
    // Whom a lead had removed, and a colleague kept, has counted until now.
    const wasKept = !lasts(spansOf([record])) && copy.confirmedMaintainers.includes(subject);
    if (role !== "m" || !wasKept) return record;
    const past = heldUntil(provenSpans(copy.roleHistory, role, subject), now);
    return tagsOfSpans(role, subject, past).flatMap((tag) => parseRoleRecord(self, tag) ?? []);
  });
}

/** Where nobody leads any more who could tell, people have the role that others' words were to end unless they left. */
function endedByThemselves(records: readonly RoleRecord[], view: RepositoryView, now: number): RoleRecord[] {
  const standing = standingRoles(view);
  const hasLeft = ({ role, subject }: RoleRecord) =>
    view.deletedAnnouncementTimestamps.has(subject) ||
    standing.some(
      ({ event, authorDeclinesMaintainership, authorDeclinesModeratorship }) =>
        event.pubkey === subject &&
        (role === "o" ? authorDeclinesModeratorship : authorDeclinesMaintainership),
    );
  return records.map((record) => {
    if (isClear(record)) return record;
    const started = record.boundaries.slice(0, -1);
    const isOpenEnded = !hasLeft(record);
    return { ...record, boundaries: isOpenEnded ? started : [...started, now], isOpenEnded };
  });
}

function isStanding(pubkey: string, view: RepositoryView): boolean {
  return standingRoles(view).some(
    ({ event, authorCannotMaintain }) => event.pubkey === pubkey && !authorCannotMaintain,
  );
}
