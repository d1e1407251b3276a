/*
 * Lays out one run from top to bottom: the timeline, where it ran, the wait of a pending run,
 * finished jobs as cards, and jobs still in progress as plain rows. The run and the clock come
 * from the caller, while the repository and the reader's own rights come from hooks.
 */
import { ownCoordinatesOf } from "@/ci/trust/maintainer-requests";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { useOwnRights } from "@/repo/use-own-rights";
import { Name } from "@/ui/name";
import { CiStatusIcon } from "./ci-status-icon";
import { JobResultCard } from "./job-result-card";
import { RunTimeline } from "./run-timeline";
import { pendingRunTimingText } from "./run-timing-text";
import { useMissingJobs } from "./use-missing-jobs";

/** All that is known of one run. */
export function RunDetail({
  run,
  nowSeconds,
  trust,
}: {
  run: CiRunGroup;
  /** Ticks while the run is under way. */
  nowSeconds: number;
  /**
   * When undefined, the job cards are drawn all the same, with no trust resolution.
   */
  trust: RunsTrust | undefined;
}) {
  const { repo } = useRepoContext();
  // All three must hold: the right to CI, a workflow result to start from, and a run that is no
  // longer pending. Otherwise the timeline gets an empty list of repositories to retry for.
  const canRetry = useOwnRights().ci && run.workflowResult !== undefined && run.status !== "pending";
  useMissingJobs(run);
  const { runner, platform, pendingRun, jobs, inProgressJobs } = run;
  // Either may be missing: one alone stands without the dot, and with neither the text is empty
  // and its paragraph is left out.
  const place = [runner, platform].filter(Boolean).join(" · ");
  return (
    <div className="flex flex-col gap-3">
      <RunTimeline run={run} nowSeconds={nowSeconds} retryFor={canRetry ? ownCoordinatesOf(run, repo) : []} />
      {place && <p className="text-xs text-muted">{place}</p>}
      {pendingRun && (
        <p className="flex items-center gap-2 text-sm">
          <CiStatusIcon status="pending" decorative />
          Workflow {pendingRunTimingText(pendingRun, nowSeconds)}
          <EventActionBar event={pendingRun.event} className="ml-auto" />
        </p>
      )}
      {jobs.map((job) => (
        <JobResultCard key={job.jobId} job={job} trustResolution={trust?.ofJob(run, job)} />
      ))}
      {inProgressJobs.map((jobId, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a job may be named twice
        <p key={position} className="flex items-center gap-2 text-sm">
          <CiStatusIcon status="pending" decorative />
          <Name className="font-mono text-xs">{jobId}</Name>
          <span className="text-muted">in progress</span>
        </p>
      ))}
    </div>
  );
}
