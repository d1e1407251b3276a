import type { NostrEvent } from "applesauce-core/helpers/event";
import { announcementCoordinate, type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { repositoriesOf } from "@/events/items/item-events";
import { unique } from "@/lib/sets";
import type { RepositoryView } from "./repository-view";

// A repository goes by the coordinates of all its members, and of who led it before: which these are, and what belongs to it.

export function referencesAnyRepo(event: NostrEvent, coordinates: ReadonlySet<RepoCoordinate>): boolean {
  return repositoriesOf(event).some((coordinate) => coordinates.has(coordinate));
}

/** Whoever led the repository once, by the list of its lead: what was filed there came along with the lead. */
function formerLeadCoordinates({
  identifier,
  leadResolution,
  roleHistory,
}: RepositoryView): RepoCoordinate[] {
  const ofLead = roleHistory.authorHistories.find(({ author }) => author === leadResolution.leadMaintainer);
  const leads = ofLead?.records.filter(({ role }) => role === "M") ?? [];
  return leads.map(({ subject }) => repoCoordinate(subject, identifier));
}

/** Under which coordinates to look for the repository's issues, patches and pull requests. */
export function repoQueryCoordinates(repository: RepositoryView): readonly RepoCoordinate[] {
  const { confirmedMemberCoordinates, selectedCoordinate } = repository;
  // A copy without members still leads to its own items.
  if (confirmedMemberCoordinates.length === 0) return [selectedCoordinate];
  return unique([...confirmedMemberCoordinates, ...formerLeadCoordinates(repository)]);
}

/** Under which coordinates CI services work for the repository, or did. */
export function ciCoordinates(repository: RepositoryView): readonly RepoCoordinate[] {
  return unique([...repository.confirmedMaintainerCoordinates, ...formerLeadCoordinates(repository)]);
}

/** The copies whose stars and zaps are those of the repository. */
export function starredAnnouncements(repository: RepositoryView): readonly NostrEvent[] {
  const coordinates = repoQueryCoordinates(repository);
  return repository.historicalAnnouncements.filter((announcement) =>
    coordinates.includes(announcementCoordinate(announcement)),
  );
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
