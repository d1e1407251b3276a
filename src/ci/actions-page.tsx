/*
 * Draws the CI page of a repository. The runs are read first, the trust is worked out from them,
 * and both go to the coordinators' card and to the table of runs.
 */
import { useMemo } from "react";
import { useRepoContext } from "@/repo/repo-context";
import { PageHead } from "@/ui/page-head";
import { CoordinatorsSummaryCard } from "./coordinators/coordinator-list";
import { useRepositoryCiRuns } from "./runs/use-ci-runs";
import { WorkflowRunsTable } from "./runs/workflow-runs-table";
import { useRepositoryCiTrust } from "./trust/use-repository-ci-trust";

/** What CI services did for the repository. */
export function ActionsPage() {
  const { repo } = useRepoContext();
  const runs = useRepositoryCiRuns(repo);
  const ciTrust = useRepositoryCiTrust(repo, runs);
  const coordinators = ciTrust.coordinatorState?.coordinators;
  // Undefined until the coordinators are there, which holds back the table's runs too, even loaded
  // ones. An empty list still makes a map, so the runs then pass.
  const availability = useMemo(
    () =>
      coordinators &&
      new Map(coordinators.map((coordinator) => [coordinator.pubkey, coordinator.availability])),
    [coordinators],
  );
  return (
    <div className="mx-auto flex max-w-[1280px] flex-col gap-4 px-4 py-4">
      <PageHead title={`Actions - ${repo.name}`} description="CI workflow runs for this repository" />
      <h1 className="sr-only">Actions</h1>
      <CoordinatorsSummaryCard runs={runs} ciTrust={ciTrust} />
      <WorkflowRunsTable runs={availability && runs} ciTrust={ciTrust} coordinators={availability} />
    </div>
  );
}
