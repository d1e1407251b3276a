import { type CiRunGroup, getRunTiming } from "@/events/ci/ci-run-groups";
import { type CiStatus, ciStatusLabel } from "@/events/ci/ci-status";
import type { CiRun } from "@/events/ci/workflow-records";
import { formatDuration, formatRelativeTime } from "@/lib/time-text";

/** How far from now, with a space before it; nothing for a time that is none. */
function ago(unixSeconds: number): string {
  const text = formatRelativeTime(unixSeconds, { addSuffix: true });
  return text ? ` ${text}` : "";
}

export const HAS_FAILED: ReadonlySet<CiStatus> = new Set(["failure", "timed_out", "startup_failure"]);

/** "queued 5 minutes ago (queue position 3)" or "running for 1m 5s". */
export function pendingRunTimingText(run: CiRun, nowSeconds: number): string {
  const { progressStatus, queuedAt, startedAt, createdAt, queueRounds } = run;
  if (progressStatus === "queued") {
    const position = queueRounds === undefined ? "" : ` (queue position ${queueRounds})`;
    return `queued${ago(queuedAt ?? createdAt)}${position}`;
  }
  const start = startedAt ?? queuedAt ?? createdAt;
  const duration = formatDuration(nowSeconds - start);
  return duration ? `running for ${duration}` : `started${ago(start)}`;
}

/** "successful 5 minutes ago"; of a run that failed people also want to know how long it took. */
export function runStatusTimingText(run: CiRunGroup): string {
  const label = ciStatusLabel(run.status).toLowerCase();
  const { startedAt, completedAt } = getRunTiming(run);
  const duration =
    startedAt !== undefined && completedAt !== undefined && HAS_FAILED.has(run.status)
      ? formatDuration(completedAt - startedAt)
      : undefined;
  return duration ? `${label} · ${duration} ·${ago(run.createdAt)}` : `${label}${ago(run.createdAt)}`;
}
