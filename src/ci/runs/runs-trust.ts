import type { Authority } from "@/ci/trust/maintainer-requests";
import { type MaintainerRequest, maintainerRequestBehind } from "@/ci/trust/run-request";
import { resolveJobTrust, resolveRunTrust } from "@/ci/trust/run-trust";
import { type CiTrustResolution, combineCiTrustResolutions } from "@/ci/trust/trust-classification";
import type { RepositoryCiTrust } from "@/ci/trust/use-repository-ci-trust";
import type { CiRunGroup, CiRunJob } from "@/events/ci/ci-run-groups";

/** How far those who signed the runs of one repository can be trusted. */
export interface RunsTrust {
  /** What a maintainer asked for, where that speaks for the run. */
  requestBehind(run: CiRunGroup): MaintainerRequest | undefined;
  ofRun(run: CiRunGroup): CiTrustResolution;
  ofJob(run: CiRunGroup, job: CiRunJob): CiTrustResolution;
  /** What holds for all of them: the weakest decides. */
  ofRuns(runs: readonly CiRunGroup[]): CiTrustResolution;
}

/** Rows ask for it each time they are drawn, so it is worked out once for each run. */
export function runsTrustOf(
  repo: Authority,
  { trust, coordinatorState }: Pick<RepositoryCiTrust, "trust" | "coordinatorState">,
): RunsTrust {
  const serviceControls = coordinatorState?.serviceControls ?? [];
  const known = new WeakMap<CiRunGroup, CiTrustResolution>();
  const ofRun = (run: CiRunGroup) => {
    const resolution = known.get(run) ?? resolveRunTrust(trust, run, repo, serviceControls);
    known.set(run, resolution);
    return resolution;
  };
  return {
    requestBehind: (run) => maintainerRequestBehind(run, repo, { requests: trust.requests, serviceControls }),
    ofRun,
    ofJob: (run, job) => resolveJobTrust(trust, run, job),
    ofRuns: (runs) => combineCiTrustResolutions(runs.map(ofRun)),
  };
}
