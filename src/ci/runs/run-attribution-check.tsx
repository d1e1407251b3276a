/*
 * Compares a run with the repository on the page: where isRunFor accepts it nothing is drawn, and
 * otherwise a popover gets the repository together with the coordinates that the run itself names.
 */
import { isRunFor } from "@/ci/trust/maintainer-requests";
import type { RepositoryView } from "@/events/authority/repository-view";
import { type CiRunGroup, getRunRepoCoords } from "@/events/ci/ci-run-groups";
import { AttributionCheckPopover } from "@/repo/attribution/attribution-warnings";

/** Warns of a run that names another copy of the repository. */
export function RunAttributionCheck({ run, repo }: { run: CiRunGroup; repo: RepositoryView }) {
  if (isRunFor(run, repo)) return null;
  return (
    <AttributionCheckPopover
      repo={repo}
      repoCoords={getRunRepoCoords(run)}
      itemLabel="workflow"
      pageSuffix="/actions"
    />
  );
}
