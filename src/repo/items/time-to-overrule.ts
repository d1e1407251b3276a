import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import type { RepositoryView } from "@/events/authority/repository-view";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { decodeRepoCoordinate, type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import { isDatedBeyondError, newestEventOf, replacementTime } from "@/lib/newest-first";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { storedRepository } from "../finding/stored-announcements";
import { itemEventIndex } from "./item-event-index";

/**
 * The time stamp of a new status, title or note of an item: of those that count the latest holds, and one of them may
 * come from a device whose clock runs ahead, or ahead of this one. What strangers wrote counts for nothing.
 */
export function timeToOverrule(
  item: Pick<NostrEvent, "id" | "pubkey">,
  repoCoords: readonly RepoCoordinate[],
  isOfThisSort: (event: NostrEvent) => boolean,
): number {
  const members = new Set(repositoryOwners(repoCoords));
  const repository = firstKnownNow(repoCoords);
  const judge = judgeOf(repository); // who has left meanwhile counts for what they wrote before
  const relays = normalizeRelayUrlList(repository?.relays ?? []);
  // What an author dates ahead waits for its time, and would then overrule this. A relay that took it takes a later date too.
  const canBeOverruled = (event: NostrEvent) =>
    members.has(event.pubkey) ||
    (event.pubkey === item.pubkey && relays.some((relay) => getSeenRelays(event)?.has(relay)));
  const counts = (event: NostrEvent) =>
    judge(event, root) || (canBeOverruled(event) && !isDatedBeyondError(event));
  const root = { pubkey: item.pubkey, created_at: eventStore.getEvent(item.id)?.created_at ?? 0 };
  const earlier = Array.from(itemEventIndex(eventStore).of(item.id)).filter(
    (event) => isOfThisSort(event) && counts(event),
  );
  return replacementTime(newestEventOf(earlier));
}

/** Of the repositories, the first that is known at this moment. */
function firstKnownNow(coordinates: readonly RepoCoordinate[]): RepositoryView | undefined {
  for (const coordinate of coordinates) {
    const { pubkey = "", identifier = "" } = decodeRepoCoordinate(coordinate) ?? {};
    const repository = storedRepository(eventStore, pubkey, identifier);
    if (repository) return repository;
  }
  return undefined;
}
