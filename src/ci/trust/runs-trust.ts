import type { CiRunGroup, CiRunJob } from "@/events/ci/ci-run-groups";
import type { Authority } from "./maintainer-requests";
import { type MaintainerRequest, maintainerRequestBehind, type RequestSources } from "./run-request";
import { resolveJobTrust, resolveRunTrust } from "./run-trust";
import type { CiTrustResolution, CiTrustResolutionSet } from "./trust-classification";

/** What a maintainer asked for, where that speaks for the run. */
type RequestBehind = (run: CiRunGroup) => MaintainerRequest | undefined;

/** What speaks for the runs of one repository: all that shows or counts them takes it from here. */
export interface RunsTrust {
  readonly requestBehind: RequestBehind;
  ofRun(run: CiRunGroup): CiTrustResolution;
  ofJob(run: CiRunGroup, job: CiRunJob): CiTrustResolution;
}

export function requestsBehindRuns(repo: Authority, sources: RequestSources): RequestBehind {
  return once((run) => maintainerRequestBehind(run, repo, sources));
}

export function runsTrustOf(
  repo: Authority,
  set: CiTrustResolutionSet,
  requestBehind: RequestBehind,
): RunsTrust {
  return {
    requestBehind,
    ofRun: once((run) => resolveRunTrust(set, run, repo, requestBehind(run))),
    ofJob: (run, job) => resolveJobTrust(set, run, job, repo),
  };
}

/** Rows ask for it each time they are drawn, so it is worked out once for each run. */
function once<Answer>(answer: (run: CiRunGroup) => Answer): (run: CiRunGroup) => Answer {
  const known = new WeakMap<CiRunGroup, { answer: Answer }>();
  return (run) => {
    const found = known.get(run) ?? { answer: answer(run) };
    known.set(run, found);
    return found.answer;
  };
}
