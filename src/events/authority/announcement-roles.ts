/*
 * Works out whom a repository announcement lists as maintainers and moderators, what its author
 * says of their own part, and which tags are at fault. Tags are parsed one by one; open records
 * give the listed people, while unreadable or repeated ones become warnings, some of which limit
 * what the author may do. An announcement without role tags takes a separate path through its
 * "maintainers" tags. Results are cached by event object and shared, so neither they nor the
 * events may be changed. Other functions pick the newest announcements or prepare records and tags
 * for a rewrite.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { listedTagValues, tagValue } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { isNewerEvent } from "@/lib/newest-first";
import { sameStringSet, sortedUnique, unique } from "@/lib/sets";
import {
  isMaintainerRole,
  isRole,
  parseInvalidSelfDeferRecord,
  parseRoleRecord,
  parseRoleRecords,
  parseValidRoleRecord,
  type Role,
  type RoleRecord,
  roleKey,
  unlimitedRecord,
} from "./role-record";

/** One announcement listing one person for a role that has no end. */
export interface MembershipEdge<Listed extends Role = Role> {
  readonly from: string;
  readonly to: string;
  readonly role: Listed;
  /** "legacy": from an announcement that has no role tags at all. */
  readonly source: "indexed" | "legacy";
  /** The role was ended before and given again: an old acceptance no longer counts. */
  readonly requiresFreshAcceptance: boolean;
}

export type MaintainerEdge = MembershipEdge<"M" | "m">;
export type ModeratorEdge = MembershipEdge<"o">;

interface InvalidSelfDefer {
  /**
   * Start of the interval that ends in "defer": 300 for the boundaries 100 200 300 defer.
   */
  readonly lastValidStart: number;
  /**
   * True when whole intervals stand before the broken one, as 100 200 does in 100 200 300 defer.
   */
  readonly hasPriorIntervals: boolean;
  /** A later record of the author says how things went on. */
  readonly superseded: boolean;
  /** Where the interval must have ended and what followed, when only one answer is possible. */
  readonly proposedEnd?: number;
  readonly successorRole?: Role;
}

interface HealthWarning<Code extends string> {
  readonly code: Code;
  readonly message: string;
  /** Whose announcement has the fault. */
  readonly author: string;
}

interface RoleTagWarning<Code extends string> extends HealthWarning<Code> {
  readonly role: Role;
  readonly subject?: string;
}

export type InvalidSelfDeferWarning = RoleTagWarning<"invalid-self-defer"> & {
  readonly selfDefer: InvalidSelfDefer;
};

type DuplicateRoleRecordWarning = RoleTagWarning<"duplicate-role-record"> & {
  /** The two are one interval and its continuation: mending the self-defer joins them. */
  readonly repairableBySelfDefer: boolean;
};

export type RepositoryHealthWarning =
  | InvalidSelfDeferWarning
  | RoleTagWarning<"invalid-role-record">
  | DuplicateRoleRecordWarning
  | HealthWarning<"inconsistent-maintainers-projection">;

/** What one announcement says about who may act for its repository. It lists those whose role has no end. */
export interface AnnouncementRoleAnalysis {
  readonly event: NostrEvent;
  /**
   * Valid records only, ended ones included; a broken tag leaves a warning instead.
   */
  readonly roleRecords: readonly RoleRecord[];
  /** By whom they name; the author is among them. */
  readonly listedMaintainers: ReadonlyMap<string, MaintainerEdge>;
  readonly listedModerators: ReadonlyMap<string, ModeratorEdge>;
  /** All of them, maintainers first. */
  readonly listedMembers: readonly string[];
  /** Everybody it ever gave a role. */
  readonly subjects: readonly string[];
  /**
   * One entry for each open record, so a person may stand here twice, and an author who is listed
   * without a tag of their own is absent.
   */
  readonly listedRoles: readonly { readonly role: Role; readonly pubkey: string }[];
  readonly hasIndexedRoles: boolean;
  readonly hasIndexedMaintainerRoles: boolean;
  readonly hasLegacyMaintainersTag: boolean;
  /**
   * Declining is read from valid records; authorCannotMaintain also holds when a broken record
   * leaves the matter open.
   */
  readonly authorDeclinesMaintainership: boolean;
  readonly authorDeclinesModeratorship: boolean;
  readonly authorCannotMaintain: boolean;
  readonly authorCannotModerate: boolean;
  readonly health: readonly RepositoryHealthWarning[];
}

interface RoleTag {
  readonly tag: readonly string[];
  readonly role: Role;
  readonly subject: string;
  readonly key: string;
  /**
   * Undefined for a tag that can't grant a role; invalidSelfDefer then tells an author's own role
   * that ends in "defer" from other faults.
   */
  readonly record: RoleRecord | undefined;
  readonly invalidSelfDefer: RoleRecord | undefined;
}

function readRoleTags(announcement: NostrEvent): RoleTag[] {
  return announcement.tags.flatMap((tag) => {
    // A tag without a second value gets an empty subject and stays in the list, so the
    // announcement doesn't pass for one without role tags.
    const [role, subject = ""] = tag;
    if (!isRole(role)) return [];
    return {
      tag,
      role,
      subject,
      key: roleKey(role, subject),
      record: parseValidRoleRecord(announcement.pubkey, tag),
      invalidSelfDefer: parseInvalidSelfDeferRecord(announcement.pubkey, tag),
    };
  });
}

/** The values of every "maintainers" tag that are pubkeys, after the author, who always comes first. */
function legacyMaintainers(announcement: NostrEvent): string[] {
  const listed = listedTagValues(announcement, "maintainers").filter((value) =>
    LOWER_HEX64_PATTERN.test(value),
  );
  return unique([announcement.pubkey, ...listed]);
}

function lastStartOf(invalidSelfDefer: RoleRecord): number {
  // A "defer" that parses stands at an end position, so the boundary before it is a start.
  return Number(invalidSelfDefer.boundaries.at(-2));
}

interface SelfRole {
  readonly role: Role;
  readonly start: number;
}

/** The open-ended roles that an author claims, the latest first. */
function openSelfRoles(selfTags: readonly RoleTag[]): SelfRole[] {
  // Keyed by the whole tag, so exact copies count as one successor and don't make the answer to a
  // broken record ambiguous.
  const roles = new Map<string, SelfRole>();
  for (const { tag, role, record } of selfTags) {
    // A record without a numeric start can't be placed after another one, so it is left out.
    const start = record?.boundaries.at(-1);
    if (record?.isOpenEnded && typeof start === "number") roles.set(JSON.stringify(tag), { role, start });
  }
  return [...roles.values()].sort((a, b) => b.start - a.start);
}

function describeSelfDefer(
  deferred: RoleRecord,
  [latest, secondLatest]: readonly SelfRole[],
  isOnlyOneOfRole: boolean,
): InvalidSelfDefer {
  const lastValidStart = lastStartOf(deferred);
  const follows = (role: SelfRole | undefined) => role !== undefined && role.start > lastValidStart;
  // The latest start must lie after that of the broken interval, and the second latest must not.
  // After 100 defer, a single record from 300 gives 300 as the end; with records from 300 and 400
  // none is proposed.
  const isOnlyAnswer = isOnlyOneOfRole && follows(latest) && !follows(secondLatest);
  return {
    lastValidStart,
    hasPriorIntervals: deferred.boundaries.length > 2,
    superseded: follows(latest),
    ...(latest && isOnlyAnswer && { proposedEnd: latest.start, successorRole: latest.role }),
  };
}

/**
 * Holds only for a pair: one record with a single boundary, its start, and one ending in "defer"
 * that began earlier. For 100 defer and 300 it is true; a continuation such as 300 400 500 has
 * intervals of its own and is turned down.
 */
function isRepairableBySelfDefer(duplicates: readonly RoleTag[]): boolean {
  const record = duplicates.find((tag) => tag.record)?.record;
  const deferred = duplicates.find((tag) => tag.invalidSelfDefer)?.invalidSelfDefer;
  if (duplicates.length !== 2 || record?.boundaries.length !== 1 || !deferred) return false;
  return Number(record.boundaries[0]) > lastStartOf(deferred);
}

function roleTagWarnings(
  author: string,
  tags: readonly RoleTag[],
  selfTags: readonly RoleTag[],
): RepositoryHealthWarning[] {
  const successors = openSelfRoles(selfTags);
  // Shows whether a role has two broken records: a later start could continue either of them, so
  // no end is proposed then.
  const selfDefers = groupBy(
    selfTags.filter((tag) => tag.invalidSelfDefer),
    (tag) => tag.role,
  );
  // The subject is added only when it is a pubkey, so a warning doesn't carry whatever text the
  // tag held.
  const named = ({ role, subject }: RoleTag) => ({
    author,
    role,
    ...(LOWER_HEX64_PATTERN.test(subject) && { subject }),
  });
  const unreadable = tags.flatMap((tag): RepositoryHealthWarning[] => {
    if (tag.record) return [];
    if (!tag.invalidSelfDefer) {
      const message = `Invalid ${tag.role} role record cannot grant authority`;
      return [{ code: "invalid-role-record", message, ...named(tag) }];
    }
    return [
      {
        code: "invalid-self-defer",
        message: "A self-authored role cannot end in defer; use a numeric end or an active open interval",
        ...named(tag),
        selfDefer: describeSelfDefer(
          tag.invalidSelfDefer,
          successors,
          selfDefers.get(tag.role)?.length === 1,
        ),
      },
    ];
  });
  // Grouped over all tags, unreadable ones too, since a broken record and its continuation share a
  // key. The warning takes no record out of force.
  const duplicates = [...groupBy(tags, (tag) => tag.key).values()].flatMap(
    (sameKey): RepositoryHealthWarning[] => {
      if (sameKey.length < 2) return [];
      const [first] = sameKey;
      const message = `Duplicate ${first.role} role records are resolved independently`;
      const repairableBySelfDefer = isRepairableBySelfDefer(sameKey);
      return [{ code: "duplicate-role-record", message, ...named(first), repairableBySelfDefer }];
    },
  );
  return [...unreadable, ...duplicates];
}

function maintainersTagMatches(
  announcement: NostrEvent,
  roles: AnnouncementRoleAnalysis["listedRoles"],
): boolean {
  // Exactly one tag is asked for, even an empty one: without open maintainer records a bare
  // "maintainers" matches, while a lacking tag does not.
  const [projection, ...others] = announcement.tags.filter((tag) => tag[0] === "maintainers");
  if (!projection || others.length > 0) return false;
  const subjects = roles.filter(({ role }) => isMaintainerRole(role)).map(({ pubkey }) => pubkey);
  return sameStringSet(projection.slice(1), subjects);
}

function analyze(announcement: NostrEvent): AnnouncementRoleAnalysis {
  const author = announcement.pubkey;
  const tags = readRoleTags(announcement);
  const hasLegacyMaintainersTag = announcement.tags.some((tag) => tag[0] === "maintainers");
  // Even one unreadable role tag keeps an announcement off this path, so its "maintainers" tag
  // can't bring in people who have no valid record.
  if (tags.length === 0) {
    const listedMembers = legacyMaintainers(announcement);
    const listing = { from: author, role: "m", source: "legacy", requiresFreshAcceptance: false } as const;
    return {
      event: announcement,
      roleRecords: [],
      listedMaintainers: new Map(listedMembers.map((to) => [to, { ...listing, to }])),
      listedModerators: new Map(),
      listedMembers,
      subjects: listedMembers,
      listedRoles: [],
      hasIndexedRoles: false,
      hasIndexedMaintainerRoles: false,
      hasLegacyMaintainersTag,
      authorDeclinesMaintainership: false,
      authorDeclinesModeratorship: false,
      authorCannotMaintain: false,
      authorCannotModerate: false,
      health: [],
    };
  }

  const roleRecords = tags.flatMap((tag) => tag.record ?? []);
  const openRecords = roleRecords.filter((record) => record.isOpenEnded);
  const listedRoles = openRecords.map(({ role, subject }) => ({ role, pubkey: subject }));
  const selfTags = tags.filter((tag) => tag.subject === author);
  const health = roleTagWarnings(author, tags, selfTags);
  // An author listed without a tag of their own isn't in listedRoles, so the tag need not name
  // them: "m B | maintainers B" by A gives no warning.
  if (!maintainersTagMatches(announcement, listedRoles)) {
    health.push({
      code: "inconsistent-maintainers-projection",
      message: "The deprecated maintainers tag does not match active M/m roles",
      author,
    });
  }

  const selfRecords = selfTags.flatMap((tag) => tag.record ?? []);
  const selfMaintainer = selfRecords.filter((record) => isMaintainerRole(record.role));
  const selfModerator = selfRecords.filter((record) => !isMaintainerRole(record.role));
  const maintains = selfMaintainer.some((record) => record.isOpenEnded);
  const moderates = selfModerator.some((record) => record.isOpenEnded);
  // Looks at the author's broken records in every role: one that no later start follows keeps them
  // from maintaining, even if it is an "o" record.
  const hasOpenSelfDefer = health.some(
    (warning) => warning.code === "invalid-self-defer" && !warning.selfDefer.superseded,
  );
  const hasMaintainerSelfDefer = selfTags.some((tag) => tag.invalidSelfDefer && isMaintainerRole(tag.role));
  const listedMaintainers = new Map<string, MaintainerEdge>();
  const listedModerators = new Map<string, ModeratorEdge>();
  const listing = { from: author, source: "indexed", requiresFreshAcceptance: false } as const;
  // Authors who say nothing of themselves are maintainers, and come first. Once they have any tag
  // of their own, even an ended or broken one, only an open record lists them.
  if (selfTags.length === 0) listedMaintainers.set(author, { ...listing, to: author, role: "m" });
  for (const { role, subject: to, boundaries } of openRecords) {
    // Three boundaries are a start, an end and a new start, as in 100 200 300.
    const edge = { ...listing, to, requiresFreshAcceptance: boundaries.length >= 3 };
    if (role !== "o") {
      // The first open record decides the role on the edge. Somebody may still be in both maps, as
      // maintainer and as moderator.
      if (!listedMaintainers.has(to)) listedMaintainers.set(to, { ...edge, role });
    } else if (!listedModerators.has(to)) listedModerators.set(to, { ...edge, role });
  }
  // Naming oneself only as moderator declines maintainership too, unless a broken M or m tag
  // leaves that open. So "o A" by A declines, while "m A 100 defer | o A 300" does not, though its
  // author cannot maintain either.
  return {
    event: announcement,
    roleRecords,
    listedMaintainers,
    listedModerators,
    listedMembers: unique([...listedMaintainers.keys(), ...listedModerators.keys()]),
    subjects: unique(roleRecords.map(({ subject }) => subject)),
    listedRoles,
    hasIndexedRoles: true,
    hasIndexedMaintainerRoles: tags.some((tag) => isMaintainerRole(tag.role)),
    hasLegacyMaintainersTag,
    authorDeclinesMaintainership:
      !maintains && (selfMaintainer.length > 0 || (selfRecords.length > 0 && !hasMaintainerSelfDefer)),
    authorDeclinesModeratorship: selfModerator.length > 0 && !moderates,
    authorCannotMaintain: selfTags.length > 0 && (!maintains || hasOpenSelfDefer),
    authorCannotModerate: selfTags.some((tag) => tag.role === "o") && (!moderates || hasOpenSelfDefer),
    health,
  };
}

/** Events never change, so each is analysed once for as long as it is held. */
const roleAnalysisCache = new WeakMap<NostrEvent, AnnouncementRoleAnalysis>();

/**
 * The cache goes by object identity: the same event parsed anew is analysed again.
 */
export function analyzeAnnouncementRoles(announcement: NostrEvent): AnnouncementRoleAnalysis {
  let analysis = roleAnalysisCache.get(announcement);
  if (!analysis) {
    analysis = analyze(announcement);
    roleAnalysisCache.set(announcement, analysis);
  }
  return analysis;
}

export function listedMaintainerPubkeys(announcement: NostrEvent): string[] {
  return [...analyzeAnnouncementRoles(announcement).listedMaintainers.keys()];
}

export function listedMemberPubkeys(announcement: NostrEvent): readonly string[] {
  return analyzeAnnouncementRoles(announcement).listedMembers;
}

/** The newest announcement of each person, by repository identifier. One without an identifier takes no part. */
export function latestAnnouncementsByIdentifier(
  events: Iterable<NostrEvent>,
): Map<string, Map<string, NostrEvent>> {
  const latest = new Map<string, Map<string, NostrEvent>>();
  for (const event of events) {
    if (event.kind !== REPO_ANNOUNCEMENT_KIND) continue;
    const identifier = tagValue(event, "d");
    // Stands before the outer map is touched, so that a skipped event leaves no empty entry
    // behind.
    if (!identifier) continue;
    const byPubkey = latest.get(identifier) ?? new Map<string, NostrEvent>();
    latest.set(identifier, byPubkey);
    const known = byPubkey.get(event.pubkey);
    // Each event is compared with the newest so far, so they may come in any order.
    if (!known || isNewerEvent(event, known)) byPubkey.set(event.pubkey, event);
  }
  return latest;
}

/**
 * The role records to rewrite: an announcement from before there were role tags counts as one open record for each
 * maintainer. Refuses a history that cannot be read.
 */
export function roleRecordsOrLegacy(
  announcement: NostrEvent,
  lead: string | undefined,
  skipInvalidSelfDefer = false,
): RoleRecord[] {
  const records = parseRoleRecords(announcement, skipInvalidSelfDefer);
  if (records.length > 0) return records;
  // Without a lead everybody gets "m". This is also reached when role tags exist but gave no
  // records; the analysis sees those tags, so an author whose only tag is a broken one of their
  // own gets no open record here.
  return listedMaintainerPubkeys(announcement).map((subject) =>
    unlimitedRecord(announcement.pubkey, subject === lead ? "M" : "m", subject),
  );
}

export function listedRoleKeys(announcement: NostrEvent, lead: string | undefined): string[] {
  // Broken self-defers are skipped here instead of refused, since they are never open and could
  // not add a key.
  const records = roleRecordsOrLegacy(announcement, lead, true).filter((record) => record.isOpenEnded);
  // Sorted and without repeats, so that two results can be compared whatever the order of the
  // tags.
  return sortedUnique(records.map(({ key }) => key));
}

/** The people a rewritten announcement names in its "maintainers" tag, for readers that know no role tags. */
export function maintainersProjection(roleTags: readonly (readonly string[])[]): string[] {
  // Whose tags they are only matters for records that end in "defer", and those are never open.
  const records = roleTags.flatMap((tag) => parseRoleRecord("", tag) ?? []);
  // Has to pick the people whom maintainersTagMatches expects, or the rewritten announcement gets
  // a warning.
  const maintainers = records.filter((record) => record.isOpenEnded && isMaintainerRole(record.role));
  return unique(maintainers.map((record) => record.subject));
}

export function invalidSelfDeferRecords(announcement: NostrEvent): RoleRecord[] {
  return announcement.tags.flatMap((tag) => parseInvalidSelfDeferRecord(announcement.pubkey, tag) ?? []);
}

/**
 * Each tag is copied, so a caller can edit it without altering the event, whose cached analysis
 * would no longer fit.
 */
export function copyRoleTags(announcement: NostrEvent): string[][] {
  return announcement.tags.filter((tag) => isRole(tag[0])).map((tag) => [...tag]);
}
