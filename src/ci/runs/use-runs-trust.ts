import { useMemo } from "react";
import { useRepositoryCiTrust } from "@/ci/trust/use-repository-ci-trust";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { useRepoContext } from "@/repo/repo-context";
import { type RunsTrust, runsTrustOf } from "./runs-trust";

/**
 * How far those who signed these runs of the open repository can be trusted. Undefined for a private one: nobody
 * outside may be asked about it.
 */
export function useRunsTrust(runs: readonly CiRunGroup[] | undefined): RunsTrust | undefined {
  const { repo } = useRepoContext();
  const hasRuns = runs !== undefined && runs.length > 0;
  const { trust, coordinatorState } = useRepositoryCiTrust(
    hasRuns && !repo.isPrivate ? repo : undefined,
    runs,
  );
  return useMemo(
    () => (repo.isPrivate ? undefined : runsTrustOf(repo, { trust, coordinatorState })),
    [repo, trust, coordinatorState],
  );
}
