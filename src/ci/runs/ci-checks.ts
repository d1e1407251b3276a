import { type CiRunGroup, latestAttempts, splitRunsByCommit } from "@/events/ci/ci-run-groups";
import { aggregateCiStatus, type CiStatus } from "@/events/ci/ci-status";

/** The runs of something that has one current commit at a time. */
export interface CiChecks {
  runs: readonly CiRunGroup[];
  currentRuns: readonly CiRunGroup[];
  olderRuns: readonly CiRunGroup[];
  /** That of the current runs; undefined when there are none. */
  status: CiStatus | undefined;
}

/** Without a commit, that of the newest run counts as the current one. */
export function checksOf(runs: readonly CiRunGroup[], commitId?: string): CiChecks {
  const { current, older } = splitRunsByCommit(runs, commitId);
  const status = aggregateCiStatus(latestAttempts(current).map((run) => run.status));
  return { runs, currentRuns: current, olderRuns: older, status };
}
