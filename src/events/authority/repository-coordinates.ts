import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { repositoriesOf } from "@/events/items/item-events";
import type { RepositoryView } from "./repository-view";

// A repository goes by the coordinates of all its members: which these are, and what belongs to it by them.

export function referencesAnyRepo(event: NostrEvent, coordinates: ReadonlySet<RepoCoordinate>): boolean {
  return repositoriesOf(event).some((coordinate) => coordinates.has(coordinate));
}

/** Under which coordinates to look for the repository's issues, patches and pull requests. */
export function repoQueryCoordinates(repository: RepositoryView): readonly RepoCoordinate[] {
  const { confirmedMemberCoordinates, selectedCoordinate } = repository;
  // A copy without members still leads to its own items.
  return confirmedMemberCoordinates.length > 0 ? confirmedMemberCoordinates : [selectedCoordinate];
}

/** Lists ask for each of thousands of items. */
const ownCoordinates = new WeakMap<RepositoryView, ReadonlySet<RepoCoordinate>>();

export function coordinatesBelongToRepo(
  coordinates: readonly RepoCoordinate[],
  repository: RepositoryView,
): boolean {
  const own = ownCoordinates.get(repository) ?? new Set(repoQueryCoordinates(repository));
  ownCoordinates.set(repository, own);
  return coordinates.some((coordinate) => own.has(coordinate));
}
