import type { NostrEvent } from "nostr-tools/pure";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { refuseMembershipMutation } from "./membership-refusal";

/** "M" lead maintainer, "m" maintainer, "o" moderator. */
export type Role = "M" | "m" | "o";

export const ROLE_TAG_NAMES: ReadonlySet<string> = new Set<Role>(["M", "m", "o"]);

/** Unix seconds; "defer" leaves an end to the records of the person concerned. */
export type RoleBoundary = number | "defer";

/** One role that an announcement grants to one person, for a series of time intervals. */
export interface RoleRecord {
  /** Whose announcement carries it. */
  readonly author: string;
  /** Of the role and its holder: an announcement should hold one record for each. */
  readonly key: string;
  readonly role: Role;
  /** Who holds the role. */
  readonly subject: string;
  /** Start, end, start, end, and so on. None at all means always. */
  readonly boundaries: readonly RoleBoundary[];
  /** The last interval has no end. Whether the role is held at a certain time is for `roleRecordStateAt` to say. */
  readonly isOpenEnded: boolean;
}

type RoleState = "active" | "inactive" | "unknown";

export function isRole(name: string | undefined): name is Role {
  return name !== undefined && ROLE_TAG_NAMES.has(name);
}

export function isMaintainerRole(role: Role): boolean {
  return role !== "o";
}

export function roleKey(role: string, subject: string): string {
  return `${role}:${subject}`;
}

export function parseRoleRecord(author: string, tag: readonly string[]): RoleRecord | undefined {
  const [role, subject = "", ...texts] = tag;
  if (!isRole(role) || !LOWER_HEX64_PATTERN.test(subject)) return undefined;
  const boundaries: RoleBoundary[] = [];
  for (const [position, text] of texts.entries()) {
    if (text === "defer") {
      if (position % 2 === 0 || position !== texts.length - 1) return undefined;
      boundaries.push(text);
      continue;
    }
    const time = /^[0-9]+$/.test(text) ? Number(text) : Number.NaN;
    if (!Number.isSafeInteger(time)) return undefined;
    boundaries.push(time);
  }
  return {
    author,
    key: roleKey(role, subject),
    role,
    subject,
    boundaries,
    isOpenEnded: boundaries.length === 0 || boundaries.length % 2 === 1,
  };
}

/** A role held since always: what a list from before there were role tags gives. */
export function unlimitedRecord(author: string, role: Role, subject: string): RoleRecord {
  return { author, key: roleKey(role, subject), role, subject, boundaries: [], isOpenEnded: true };
}

/** Nobody can leave the end of a role to their own records: that would point at itself. */
function defersToItself(record: RoleRecord): boolean {
  return record.subject === record.author && record.boundaries.at(-1) === "defer";
}

export function parseValidRoleRecord(author: string, tag: readonly string[]): RoleRecord | undefined {
  const record = parseRoleRecord(author, tag);
  return record && !defersToItself(record) ? record : undefined;
}

export function parseInvalidSelfDeferRecord(author: string, tag: readonly string[]): RoleRecord | undefined {
  const record = parseRoleRecord(author, tag);
  return record && defersToItself(record) ? record : undefined;
}

/** All role records of an announcement that is about to be rewritten: one that cannot be read refuses the change. */
export function parseRoleRecords(announcement: NostrEvent, skipInvalidSelfDefer = false): RoleRecord[] {
  const records = new Map<string, RoleRecord>();
  for (const tag of announcement.tags) {
    if (!isRole(tag[0])) continue;
    const record = parseValidRoleRecord(announcement.pubkey, tag);
    if (!record) {
      if (skipInvalidSelfDefer && parseInvalidSelfDeferRecord(announcement.pubkey, tag)) continue;
      refuseMembershipMutation(
        "history_conflict",
        `A record with the role ${tag[0]} in the announcement of ${announcement.pubkey} can’t be read. It has to be mended in advanced repair first.`,
      );
    }
    if (records.has(record.key)) {
      refuseMembershipMutation(
        "history_conflict",
        `The announcement of ${announcement.pubkey} has two records with the role ${record.role} about ${record.subject}. One has to be removed in advanced repair first.`,
      );
    }
    records.set(record.key, record);
  }
  return [...records.values()];
}

/** Intervals are half-open: a start belongs to its interval, an end does not. */
export function roleRecordStateAt({ boundaries }: RoleRecord, time: number): RoleState {
  if (boundaries.length === 0) return "active";
  for (let position = 0; position < boundaries.length; position += 2) {
    const start = boundaries[position];
    const end = boundaries[position + 1];
    if (typeof start !== "number") return "unknown";
    if (time < start) return "inactive";
    if (end === undefined) return "active";
    if (end === "defer") return "unknown";
    if (time < end) return "active";
  }
  return "inactive";
}

function roleTag(record: RoleRecord, ...more: readonly RoleBoundary[]): string[] {
  return [record.role, record.subject, ...[...record.boundaries, ...more].map(String)];
}

/** An interval needs a start before it can end: a role held since always started at 0. */
function withEnd(record: RoleRecord, end: RoleBoundary): string[] {
  if (!record.isOpenEnded) return roleTag(record);
  return record.boundaries.length === 0 ? roleTag(record, 0, end) : roleTag(record, end);
}

/** The record as a tag, with an open interval ended at `time`. */
export function closeRoleRecordTag(record: RoleRecord, time: number): string[] {
  return withEnd(record, time);
}

/** The record as a tag, with an open interval left to end as the person's own records say. */
export function deferredRoleRecordTag(record: RoleRecord): string[] {
  return withEnd(record, "defer");
}

/** The record as a tag that is in force from `time` on: an ended role starts again. */
export function endedRoleRecordTag(record: RoleRecord, time: number): string[] {
  if (record.isOpenEnded) return roleTag(record);
  if (record.boundaries.at(-1) === "defer") {
    refuseMembershipMutation(
      "history_conflict",
      `The record about ${record.subject} doesn’t say when their earlier role ended. In advanced repair, replace the word defer in it by that time, in Unix seconds.`,
    );
  }
  return roleTag(record, time);
}

export type RoleRecordTagStatus = "active" | "inactive" | "invalid-self-defer" | "malformed";

export function roleRecordTagStatus(author: string, tag: readonly string[]): RoleRecordTagStatus {
  const record = parseRoleRecord(author, tag);
  if (!record) return "malformed";
  if (defersToItself(record)) return "invalid-self-defer";
  return record.isOpenEnded ? "active" : "inactive";
}

/** One row of the advanced repair editor, as typed. */
export interface RoleRecordDraft {
  readonly key: number;
  readonly role: Role;
  readonly subject: string;
  readonly boundaries: string;
}

export function roleTagFromDraft({ role, subject, boundaries }: RoleRecordDraft): string[] {
  return [role, subject.trim(), ...boundaries.split(/[\s,]+/).filter(Boolean)];
}
