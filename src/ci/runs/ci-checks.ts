import { type CiRunGroup, latestAttempts } from "@/events/ci/ci-run-groups";
import { aggregateCiStatus, type CiStatus } from "@/events/ci/ci-status";

/** The runs of something that has one current commit at a time. */
export interface CiChecks {
  runs: readonly CiRunGroup[];
  currentRuns: readonly CiRunGroup[];
  olderRuns: readonly CiRunGroup[];
  /** That of the current runs; undefined when there are none. */
  status: CiStatus | undefined;
}

/** Patches needn't name the commits that they give. No run is known to be of these: each may be of an earlier version. */
export function checksOf(runs: readonly CiRunGroup[], commitId: string | undefined): CiChecks {
  const isCurrent = (run: CiRunGroup) => commitId !== undefined && run.commitId === commitId;
  const currentRuns = runs.filter(isCurrent);
  const olderRuns = runs.filter((run) => !isCurrent(run));
  const status = aggregateCiStatus(latestAttempts(currentRuns).map((run) => run.status));
  return { runs, currentRuns, olderRuns, status };
}
