import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import { decodeRepoCoordinate, type RepoCoordinate, repoCoordinatesIn } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { itemsOf, repositoriesOf } from "@/events/items/item-events";
import { groupBy } from "@/lib/group-by";
import { unique } from "@/lib/sets";
import { eventStore } from "../event-store";

/** Relays take some ten filters at a time. */
const MOST_OF_EACH = 4;

/**
 * Strangers can publish more in one second than relays give out, and hide what counts among it. So that is asked for by
 * itself: what the people of a repository wrote, and what the authors of items did to their own.
 */
export function whatMayCount(crowd: readonly NostrEvent[], filter: Filter): Filter[] {
  const named = repoCoordinatesIn(filter["#a"] ?? []);
  if (named.length > 0) return [{ ...filter, authors: peopleOf(named) }];
  const tag = filter["#E"] ? "#E" : "#e";
  const items = unique(crowd.flatMap(itemsOf)).flatMap((id) => eventStore.getEvent(id) ?? []);
  const askFor = (authors: string[], of: NostrEvent[]): Filter[] =>
    authors.length > 0 ? [{ ...filter, [tag]: of.map(({ id }) => id), authors }] : [];
  // Each for itself: who fills the second may have an item there too, for a repository of their own.
  const byRepository = [...groupBy(items, (item) => repositoriesOf(item).join()).values()];
  const byAuthor = [...groupBy(items, ({ pubkey }) => pubkey)];
  return [
    ...byRepository.slice(0, MOST_OF_EACH).flatMap((of) => askFor(peopleOf(repositoriesOf(of[0])), of)),
    ...byAuthor.slice(0, MOST_OF_EACH).flatMap(([author, of]) => askFor([author], of)),
  ];
}

function peopleOf(repositories: readonly RepoCoordinate[]): string[] {
  const people = repositories.flatMap((coordinate) => {
    const { pubkey, identifier } = decodeRepoCoordinate(coordinate) ?? {};
    if (!pubkey) return [];
    const announcementOf = (author: string) =>
      eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, author, identifier);
    return [pubkey, ...peopleOfRepository(pubkey, announcementOf)];
  });
  return unique(people);
}
