/*
 * Lists the job results found for a provider key, in rows that lead to the repository, the log and
 * the signed event. Without jobs the reading decides between a placeholder and a notice; with at
 * least one job the list shows, even while relays still answer. Nothing is sorted here, so the
 * caller has to pass the latest jobs first.
 */
import { ciStatusLabel } from "@/events/ci/ci-status";
import type { CiJobResult } from "@/events/ci/workflow-records";
import type { RepoCoordinate } from "@/events/coordinates";
import { shortCommitId } from "@/git/objects/commit-ids";
import { useRepositoryPathFromCoordinate } from "@/identity/names/use-repository-path";
import { isHttpUrl } from "@/lib/safe-url";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { EventActionBar } from "@/repo/event-action-bar";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { useRelativeTime } from "@/ui/ticking-time";
import { CiIdentityCard } from "../coordinators/ci-identity-frame";
import { CiStatusIcon } from "../runs/ci-status-icon";
import type { ObservedJobResults } from "./use-observed-job-results";

/**
 * Limits the rows, not the count. With 40 jobs the badge says 40, 25 rows are drawn and the note
 * below reads "Showing the latest 25 of 40 Job Results found."
 */
const PROVIDER_JOB_ROWS_SHOWN = 25;

/** The jobs that the provider says it ran, the latest first. */
export function ProviderJobHistory({ observed: { jobs, reading } }: { observed: ObservedJobResults }) {
  // Both conditions are needed: the reading alone would hide jobs that have already arrived behind
  // the placeholder.
  if (jobs.length === 0 && reading === "loading")
    return (
      <CiIdentityCard title="Observed job results">
        <div role="img" aria-label="Loading provider job history" className="space-y-3">
          <Skeleton className="h-10" />
          <Skeleton className="h-10" />
          <Skeleton className="h-10" />
        </div>
      </CiIdentityCard>
    );
  // The reading is past "loading" here, but it may still lack some relays, and the notice then
  // adds that the history may be incomplete.
  if (jobs.length === 0)
    return (
      <CiIdentityCard
        title="No Job Results found"
        description="No signed kind:9841 Job Results from this key were found on its available relay hints or configured Git index relays."
      >
        {mayLackSome(reading) && (
          <p className="text-sm text-muted">
            Some relay queries could not be completed, so this history may be incomplete.
          </p>
        )}
      </CiIdentityCard>
    );
  // The two notes under the list are independent. With 10 jobs and a relay that failed, only the
  // second appears; the condition around both keeps an empty block from being drawn when neither
  // applies.
  return (
    <CiIdentityCard
      title="Observed job results"
      mark={<Badge variant="secondary">{jobs.length}</Badge>}
      description="Recent jobs this key claims to have executed. Each row links the signed result to its repository context when available."
    >
      <ul className="divide-y border-y">
        {jobs.slice(0, PROVIDER_JOB_ROWS_SHOWN).map((job) => (
          <ProviderJobRow key={job.event.id} job={job} />
        ))}
      </ul>
      {(jobs.length > PROVIDER_JOB_ROWS_SHOWN || mayLackSome(reading)) && (
        <div className="space-y-1 text-sm text-muted">
          {jobs.length > PROVIDER_JOB_ROWS_SHOWN && (
            <p>{`Showing the latest ${PROVIDER_JOB_ROWS_SHOWN} of ${jobs.length} Job Results found.`}</p>
          )}
          {mayLackSome(reading) && (
            <p>Some relay queries could not be completed; additional jobs may exist elsewhere.</p>
          )}
        </div>
      )}
    </CiIdentityCard>
  );
}

/**
 * Details that a result lacks are left out, and a job without a name shows its id in monospace
 * instead. Of several repository coordinates only the first is shown. The useRelativeTime call
 * stands in the markup but outside every condition, as React asks of hooks.
 */
function ProviderJobRow({ job }: { job: CiJobResult }) {
  const { status, name, jobId, repoCoords, workflowPath, commitId, createdAt, logUrl, event } = job;
  return (
    <li className="flex items-start gap-3 py-3">
      <CiStatusIcon status={status} decorative className="mt-1" />
      <div className="min-w-0 flex-1 space-y-1 wrap-anywhere">
        <p className="flex flex-wrap items-baseline gap-x-2">
          <span className={name ? "font-medium" : "font-mono text-sm"}>{name ?? jobId}</span>
          <span className="text-sm text-muted">{ciStatusLabel(status)}</span>
        </p>
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-xs text-muted">
          {repoCoords[0] && <JobRepository coordinate={repoCoords[0]} />}
          {workflowPath && (
            <code className="rounded-sm bg-raised px-1.5 py-0.5 font-mono">{workflowPath}</code>
          )}
          {commitId && <code className="font-mono">{shortCommitId(commitId)}</code>}
          <span>{useRelativeTime(createdAt)}</span>
          {logUrl && <JobLogLink url={logUrl} />}
        </div>
      </div>
      <EventActionBar event={event} />
    </li>
  );
}

/**
 * A component of its own so that its hook runs only when there is a coordinate; the row can then
 * leave it out without changing its own order of hooks.
 */
function JobRepository({ coordinate }: { coordinate: RepoCoordinate }) {
  return <RepoCoordinateChip coord={coordinate} to={useRepositoryPathFromCoordinate(coordinate)} />;
}

/** Anybody can sign a result: what is no web address is only shown. */
function JobLogLink({ url }: { url: string }) {
  // The text stays visible, so a reader can still see what the signer gave as the log.
  if (!isHttpUrl(url)) return <code className="font-mono">{url}</code>;
  return (
    <a
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      className="touch-target text-accent hover:underline"
    >
      Open full job log
    </a>
  );
}
