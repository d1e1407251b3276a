import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, roleRecordsOrLegacy } from "@/events/authority/announcement-roles";
import { provenSpans } from "@/events/authority/authority-at-time";
import { hasLeftMaintainers } from "@/events/authority/maintainer-graph";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  closeRoleRecordTag,
  endedRoleRecordTag,
  isMaintainerRole,
  parseInvalidSelfDeferRecord,
  parseValidRoleRecord,
  type Role,
  roleKey,
} from "@/events/authority/role-record";
import { heldUntil, tagsOfSpans } from "@/events/authority/role-spans";
import { unique } from "@/lib/sets";
import type { MembershipIntent } from "./membership-intent";

export interface RosterChange {
  readonly addPubkeys: readonly string[];
  readonly removePubkeys: readonly string[];
}

/** Whom the intent adds and removes; nothing for what people do about their own role. */
export function rosterChangeOf(intent: MembershipIntent): RosterChange | undefined {
  return intent.type === "update-roster" ? intent : undefined;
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
    // Whom no record of their own announcement names has maintained the repository since it began.
    const isImplicit = subject === announcement.pubkey && !recordOf("o", subject);
    const isNew = recordOf(other, subject) || (records.length > 0 && !isImplicit);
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

/** What decides how somebody is listed who comes back, or is here already. */
interface Whereabouts {
  readonly view: Pick<RepositoryView, "confirmedMaintainers" | "roleHistory" | "leadResolution">;
  readonly announcements: readonly NostrEvent[];
  readonly deletions: readonly NostrEvent[];
}

/**
 * The role tags of a maintainer's announcement after a change of its list. Somebody who has left is only invited by a role
 * that starts again: each role of theirs ends first that the list still has, and who isn't on it gets one that ends as it
 * starts. Whoever is or was here through a colleague keeps that time. A leads, and at 50
 *
 *     invites B, who is new                      M A              →  M A | m B 50
 *     removes B                                  M A | m B 10     →  M A | m B 10 50
 *     invites B, whom they removed at 20         M A | m B 10 20  →  M A | m B 10 20 50
 *     invites B, who left and is still listed    M A | m B 10     →  M A | m B 10 50 50
 *     invites B, who left a colleague’s list     M A              →  M A | m B 50 50 50
 *     invites B, whom C has listed since 30      M A | m C 10     →  M A | m C 10 | m B 30 50 50
 */
export function buildChangedRosterTags(
  own: NostrEvent,
  { addPubkeys, removePubkeys }: RosterChange,
  { view, announcements, deletions }: Whereabouts,
  start: number,
): string[][] {
  const isAdded = (pubkey: string) => addPubkeys.includes(pubkey);
  const isPresent = (pubkey: string) => view.confirmedMaintainers.includes(pubkey);
  const leader = view.leadResolution.leadMaintainer ?? own.pubkey;
  const listed = roleRecordsOrLegacy(own, leader, true).filter(
    ({ role, isOpenEnded }) => isMaintainerRole(role) && isOpenEnded,
  );
  // A colleague may still name the former lead, who names the present one.
  const lead = listed.find(({ role }) => role === "M")?.subject ?? leader;
  const rewrite = (tags: readonly string[][], pubkeys: readonly string[]) =>
    buildRosterRoleTags({ ...own, tags: [...tags] }, pubkeys, lead, start);

  const before = listed.map(({ subject }) => subject);
  const ended = rewrite(own.tags, before).map((tag) => {
    const [role, subject = ""] = tag;
    if (role === "o" || !isAdded(subject) || tag.at(-1) !== "defer") return tag;
    // Of a time that was left to their own word, this list says nothing any more.
    return [...tag.slice(0, -1), ...(isPresent(subject) ? [] : tag.slice(-2, -1))];
  });
  // Whom only others listed, also somebody who has gone since, counted for that time: from now on this list tells it.
  const throughOthers = addPubkeys.filter(
    (pubkey) => !ended.some(([role, subject]) => role !== "o" && subject === pubkey),
  );
  const provenTags = throughOthers.flatMap((pubkey) =>
    tagsOfSpans("m", pubkey, heldUntil(provenSpans(view.roleHistory, "m", pubkey), start)),
  );
  const known = [...ended, ...provenTags];
  const declining = announcements.filter((event) =>
    hasLeftMaintainers(analyzeAnnouncementRoles(event), isPresent),
  );
  const hasLeft = new Set([...declining, ...deletions].map(({ pubkey }) => pubkey));
  const unlisted = addPubkeys.filter(
    (pubkey) => hasLeft.has(pubkey) && !known.some(([role, subject]) => role === "m" && subject === pubkey),
  );

  const kept = before.filter((pubkey) => !isAdded(pubkey) && !removePubkeys.includes(pubkey));
  return [[...kept, ...unlisted], kept, [...kept, ...addPubkeys]].reduce(rewrite, known);
}
