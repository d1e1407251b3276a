import type { NostrEvent } from "applesauce-core/helpers/event";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import { isDatedAhead, newestEventOf, replacementTime } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { itemEventIndex } from "./item-event-index";

/**
 * The time stamp of a new status, title or note of an item: of those that count the latest holds, and one of them may
 * come from a device whose clock runs some minutes ahead. What strangers wrote counts for nothing.
 */
export function timeToOverrule(
  item: Pick<NostrEvent, "id" | "pubkey">,
  repoCoords: readonly RepoCoordinate[],
  isOfThisSort: (event: NostrEvent) => boolean,
): number {
  const counted = new Set([item.pubkey, ...repositoryOwners(repoCoords)]);
  const earlier = Array.from(itemEventIndex(eventStore).of(item.id)).filter(
    (event) => isOfThisSort(event) && counted.has(event.pubkey) && !isDatedAhead(event),
  );
  return replacementTime(newestEventOf(earlier));
}
