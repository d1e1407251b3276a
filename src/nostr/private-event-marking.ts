import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  getPrivateRelayEntry,
  isPrivateEvent,
  isPrivateEventId,
  isPrivateRelay,
  markEventPrivate,
  registerPrivateAnnouncement,
  unmarkPrivateEvent,
} from "@/device/private-repository-registry";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { eventStore, isValidEvent } from "./event-store";

/**
 * Marks as private what a private relay sends, except what belongs to public repositories, which it may hold as well:
 * their announcements, and events that point at nothing but what is known to be public. What a public relay sends too
 * is no secret: a link may have led to a stranger's private relay first.
 */
export function markIfPrivate(event: NostrEvent, relayUrl: string): void {
  if (!isPrivateRelay(relayUrl)) {
    if (isPrivateEventId(event.id) && isValidEvent(event)) unmarkPrivateEvent(event);
    return;
  }
  const held = eventStore.getEvent(event.id);
  if (!isValidEvent(event) || (held && !isPrivateEvent(held))) return;
  if (event.kind === REPO_ANNOUNCEMENT_KIND) {
    if (!isPrivateRepoAnnouncement(event)) return;
    // From a service that only a link led to it may be outdated, and the repository public by now.
    if (getPrivateRelayEntry(relayUrl)?.sources.has("list")) registerPrivateAnnouncement(event, [relayUrl]);
  }
  const targets = event.tags.flatMap(([name = "", value = ""]) => {
    if (/^[eEq]$/.test(name)) return [eventStore.getEvent(value)];
    const repository = /^[aA]$/.test(name) ? decodeRepoCoordinate(value) : undefined;
    if (!repository) return [];
    return [eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, repository.pubkey, repository.identifier)];
  });
  const isPublic = targets.length > 0 && targets.every((target) => target && !isPrivateEvent(target));
  if (!isPublic) markEventPrivate(event);
}
