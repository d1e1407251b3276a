import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  getPrivateRelayEntry,
  isPrivateEvent,
  isPrivateEventId,
  isPrivateRelay,
  markEventPrivate,
  markSubjectPrivate,
  presumePrivate,
  registerPrivateAnnouncement,
  setPrivateCoordinateRelays,
  unmarkPrivateEvent,
  wasEverPrivate,
} from "@/device/private-repository-registry";
import { analyzeAnnouncementRoles } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { decodeRepoCoordinate, repoCoordinate, repoCoordinatesIn } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { tagValue } from "@/events/tag-values";
import { isNewerEvent } from "@/lib/newest-first";
import { eventStore, isValidEvent } from "./event-store";

/**
 * Marks as private what a private relay sends, except what belongs to public repositories, which it may hold as well:
 * their announcements, and events that point at nothing but what is known to be public. What a public relay sends too
 * is no secret: a link may have led to a stranger's private relay first.
 */
export function markIfPrivate(event: NostrEvent, relayUrl: string): void {
  if (!isPrivateRelay(relayUrl)) {
    if (wasEverPrivate(event.id) && isValidEvent(event)) unmarkPrivateEvent(event);
    // What private events were about is known to this relay, if it sends others about the same.
    for (const [, id = ""] of event.tags)
      if (wasEverPrivate(id) && !isPrivateEventId(id)) unmarkPrivateEvent({ id });
    return;
  }
  const held = eventStore.getEvent(event.id);
  if (!isValidEvent(event) || (held && !isPrivateEvent(held))) return;
  if (event.kind === REPO_ANNOUNCEMENT_KIND) {
    const current = eventStore.versionToReplace(event);
    const isOpenByNow = current && isNewerEvent(current, event) && !isPrivateEvent(current);
    if (!isPrivateRepoAnnouncement(event) || isOpenByNow) return;
    registerAnnouncement(event, relayUrl);
  }
  const targets = event.tags.flatMap(([name = "", value = ""]) => {
    if (/^[eEq]$/.test(name)) return [eventStore.getEvent(value)];
    const repository = /^[aA]$/.test(name) ? decodeRepoCoordinate(value) : undefined;
    if (!repository) return [];
    return [eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, repository.pubkey, repository.identifier)];
  });
  if (event.kind === REPO_STATE_KIND)
    targets.push(eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, event.pubkey, tagValue(event, "d")));
  const isPublic = targets.length > 0 && targets.every((target) => target && !isPrivateEvent(target));
  if (isPublic) return;
  markEventPrivate(event);
  presumeSubjectsPrivate(event, relayUrl);
}

/** What a private event is about may arrive later: by then, pages have long asked for it. */
function presumeSubjectsPrivate(event: NostrEvent, relayUrl: string): void {
  presumePrivate(repoCoordinatesIn(event.tags.map(([, value = ""]) => value)), relayUrl);
  // A service that only a link led to could hide public issues by speaking of them.
  if (!isOwnService(relayUrl)) return;
  for (const id of itemsOf(event)) if (!eventStore.hasEvent(id)) markSubjectPrivate(id);
}

const isOwnService = (relayUrl: string) => getPrivateRelayEntry(relayUrl)?.sources.has("list") === true;

/** Whose copies are still to come is told by this one: nobody may look for them in public meanwhile. */
function registerAnnouncement(announcement: NostrEvent, relayUrl: string): void {
  const { pubkey } = announcement;
  const identifier = tagValue(announcement, "d") ?? "";
  const { listedMembers, subjects } = analyzeAnnouncementRoles(announcement);
  const people = new Set([pubkey, ...listedMembers, ...subjects]);
  // From a service that only a link led to it may be outdated, and the repository public by now.
  if (isOwnService(relayUrl) && registerPrivateAnnouncement(announcement, [relayUrl])) people.delete(pubkey);
  presumePrivate(
    Array.from(people, (person) => repoCoordinate(person, identifier)),
    relayUrl,
  );
}

/** Keeps a repository that was found on private relays apart from what is public, with its announcements and their deletions. */
export function markRepositoryPrivate(
  { selectedMaintainer, confirmedMembers, selectedCoordinate, confirmedMemberCoordinates }: RepositoryView,
  events: readonly NostrEvent[],
  relayUrls: readonly string[],
): void {
  setPrivateCoordinateRelays([selectedCoordinate, ...confirmedMemberCoordinates], relayUrls);
  // It may name people who have nothing to do with it: their own announcements stay what they are.
  const insiders = new Set([selectedMaintainer, ...confirmedMembers]);
  for (const event of events) if (isPrivateRepoAnnouncement(event)) insiders.add(event.pubkey);
  for (const event of events) if (insiders.has(event.pubkey)) markEventPrivate(event);
}
