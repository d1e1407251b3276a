import type { NostrEvent } from "nostr-tools/pure";
import { sortedUnique } from "@/lib/sets";
import { analyzeAnnouncementRoles } from "./announcement-roles";
import type { Team } from "./confirmed-members";
import type { RolesOf } from "./lead-maintainer";
import { type RoleRecord, roleKey, unlimitedRecord } from "./role-record";
import { commonSpans, spansOf } from "./role-spans";
import { announcementsOf, type Roster, rolesIn, withEverybodyNamed } from "./roster";

/** The roles that one announcement ever granted. */
export interface AuthorRoleHistory {
  readonly author: string;
  readonly records: readonly RoleRecord[];
  /** Role keys for which the announcement holds no single readable record: they grant nothing. */
  readonly disputedKeys: readonly string[];
}

/** Who held which role when, as seen from one maintainer of a repository. */
export interface RoleHistory {
  readonly selectedMaintainer: string;
  readonly identifier: string;
  readonly currentConfirmedMaintainers: readonly string[];
  readonly authorHistories: readonly AuthorRoleHistory[];
  /** What holds for each role and person, where that is clear. */
  readonly resolvedRecords: readonly RoleRecord[];
}

function readAuthorRoles(announcement: NostrEvent): AuthorRoleHistory {
  const author = announcement.pubkey;
  const { hasIndexedRoles, listedMaintainers, roleRecords, health } = analyzeAnnouncementRoles(announcement);
  if (!hasIndexedRoles) {
    const records = Array.from(listedMaintainers.keys(), (subject) => unlimitedRecord(author, "m", subject));
    return { author, records, disputedKeys: [] };
  }
  const disputed = health.flatMap((warning) =>
    warning.code !== "inconsistent-maintainers-projection" && warning.subject ? warning : [],
  );
  // An author whom no record names maintains for as long as the announcement stands.
  const isNamed = [...roleRecords, ...disputed].some(({ subject }) => subject === author);
  return {
    author,
    records: isNamed ? roleRecords : [...roleRecords, unlimitedRecord(author, "m", author)],
    disputedKeys: sortedUnique(disputed.map(({ role, subject = "" }) => roleKey(role, subject))),
  };
}

const rolesOfAnnouncements = new WeakMap<NostrEvent, AuthorRoleHistory>();

/**
 * So many starts and ends count of each author but the lead: who held a role is worked out anew for every one of them, and
 * nobody can take away what somebody writes who has gone.
 */
const MOST_TIMES = 100;

function firstOf(records: readonly RoleRecord[]): RoleRecord[] {
  let times = 0;
  return records.filter(({ boundaries }) => {
    times += boundaries.length;
    return times <= MOST_TIMES;
  });
}

/** A deleted announcement grants nothing from its deletion on. */
function endOpenRoleRecordsAt(records: readonly RoleRecord[], time: number): RoleRecord[] {
  return records.map((record) => {
    if (!record.isOpenEnded) return record;
    const started = record.boundaries.length === 0 ? [0] : record.boundaries;
    return { ...record, boundaries: [...started, time], isOpenEnded: false };
  });
}

/**
 * Whoever had joined another lead, and leads their own repository again, has led it all the while by their list. That lead had
 * no say in it.
 */
function withoutLeadsElsewhere(records: readonly RoleRecord[], lead: string): readonly RoleRecord[] {
  const isLead = ({ role }: RoleRecord) => role === "M";
  const led = spansOf(records.filter((record) => isLead(record) && record.subject === lead));
  return records.filter(
    (record) =>
      !isLead(record) || record.subject === lead || commonSpans(spansOf([record]), led).length === 0,
  );
}

function buildAuthorRoleHistory(
  announcement: NostrEvent,
  { people, deletedAt }: Roster,
  lead: string,
): AuthorRoleHistory {
  const history = rolesOfAnnouncements.get(announcement) ?? readAuthorRoles(announcement);
  rolesOfAnnouncements.set(announcement, history);
  // Somebody may name thousands, each with times of their own.
  const known = history.records.filter(({ subject }) => people.has(subject));
  const records = announcement.pubkey === lead ? withoutLeadsElsewhere(known, lead) : firstOf(known);
  const end = deletedAt.get(announcement.pubkey);
  return { ...history, records: end === undefined ? records : endOpenRoleRecordsAt(records, end) };
}

/** How many listings lie between the selected maintainer and each confirmed member. */
function memberDistances(
  selected: string,
  members: ReadonlySet<string>,
  rolesOf: RolesOf,
): Map<string, number> {
  // A map is walked in the order of insertion, additions made on the way included.
  const distances = new Map([[selected, 0]]);
  for (const [pubkey, distance] of distances) {
    if (distances.size === members.size) break;
    for (const listed of rolesOf(pubkey)?.listedMembers ?? [])
      if (members.has(listed) && !distances.has(listed)) distances.set(listed, distance + 1);
  }
  return distances;
}

/** What a moderator has a say in: moderators, and their own roles. They would silence maintainers otherwise. */
function wordOfModerator({ author, records, disputedKeys }: AuthorRoleHistory): AuthorRoleHistory {
  const ownKeys = [roleKey("M", author), roleKey("m", author)];
  const isTheirs = (key: string) => key.startsWith(roleKey("o", "")) || ownKeys.includes(key);
  return {
    author,
    records: records.filter(({ key }) => isTheirs(key)),
    disputedKeys: disputedKeys.filter(isTheirs),
  };
}

/**
 * One record for each role and person: the one of the authority closest to the selected maintainer. Where that one
 * contradicts itself there is none, and nobody further away is asked.
 */
function resolveRecords(
  closestFirst: readonly AuthorRoleHistory[],
  people: ReadonlySet<string>,
): RoleRecord[] {
  const winners = new Map<string, RoleRecord | undefined>();
  for (const { records, disputedKeys } of closestFirst) {
    for (const key of disputedKeys) if (!winners.has(key)) winners.set(key, undefined);
    for (const record of records)
      if (people.has(record.subject) && !winners.has(record.key)) winners.set(record.key, record);
  }
  return [...winners.keys()].sort().flatMap((key) => winners.get(key) ?? []);
}

export function buildRoleHistory(
  roster: Roster,
  selectedMaintainer: string,
  { maintainers, moderators }: Team,
): RoleHistory {
  const members = new Set([selectedMaintainer, ...maintainers, ...moderators]);
  const authorHistories = announcementsOf(roster, withEverybodyNamed(roster, members).sort()).map((event) =>
    buildAuthorRoleHistory(event, roster, selectedMaintainer),
  );
  const distances = memberDistances(selectedMaintainer, members, rolesIn(roster));
  const distanceOf = ({ author }: AuthorRoleHistory) => distances.get(author) ?? Number.MAX_SAFE_INTEGER;
  return {
    selectedMaintainer,
    identifier: roster.identifier,
    currentConfirmedMaintainers: [...maintainers],
    authorHistories,
    resolvedRecords: resolveRecords(
      // They are in text order already, which decides between equally distant authors.
      authorHistories
        .filter(({ author }) => members.has(author))
        .map((each) => (moderators.has(each.author) ? wordOfModerator(each) : each))
        .toSorted((a, b) => distanceOf(a) - distanceOf(b)),
      roster.people,
    ),
  };
}

/** Equal texts mean an unchanged history. */
export function roleHistoryKey(history: RoleHistory | undefined): string {
  return history ? JSON.stringify(history) : "";
}
