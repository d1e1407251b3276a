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
} from "./role-record";

export interface ListedMaintainer {
  readonly pubkey: string;
  readonly role: "M" | "m";
  /** "legacy": from an announcement that has no role tags at all. */
  readonly source: "indexed" | "legacy";
  /** The role was ended before and given again: an old acceptance no longer counts. */
  readonly requiresFreshAcceptance: boolean;
}

export interface InvalidSelfDefer {
  readonly lastValidStart: number;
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

export type DuplicateRoleRecordWarning = RoleTagWarning<"duplicate-role-record"> & {
  /** The two are one interval and its continuation: mending the self-defer joins them. */
  readonly repairableBySelfDefer: boolean;
};

export type RepositoryHealthWarning =
  | InvalidSelfDeferWarning
  | RoleTagWarning<"invalid-role-record">
  | DuplicateRoleRecordWarning
  | HealthWarning<"inconsistent-maintainers-projection">;

/** What one announcement says about who may act for its repository. */
export interface AnnouncementRoleAnalysis {
  readonly event: NostrEvent;
  readonly roleRecords: readonly RoleRecord[];
  readonly activeMaintainers: readonly ListedMaintainer[];
  readonly activeModerators: readonly string[];
  readonly activeRoles: readonly { readonly role: Role; readonly pubkey: string }[];
  readonly hasIndexedRoles: boolean;
  readonly hasIndexedMaintainerRoles: boolean;
  readonly hasLegacyMaintainersTag: boolean;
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
  readonly record: RoleRecord | undefined;
  readonly invalidSelfDefer: RoleRecord | undefined;
}

function readRoleTags(announcement: NostrEvent): RoleTag[] {
  return announcement.tags.flatMap((tag) => {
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
export function legacyMaintainers(announcement: NostrEvent): string[] {
  const listed = listedTagValues(announcement, "maintainers").filter((value) =>
    LOWER_HEX64_PATTERN.test(value),
  );
  return unique([announcement.pubkey, ...listed]);
}

function lastStartOf(invalidSelfDefer: RoleRecord): number {
  // A "defer" that parses stands at an end position, so the boundary before it is a start.
  return Number(invalidSelfDefer.boundaries.at(-2));
}

function describeSelfDefer(
  deferred: RoleRecord,
  tags: readonly RoleTag[],
  activeSelfTags: readonly RoleTag[],
): InvalidSelfDefer {
  const lastValidStart = lastStartOf(deferred);
  const successors = new Map<string, { role: Role; start: number }>();
  for (const { tag, role, record } of activeSelfTags) {
    const start = record?.boundaries.at(-1);
    if (typeof start === "number" && start > lastValidStart)
      successors.set(JSON.stringify(tag), { role, start });
  }
  const [successor] = successors.values();
  const isOnlyOne =
    successors.size === 1 && tags.filter((tag) => tag.invalidSelfDefer?.role === deferred.role).length === 1;
  return {
    lastValidStart,
    hasPriorIntervals: deferred.boundaries.length > 2,
    superseded: successors.size > 0,
    ...(successor && isOnlyOne && { proposedEnd: successor.start, successorRole: successor.role }),
  };
}

function isRepairableBySelfDefer(duplicates: readonly RoleTag[]): boolean {
  const record = duplicates.find((tag) => tag.record)?.record;
  const deferred = duplicates.find((tag) => tag.invalidSelfDefer)?.invalidSelfDefer;
  if (duplicates.length !== 2 || record?.boundaries.length !== 1 || !deferred) return false;
  return Number(record.boundaries[0]) > lastStartOf(deferred);
}

function roleTagWarnings(
  author: string,
  tags: readonly RoleTag[],
  activeSelfTags: readonly RoleTag[],
): RepositoryHealthWarning[] {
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
        selfDefer: describeSelfDefer(tag.invalidSelfDefer, tags, activeSelfTags),
      },
    ];
  });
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
  roles: AnnouncementRoleAnalysis["activeRoles"],
): boolean {
  const [projection, ...others] = announcement.tags.filter((tag) => tag[0] === "maintainers");
  if (!projection || others.length > 0) return false;
  const subjects = roles.filter(({ role }) => isMaintainerRole(role)).map(({ pubkey }) => pubkey);
  return sameStringSet(projection.slice(1), subjects);
}

function listedMaintainers(
  announcement: NostrEvent,
  activeRecords: readonly RoleRecord[],
  authorNamesItself: boolean,
): ListedMaintainer[] {
  const listed = new Map<string, ListedMaintainer>();
  if (!authorNamesItself) {
    const pubkey = announcement.pubkey;
    listed.set(pubkey, { pubkey, role: "m", source: "indexed", requiresFreshAcceptance: false });
  }
  for (const { role, subject, boundaries } of activeRecords) {
    if (role === "o" || listed.has(subject)) continue;
    const requiresFreshAcceptance = boundaries.length >= 3;
    listed.set(subject, { pubkey: subject, role, source: "indexed", requiresFreshAcceptance });
  }
  return [...listed.values()];
}

function analyze(announcement: NostrEvent): AnnouncementRoleAnalysis {
  const author = announcement.pubkey;
  const tags = readRoleTags(announcement);
  const hasLegacyMaintainersTag = announcement.tags.some((tag) => tag[0] === "maintainers");
  if (tags.length === 0) {
    return {
      event: announcement,
      roleRecords: [],
      activeMaintainers: legacyMaintainers(announcement).map((pubkey) => ({
        pubkey,
        role: "m",
        source: "legacy",
        requiresFreshAcceptance: false,
      })),
      activeModerators: [],
      activeRoles: [],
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
  const activeRecords = roleRecords.filter((record) => record.active);
  const activeRoles = activeRecords.map(({ role, subject }) => ({ role, pubkey: subject }));
  const selfTags = tags.filter((tag) => tag.subject === author);
  const health = roleTagWarnings(
    author,
    tags,
    selfTags.filter((tag) => tag.record?.active),
  );
  if (!maintainersTagMatches(announcement, activeRoles)) {
    health.push({
      code: "inconsistent-maintainers-projection",
      message: "The deprecated maintainers tag does not match active M/m roles",
      author,
    });
  }

  const selfRecords = selfTags.flatMap((tag) => tag.record ?? []);
  const selfMaintainer = selfRecords.filter((record) => isMaintainerRole(record.role));
  const selfModerator = selfRecords.filter((record) => !isMaintainerRole(record.role));
  const maintains = selfMaintainer.some((record) => record.active);
  const moderates = selfModerator.some((record) => record.active);
  const hasOpenSelfDefer = health.some(
    (warning) => warning.code === "invalid-self-defer" && !warning.selfDefer.superseded,
  );
  const hasMaintainerSelfDefer = selfTags.some((tag) => tag.invalidSelfDefer && isMaintainerRole(tag.role));
  return {
    event: announcement,
    roleRecords,
    activeMaintainers: listedMaintainers(announcement, activeRecords, selfTags.length > 0),
    activeModerators: [
      ...new Set(activeRecords.filter(({ role }) => role === "o").map(({ subject }) => subject)),
    ],
    activeRoles,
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

export function analyzeAnnouncementRoles(announcement: NostrEvent): AnnouncementRoleAnalysis {
  let analysis = roleAnalysisCache.get(announcement);
  if (!analysis) {
    analysis = analyze(announcement);
    roleAnalysisCache.set(announcement, analysis);
  }
  return analysis;
}

export function activeMaintainerPubkeys(announcement: NostrEvent): string[] {
  return analyzeAnnouncementRoles(announcement).activeMaintainers.map(({ pubkey }) => pubkey);
}

export function activeMemberPubkeys(announcement: NostrEvent): string[] {
  const { activeModerators } = analyzeAnnouncementRoles(announcement);
  return unique([...activeMaintainerPubkeys(announcement), ...activeModerators]);
}

/** Everybody the announcement ever gave a role, ended ones included. */
export function roleSubjectPubkeys(announcement: NostrEvent): string[] {
  return unique(analyzeAnnouncementRoles(announcement).roleRecords.map(({ subject }) => subject));
}

/** The newest announcement of each person, by repository identifier. One without an identifier takes no part. */
export function latestAnnouncementsByIdentifier(
  events: Iterable<NostrEvent>,
): Map<string, Map<string, NostrEvent>> {
  const latest = new Map<string, Map<string, NostrEvent>>();
  for (const event of events) {
    if (event.kind !== REPO_ANNOUNCEMENT_KIND) continue;
    const identifier = tagValue(event, "d");
    if (!identifier) continue;
    const byPubkey = latest.get(identifier) ?? new Map<string, NostrEvent>();
    latest.set(identifier, byPubkey);
    const known = byPubkey.get(event.pubkey);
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
  return activeMaintainerPubkeys(announcement).map((subject) => ({
    author: announcement.pubkey,
    role: subject === lead ? "M" : "m",
    subject,
    boundaries: [],
    active: true,
  }));
}

export function activeRoleKeys(announcement: NostrEvent, lead: string | undefined): string[] {
  const records = roleRecordsOrLegacy(announcement, lead, true).filter((record) => record.active);
  return sortedUnique(records.map((record) => roleKey(record.role, record.subject)));
}

/** The people a rewritten announcement names in its "maintainers" tag, for readers that know no role tags. */
export function maintainersProjection(roleTags: readonly (readonly string[])[]): string[] {
  // Whose tags they are only matters for records that end in "defer", and those are never active.
  const records = roleTags.flatMap((tag) => parseRoleRecord("", tag) ?? []);
  const maintainers = records.filter((record) => record.active && isMaintainerRole(record.role));
  return unique(maintainers.map((record) => record.subject));
}

export function invalidSelfDeferRecords(announcement: NostrEvent): RoleRecord[] {
  return announcement.tags.flatMap((tag) => parseInvalidSelfDeferRecord(announcement.pubkey, tag) ?? []);
}

export function copyRoleTags(announcement: NostrEvent): string[][] {
  return announcement.tags.filter((tag) => isRole(tag[0])).map((tag) => [...tag]);
}
