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
  const { id, pubkey: author, tags } = announcement;
  const refuse: (reason: string) => never = (reason) => refuseMembershipMutation("history_conflict", reason);
  const replacedAt = replacementTime(announcement, now);

  const ofRole = tags.filter(([name]) => name === role);
  const deferred = ofRole.flatMap((tag) => parseInvalidSelfDeferRecord(author, tag) ?? []);
  const [record, ...others] = deferred;
  if (!record || others.length > 0)
    refuse(`Expected exactly one invalid self-${role} defer record authored by ${author}.`);
  const start = record.boundaries.at(-2);
  if (typeof start !== "number") refuse(`The invalid self-${role} defer has no signed interval start.`);
  if (start > replacedAt) refuse(`The invalid self-${role} defer starts after the replacement timestamp.`);
  if (repair.action === "end") {
    const { boundary } = repair;
    if (!Number.isSafeInteger(boundary) || boundary < start || boundary > replacedAt)
      refuse(
        `The self-${role} repair boundary must be between its signed start and the replacement timestamp.`,
      );
  }

  const valid = ofRole.flatMap((tag) => parseValidRoleRecord(author, tag) ?? []);
  const own = valid.filter(({ subject }) => subject === author);
  const [continuation, ...moreOwn] = own;
  if (moreOwn.length > 0) refuse(`Announcement ${id} has duplicate valid self-${role} records.`);
  if (continuation) {
    const continues =
      repair.action === "end" &&
      continuation.boundaries.length === 1 &&
      continuation.boundaries[0] === repair.boundary;
    if (!continues) refuse(`The valid self-${role} record cannot merge with this repair boundary.`);
  }

  const ending: RoleBoundary[] = repair.action === "end" ? [repair.boundary] : [];
  const roleTags = copyRoleTags(announcement).flatMap((tag) => {
    if (tag[0] !== role || tag[1] !== author) return [tag];
    if (!parseInvalidSelfDeferRecord(author, tag)) return parseValidRoleRecord(author, tag) ? [] : [tag];
    const continued = continuation?.boundaries ?? [];
    return [[...tag.slice(0, -1), ...[...ending, ...continued].map(String)]];
  });
  return replacementAnnouncementTemplate(announcement, roleTags, now);
}
