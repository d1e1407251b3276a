import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles } from "@/events/authority/announcement-roles";
import { knownAnnouncements } from "@/events/authority/maintainer-graph";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveOwnCopy, resolveRepositoryView } from "@/events/authority/resolve-repository";
import { isRole } from "@/events/authority/role-record";
import { canLeadOwnAgain } from "@/events/authority/succession";
import { replacementAnnouncementTemplate, withCurrentTexts } from "@/events/repository/announcement-builder";
import { withTextsBeforeJoining } from "@/events/repository/before-joining";
import { listedTagValues, withTags } from "@/events/tag-values";

export interface AdvancedRepairReplacement {
  readonly template: EventTemplate;
  /** As others would see it; never sent. */
  readonly simulated: NostrEvent;
  readonly resolvedRepository: RepositoryView | undefined;
}

/** The person's announcement with other role records: malformed ones as well, since only the person can judge them. */
export function buildAdvancedRepairAnnouncement(
  announcement: NostrEvent | undefined,
  roleTags: readonly string[][],
  repository: RepositoryView,
  now?: number,
): AdvancedRepairReplacement {
  if (!announcement)
    return refuseMembershipMutation(
      "history_conflict",
      "Advanced repair replaces your own existing repository announcement; this account has not published one for this identifier.",
    );
  const foreign = roleTags.find(([name]) => !isRole(name));
  if (foreign)
    refuseMembershipMutation(
      "membership_side_effect",
      `Advanced repair edits only M, m, and o role tags; a "${foreign[0]}" tag cannot be supplied.`,
    );
  const { pubkey } = announcement;
  const { listedRoles } = analyzeAnnouncementRoles(withTags(announcement, [...roleTags]));
  const isLeading = listedRoles.some((listed) => listed.role === "M" && listed.pubkey === pubkey);
  const isOwnAgain = isLeading && canLeadOwnAgain(resolveOwnCopy(repository, announcement));
  const own = isOwnAgain ? withTextsBeforeJoining(announcement) : announcement;
  const repaired = replacementAnnouncementTemplate(own, roleTags, now);
  const simulated = { ...repaired, pubkey, id: "0".repeat(64), sig: "0".repeat(128) };
  const resolvedRepository = resolveRepositoryView(
    [...knownAnnouncements(repository).filter((event) => event.pubkey !== pubkey), simulated],
    repository.selectedMaintainer,
    repository.identifier,
  );
  const isPrivate = repository.isPrivate || resolvedRepository?.isPrivate;
  if (isPrivate && listedTagValues(simulated, "relays").length === 0)
    refuseMembershipMutation(
      "missing_private_relay_hint",
      "A private repository announcement must include at least one relay hint.",
    );
  const speaks = !isOwnAgain && resolvedRepository?.confirmedMaintainers.includes(pubkey) === true;
  const template = speaks
    ? replacementAnnouncementTemplate(withCurrentTexts(announcement, repository), roleTags, now)
    : repaired;
  return { template, simulated, resolvedRepository };
}

type Tag = readonly string[];

interface TagDifference {
  readonly added: readonly Tag[];
  readonly removed: readonly Tag[];
  readonly unchanged: readonly Tag[];
}

/** What changed between two lists of tags, in which the same tag may stand several times. */
export function diffTagMultisets(before: readonly Tag[], after: readonly Tag[]): TagDifference {
  const removed = [...before];
  const added: Tag[] = [];
  const unchanged: Tag[] = [];
  for (const tag of after) {
    const text = JSON.stringify(tag);
    const position = removed.findIndex((other) => JSON.stringify(other) === text);
    if (position < 0) added.push(tag);
    else unchanged.push(...removed.splice(position, 1));
  }
  return { added, removed, unchanged };
}
