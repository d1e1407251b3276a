import type { NostrEvent } from "nostr-tools/pure";
import { roleRecordsOrLegacy } from "@/events/authority/announcement-roles";
import {
  closeRoleRecordTag,
  endedRoleRecordTag,
  parseInvalidSelfDeferRecord,
  parseValidRoleRecord,
  type Role,
  roleKey,
} from "@/events/authority/role-record";
import { unique } from "@/lib/sets";
import type { MembershipIntent } from "./membership-intent";

export interface RosterChange {
  readonly addPubkeys: readonly string[];
  readonly removePubkeys: readonly string[];
}

/** Whom the intent adds and removes; nothing for what people do about their own role. */
export function rosterChangeOf(intent: MembershipIntent): RosterChange | undefined {
  switch (intent.type) {
    case "update-roster":
      return intent;
    case "add":
      return { addPubkeys: [intent.targetPubkey], removePubkeys: [] };
    case "remove":
      return { addPubkeys: [], removePubkeys: [intent.targetPubkey] };
    default:
      return undefined;
  }
}

/**
 * The role tags of a maintainer's announcement that names this list of maintainers from `time` on. Nobody's past role
 * is lost: it ends, or starts again.
 */
export function buildRosterRoleTags(
  announcement: NostrEvent,
  maintainers: readonly string[],
  lead: string | undefined,
  time: number,
): string[][] {
  const records = roleRecordsOrLegacy(announcement, lead, true);
  const byKey = new Map(records.map((record) => [record.key, record]));
  const recordOf = (role: Role, subject: string) => byKey.get(roleKey(role, subject));
  const closed = (role: Role, subject: string) => {
    const record = recordOf(role, subject);
    return record ? [closeRoleRecordTag(record, time)] : [];
  };

  const listed = unique(maintainers);
  const listedTags = listed.flatMap((subject) => {
    const [wanted, other]: [Role, Role] = subject === lead ? ["M", "m"] : ["m", "M"];
    const record = recordOf(wanted, subject);
    const isNew = recordOf(other, subject) || (records.length > 0 && subject !== announcement.pubkey);
    const started = isNew ? [wanted, subject, String(time)] : [wanted, subject];
    return [record ? endedRoleRecordTag(record, time) : started, ...closed(other, subject)];
  });
  const removed = unique(records.map(({ subject }) => subject)).filter(
    (subject) => !listed.includes(subject),
  );
  const { pubkey: author, tags } = announcement;
  return [
    ...listedTags,
    ...removed.flatMap((subject) => [...closed("M", subject), ...closed("m", subject)]),
    ...tags.filter((tag) => tag[0] === "o" && parseValidRoleRecord(author, tag)),
    ...tags.filter((tag) => parseInvalidSelfDeferRecord(author, tag)),
  ].map((tag) => [...tag]);
}
