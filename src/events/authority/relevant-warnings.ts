import type { RepositoryHealthWarning } from "./announcement-roles";
import type { RepositoryView } from "./repository-view";

/**
 * The faults that hold somebody up here: in the announcements of the members, of the copy that is open, and in the
 * reader's own. What others write who were merely named, or removed, is their own affair.
 */
export function relevantWarnings(
  repo: Pick<RepositoryView, "repositoryHealth" | "confirmedMembers" | "selectedMaintainer">,
  reader: string | undefined,
): RepositoryHealthWarning[] {
  const concerned = new Set([repo.selectedMaintainer, ...repo.confirmedMembers, reader]);
  return repo.repositoryHealth.filter(({ author }) => concerned.has(author));
}
