import type { RunsTrust } from "@/ci/trust/runs-trust";
import { useRepositoryCiTrust } from "@/ci/trust/use-repository-ci-trust";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { useRepoContext } from "@/repo/repo-context";

/**
 * How far those who signed these runs of the open repository can be trusted. Undefined for a private one: nobody
 * outside may be asked about it.
 */
export function useRunsTrust(runs: readonly CiRunGroup[] | undefined): RunsTrust | undefined {
  const { repo, git } = useRepoContext();
  const hasRuns = runs !== undefined && runs.length > 0;
  const { runsTrust } = useRepositoryCiTrust(hasRuns && !repo.isPrivate ? repo : undefined, runs, git);
  return repo.isPrivate ? undefined : runsTrust;
}
