/*
 * Builds the unsigned replacement for an announcement in which the author’s own role record ends
 * in "defer". All checks come first and refuse whatever is ambiguous; only then are the role tags
 * rewritten, so the last step can rely on one record to repair and at most one to join to it.
 */
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { copyRoleTags } from "@/events/authority/announcement-roles";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import {
  parseInvalidSelfDeferRecord,
  parseValidRoleRecord,
  type RoleBoundary,
} from "@/events/authority/role-record";
import { replacementAnnouncementTemplate } from "@/events/repository/announcement-builder";
import { replacementTime } from "@/lib/newest-first";
import type { MembershipIntent } from "./membership-intent";

type RepairIntent = Extract<MembershipIntent, { type: "repair-self-defer" }>;

/** The announcement with its author's own role, which ends in "defer", either continued or ended at a real time. */
export function buildSelfDeferRepair(
  announcement: NostrEvent,
  { role, repair }: RepairIntent,
  now: number,
): EventTemplate {
  const { pubkey: author, tags } = announcement;
  // The written-out type matters: only with it does TypeScript know that the code after a call
  // isn’t reached, and so that record and start are defined further down.
  const refuse: (reason: string) => never = (reason) => refuseMembershipMutation("history_conflict", reason);
  const replacedAt = replacementTime(announcement, now);

  const ofRole = tags.filter(([name]) => name === role);
  const deferred = ofRole.flatMap((tag) => parseInvalidSelfDeferRecord(author, tag) ?? []);
  const [record, ...others] = deferred;
  if (!record || others.length > 0)
    refuse(
      `Your announcement has no single record with the role ${role} to repair. Choose the right one in advanced repair.`,
    );
  // "defer" is the last boundary, so the open start is the one before it: 30 in 10, 20, 30, defer.
  // With "defer" alone there is none.
  const start = record.boundaries.at(-2);
  if (typeof start !== "number") refuse("The record to repair has no start. Give it one in advanced repair.");
  if (start > replacedAt) refuse("The role to repair starts later than now. Check the clock of this device.");
  if (repair.action === "end") {
    const { boundary } = repair;
    // Both limits are allowed, so a role may end the moment it started.
    if (!Number.isSafeInteger(boundary) || boundary < start || boundary > replacedAt)
      refuse("The role must end between its start and now.");
  }

  const valid = ofRole.flatMap((tag) => parseValidRoleRecord(author, tag) ?? []);
  const own = valid.filter(({ subject }) => subject === author);
  const [continuation, ...moreOwn] = own;
  if (moreOwn.length > 0)
    refuse(
      `Your announcement has several records with the role ${role} about yourself. Remove the wrong ones in advanced repair.`,
    );
  if (continuation) {
    // A second record fits only if it starts exactly when the repaired one ends. With "continue",
    // any second record is refused.
    const continues =
      repair.action === "end" &&
      continuation.boundaries.length === 1 &&
      continuation.boundaries[0] === repair.boundary;
    if (!continues)
      refuse("Another record about yourself contradicts that time. Join the two in advanced repair.");
  }

  const ending: RoleBoundary[] = repair.action === "end" ? [repair.boundary] : [];
  const roleTags = copyRoleTags(announcement).flatMap((tag) => {
    if (tag[0] !== role || tag[1] !== author) return [tag];
    // The author’s valid record is dropped, as its boundary moves into the repaired tag; what
    // neither parser accepts stays as it is.
    if (!parseInvalidSelfDeferRecord(author, tag)) return parseValidRoleRecord(author, tag) ? [] : [tag];
    const continued = continuation?.boundaries ?? [];
    // From 10, defer, continuing leaves 10, and ending at 20 gives 10, 20. If another record
    // starts at 20, the result is 10, 20, 20: ended and begun again.
    return [[...tag.slice(0, -1), ...[...ending, ...continued].map(String)]];
  });
  return replacementAnnouncementTemplate(announcement, roleTags, now);
}
