/*
 * Draws the life of a run as a row of steps, from the request through queue and start to its
 * status, joined by lines that carry the time between them. A step shows only when its moment or
 * event is known, so the lines connect whichever neighbours are there. Times come from the run
 * itself, while the request comes from a hook that may find it later, so the row can grow after it
 * was first drawn.
 */
import type { ReactNode } from "react";
import { type CiRunGroup, getRunTiming } from "@/events/ci/ci-run-groups";
import { type CiStatus, ciStatusLabel } from "@/events/ci/ci-status";
import type { RepoCoordinate } from "@/events/coordinates";
import { UserLink } from "@/identity/people/user-link";
import { formatDuration } from "@/lib/time-text";
import { mergeClassNames } from "@/ui/class-names";
import { useRelativeTime } from "@/ui/ticking-time";
import { CiStatusIcon } from "./ci-status-icon";
import { RetryWorkflowButton } from "./retry-workflow-button";
import { useCiRequestEvent } from "./use-ci-request-event";

/** The time from one moment to another; nothing when either is unknown or they come the wrong way round. */
function between(start: number | undefined, end: number | undefined): string | undefined {
  // The order is not compared here: a reversed pair reaches formatDuration as a negative number,
  // for which it gives nothing.
  return start === undefined || end === undefined ? undefined : formatDuration(end - start);
}

/** Who asked for a run, how long it waited and ran, and what became of it. */
export function RunTimeline({
  run,
  nowSeconds,
  retryFor,
}: {
  run: CiRunGroup;
  /** Ticks while the run is under way. */
  nowSeconds: number;
  /** The repositories for which whoever looks may have it run again; none for most people. */
  retryFor: readonly RepoCoordinate[];
}) {
  // Without a completion time the last line counts up to nowSeconds, but only while the status is
  // pending. A finished run that lacks the time gets a line with no duration instead of one that
  // keeps growing.
  const { queuedAt, startedAt, completedAt, queuePosition } = getRunTiming(run);
  const request = useCiRequestEvent(run);
  // A run that was queued and started at the same second did not wait, so its queue step is left
  // out and the request connects straight to the start. Queued at 700 with no start yet does count
  // as waiting.
  const waited = queuedAt !== undefined && queuedAt !== startedAt;
  // A retry refers to the signed result, so a run that has none offers no button even to those who
  // may retry.
  const retried = retryFor.length > 0 ? run.workflowResult?.event : undefined;
  // A status alone makes no timeline. This return has to stay below the hook call above, since
  // hooks must run in the same order on each render.
  if (queuedAt === undefined && startedAt === undefined && !request && !retried) return null;
  return (
    <div className="flex flex-wrap items-center gap-2 sm:flex-nowrap sm:gap-0">
      {request && (
        <>
          <RunTimelineStep
            label={request.source === "manual" ? "Manual replay" : "Service requested"}
            detail={
              <>
                <UserLink pubkey={request.event.pubkey} avatarSize="xs" className="text-ink" />
                <Ago unixSeconds={request.event.created_at} />
              </>
            }
          />
          {(waited || startedAt !== undefined) && (
            <RunTimelineConnector duration={between(request.event.created_at, queuedAt ?? startedAt)} />
          )}
        </>
      )}
      {waited && (
        <RunTimelineStep
          label="Queued"
          detail={
            <span>
              <Ago unixSeconds={queuedAt} />
              {queuePosition !== undefined && ` (position ${queuePosition})`}
            </span>
          }
        />
      )}
      {waited && startedAt !== undefined && <RunTimelineConnector duration={between(queuedAt, startedAt)} />}
      {startedAt !== undefined && (
        <>
          <RunTimelineStep label="Started" detail={<Ago unixSeconds={startedAt} />} />
          <RunTimelineConnector
            duration={between(startedAt, completedAt ?? (run.status === "pending" ? nowSeconds : undefined))}
          />
        </>
      )}
      <span className="flex shrink-0 flex-wrap items-center gap-2 sm:not-first:ml-2">
        <RunStatusPill run={run} />
        {retried && <RetryWorkflowButton workflowResult={retried} repositories={retryFor} />}
      </span>
    </div>
  );
}

/**
 * A component of its own, because the steps appear conditionally and a hook may not be called that
 * way inside RunTimeline.
 */
function Ago({ unixSeconds }: { unixSeconds: number }) {
  return <span>{useRelativeTime(unixSeconds)}</span>;
}

function RunTimelineStep({ label, detail }: { label: string; detail: ReactNode }) {
  return (
    <div className="min-w-0 rounded-md border bg-surface px-3 py-1.5 text-xs">
      <div className="font-medium">{label}</div>
      <div className="flex min-w-0 flex-col text-muted">{detail}</div>
    </div>
  );
}

/**
 * The line runs the full width behind the duration, whose page-coloured background cuts the gap
 * for the text. Small screens hide it, as the steps wrap there and a line would join nothing.
 */
function RunTimelineConnector({ duration }: { duration: string | undefined }) {
  return (
    <div className="relative flex min-w-12 flex-1 items-center justify-center text-xs text-muted max-sm:hidden">
      <span aria-hidden className="absolute inset-x-0 border-t" />
      {duration && <span className="relative rounded-full bg-page px-1.5 tabular-nums">{duration}</span>}
    </div>
  );
}

/**
 * The Record type demands an entry for each status, so adding one to CiStatus fails to compile
 * until it has a look here.
 */
const PILL_LOOKS: Readonly<Record<CiStatus, string>> = {
  success: "bg-open-soft text-open",
  failure: "bg-closed-soft text-danger",
  timed_out: "bg-closed-soft text-danger",
  startup_failure: "bg-closed-soft text-danger",
  pending: "bg-warning-soft text-warning",
  neutral: "bg-raised text-muted",
  cancelled: "bg-raised text-muted",
  skipped: "bg-raised text-muted",
};

function RunStatusPill({ run: { status } }: { run: CiRunGroup }) {
  // The icon is marked decorative because the label beside it already says the status.
  return (
    <span
      className={mergeClassNames(
        "inline-flex h-7 items-center gap-1.5 rounded-full px-2.5 text-xs font-medium whitespace-nowrap",
        PILL_LOOKS[status],
      )}
    >
      <CiStatusIcon status={status} className="size-3.5" decorative />
      {ciStatusLabel(status)}
    </span>
  );
}
