import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRepositoryStatus, CiRequestReadinessList } from "@/events/ci/coordinator-records";
import type { RepoCoordinate } from "@/events/coordinates";
import { readinessTargetCoordinate } from "./readiness-targets";

type Repository = Pick<RepositoryView, "confirmedMaintainerCoordinates" | "selectedCoordinate">;

/**
 * The repositories that a coordinator would serve and doesn't yet, each once. Maintainers and moderators have a
 * coordinate each for the same repository, so one that it serves under any of them is left out under all.
 */
export function readyCoordinates(
  readiness: Pick<CiRequestReadinessList, "repositoryCoordinates" | "repositoryPubkeys">,
  activeStatuses: readonly Pick<CiRepositoryStatus, "repositoryCoordinates">[],
  targetedRepositories: readonly Repository[],
): RepoCoordinate[] {
  const acting = new Set(activeStatuses.flatMap((status) => status.repositoryCoordinates));
  const isIn = (coordinates: ReadonlySet<RepoCoordinate>, repository: Repository) =>
    repository.confirmedMaintainerCoordinates.some((coordinate) => coordinates.has(coordinate));
  const candidates = new Set(readiness.repositoryCoordinates);
  for (const repository of targetedRepositories)
    if (!isIn(candidates, repository))
      candidates.add(readinessTargetCoordinate(repository, readiness.repositoryPubkeys));
  const servedElsewhere = new Set(
    targetedRepositories
      .filter((repository) => isIn(acting, repository))
      .flatMap((repository) => repository.confirmedMaintainerCoordinates),
  );
  return [...candidates].filter((coordinate) => !acting.has(coordinate) && !servedElsewhere.has(coordinate));
}
