import type { CiRunGroup } from "@/events/ci/ci-run-groups";

/** The runs of something that has one current commit at a time. */
export interface CiChecks {
  runs: readonly CiRunGroup[];
  currentRuns: readonly CiRunGroup[];
  olderRuns: readonly CiRunGroup[];
}

/** Patches needn't name the commits that they give. No run is known to be of these: each may be of an earlier version. */
export function checksOf(runs: readonly CiRunGroup[], commitId: string | undefined): CiChecks {
  const isCurrent = (run: CiRunGroup) => commitId !== undefined && run.commitId === commitId;
  return { runs, currentRuns: runs.filter(isCurrent), olderRuns: runs.filter((run) => !isCurrent(run)) };
}
