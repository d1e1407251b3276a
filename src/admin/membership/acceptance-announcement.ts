import { npubEncode } from "nostr-tools/nip19";
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { invalidSelfDeferRecords } from "@/events/authority/announcement-roles";
import { type MembershipRefusalCode, refuseMembershipMutation } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveOwnCopy } from "@/events/authority/resolve-repository";
import {
  deferredRoleRecordTag,
  endedRoleRecordTag,
  isMaintainerRole,
  parseRoleRecord,
  parseRoleRecords,
  type RoleRecord,
} from "@/events/authority/role-record";
import { announcementsOfMaintainers, speakingAnnouncement } from "@/events/authority/speaking-announcement";
import { hasOwnRepository } from "@/events/authority/succession";
import { getRepoCloneUrls, getRepoRelays } from "@/events/repository/announcement";
import { buildAnnouncementWithRoles, MEMBERSHIP_TAG_NAMES } from "@/events/repository/announcement-builder";
import { BEFORE_JOINING, tellBeforeJoining } from "@/events/repository/before-joining";
import { getGraspCloneUrlNpub, isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { type GraspServiceEndpoint, graspCloneUrl } from "@/lib/grasp-service-address";
import { replacementTime } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { recordsUnderLead } from "./records-under-lead";
import { onlyMaintainerSelfDefer } from "./self-defer-repair";

/** What one maintainer's own servers and relays are called in an announcement: nobody else takes them over. */
const MEMBER_LOCAL_TAGS: ReadonlySet<string> = new Set(["clone", "relays", "blossoms", "r", BEFORE_JOINING]);

export interface Acceptance {
  readonly view: RepositoryView;
  /** The announcement that the invited person has of the repository, if any. */
  readonly own: NostrEvent | undefined;
  /** Where they signed their branches last. */
  readonly ownState: NostrEvent | undefined;
  readonly invitee: string;
  readonly lead: string;
  readonly graspServers: readonly GraspServiceEndpoint[];
}

/** The announcement with which an invited person becomes a maintainer. */
export function buildAcceptanceAnnouncement(acceptance: Acceptance, now: number): EventTemplate {
  const { view, own } = acceptance;
  const speaking = speakingAnnouncement(announcementsOfMaintainers(view));
  if (!speaking)
    refuseMembershipMutation(
      "history_conflict",
      "Nobody maintains this repository now, so there is nothing to join.",
    );
  const time = replacementTime(own, now);
  const description = speaking.tags.filter(
    ([name = ""]) =>
      name !== "d" && name !== "p" && !MEMBERSHIP_TAG_NAMES.has(name) && !MEMBER_LOCAL_TAGS.has(name),
  );
  const tags = [
    ["d", view.identifier],
    ...description,
    ...ownServers(acceptance, own ?? speaking),
    ...beforeJoining(acceptance),
  ];
  return buildAnnouncementWithRoles(
    { content: speaking.content, tags },
    buildAcceptanceRoleTags(acceptance, time),
    time,
  );
}

/** Who has left another lead, and not led their own repository again since, still has that to come back to. */
function beforeJoining({ view, own, ownState }: Acceptance): string[][] {
  if (!own) return [];
  return hasOwnRepository(resolveOwnCopy(view, own))
    ? tellBeforeJoining(own, ownState)
    : own.tags.filter(([name]) => name === BEFORE_JOINING);
}

/**
 * Where the new maintainer's copy is kept: on the repository's GRASP servers, under their own name, and where it was before,
 * since branches may be there that are nowhere else.
 */
function ownServers({ view, own, invitee, graspServers }: Acceptance, source: NostrEvent): string[][] {
  const npub = npubEncode(invitee);
  const isOfOther = (url: string) => isGraspCloneUrl(url) && getGraspCloneUrlNpub(url) !== npub;
  const identifier = encodeURIComponent(view.identifier);
  const cloneUrls = unique([
    ...graspServers.map(({ serviceAddress }) => graspCloneUrl(serviceAddress, npub, identifier)),
    ...(own ? getRepoCloneUrls(own).filter((url) => !isOfOther(url)) : []),
  ]);
  const relays = unique([
    ...graspServers.map(({ wsUrl }) => wsUrl),
    ...view.relays,
    ...(own ? getRepoRelays(own) : []),
  ]);
  return [
    ...source.tags.filter(([name]) => name === "r" || name === "blossoms"),
    ...(cloneUrls.length > 0 ? [["clone", ...cloneUrls]] : []),
    ...(relays.length > 0 ? [["relays", ...relays]] : []),
  ];
}

/**
 * Others' roles are left to end as their own records say; the lead is named, and the invited person starts. Who was here
 * before keeps what their announcement says of the past: their own role starts again.
 */
function buildAcceptanceRoleTags({ view, own, invitee, lead }: Acceptance, time: number): string[][] {
  const selfDefers = own ? invalidSelfDeferRecords(own).filter(({ role }) => isMaintainerRole(role)) : [];
  if (own && selfDefers.length === 0) return recordsUnderLead(own, lead, view, time, "begins");
  const leadRecord = (own ? parseRoleRecords(own, true) : []).find(
    ({ role, subject, isOpenEnded }) => role === "M" && subject === lead && isOpenEnded,
  );
  return [
    // Only the lead's word goes before this one: of whom others brought in, nothing else is to count less.
    ...view.roleHistory.resolvedRecords
      .filter(({ author }) => author === lead)
      .filter(({ role, subject }) => subject !== invitee && !(role === "M" && subject === lead))
      .map(deferredRoleRecordTag),
    ...(own?.tags.filter((tag) => parseRoleRecord(own.pubkey, tag)?.key === `o:${invitee}`) ?? []),
    leadRecord ? endedRoleRecordTag(leadRecord, time) : ["M", lead, String(time)],
    ...(selfDefers[0] ? repairedIntervalTags(view, selfDefers[0], time) : [["m", invitee, String(time)]]),
  ].map((tag) => [...tag]);
}

export function refuseUnclearEnd(code: MembershipRefusalCode): never {
  return refuseMembershipMutation(
    code,
    "Your announcement doesn’t say when your earlier role here ended. In advanced repair, replace the word defer in the record about yourself by that time, in Unix seconds. Then accept.",
  );
}

/** Ends the earlier role at the time that the records prove, and starts the new one. */
function repairedIntervalTags(view: RepositoryView, deferred: RoleRecord, time: number): string[][] {
  const { role, subject, boundaries } = deferred;
  const warning = onlyMaintainerSelfDefer(view, subject);
  const start = Number(boundaries[0]);
  const end = warning?.selfDefer.superseded ? warning.selfDefer.proposedEnd : time;
  if (boundaries.length !== 2) refuseUnclearEnd("unsupported_role_effect_import");
  if (warning?.role !== role || end === undefined || end < start || end > time)
    refuseUnclearEnd("history_conflict");
  const ended = [role, subject, String(start), String(end)];
  return role === "m" ? [[...ended, String(time)]] : [ended, ["m", subject, String(time)]];
}
