import type { NostrEvent } from "nostr-tools/pure";
import { repoCoordinate } from "@/events/coordinates";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import { DELETION_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { isDatedBeyondError } from "@/lib/newest-first";

/**
 * Whether the author asked for the event's deletion, by its id, or later by its address. Who had dated branches years ahead takes
 * back all of these versions with the repository: they know only the last one's id, and other devices may hold one before. What
 * they sign with a later date has come since: so they do in a team whose branches go on from such a date.
 */
export function isDeletedByAuthor(event: NostrEvent, deletions: Iterable<NostrEvent>): boolean {
  const identifier = tagValue(event, "d") ?? "";
  const address = `${event.kind}:${event.pubkey}:${identifier}`;
  const isAhead = event.kind === REPO_STATE_KIND && isDatedBeyondError(event);
  const repository = repoCoordinate(event.pubkey, identifier);
  for (const deletion of deletions) {
    if (deletion.kind !== DELETION_KIND || deletion.pubkey !== event.pubkey) continue;
    const isLater = deletion.created_at >= event.created_at;
    const takesBranchesBack = isAhead && event.created_at <= (dateOfBranchesTakenBack(deletion) ?? 0);
    const namesIt = deletion.tags.some(
      ([name, value]) =>
        (name === "e" && value === event.id) ||
        (name === "a" && ((isLater && value === address) || (takesBranchesBack && value === repository))),
    );
    if (namesIt) return true;
  }
  return false;
}

/**
 * When each person last deleted their announcement of a repository. Unlike a single event, an address can also be
 * deleted by somebody whose announcement isn't known here.
 */
export function collectAnnouncementDeletions(
  events: Iterable<NostrEvent>,
  identifier: string,
  announcements: ReadonlyMap<string, NostrEvent>,
): Map<string, number> {
  const deletedAt = new Map<string, number>();
  for (const { kind, pubkey, created_at, tags } of events) {
    if (kind !== DELETION_KIND) continue;
    const announcement = announcements.get(pubkey);
    if (announcement && created_at < announcement.created_at) continue;
    const address = repoCoordinate(pubkey, identifier);
    const namesIt = tags.some(
      ([name, value]) =>
        (name === "a" && value === address) || (name === "e" && announcement && value === announcement.id),
    );
    if (namesIt) deletedAt.set(pubkey, Math.max(created_at, deletedAt.get(pubkey) ?? 0));
  }
  return deletedAt;
}
