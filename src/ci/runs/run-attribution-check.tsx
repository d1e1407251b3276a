import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { type CiRunGroup, getRunRepoCoords } from "@/events/ci/ci-run-groups";
import { AttributionCheckPopover } from "@/repo/attribution/attribution-warnings";

/** Warns of a run that names another copy of the repository. */
export function RunAttributionCheck({ run, repo }: { run: CiRunGroup; repo: RepositoryView }) {
  const repoCoords = getRunRepoCoords(run);
  if (coordinatesBelongToRepo(repoCoords, repo)) return null;
  return (
    <AttributionCheckPopover repo={repo} repoCoords={repoCoords} itemLabel="workflow" pageSuffix="/actions" />
  );
}
