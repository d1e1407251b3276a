/** How a job or a whole run ended. */
export type CiConclusion =
  "success" | "failure" | "neutral" | "cancelled" | "skipped" | "timed_out" | "startup_failure";

export type CiStatus = CiConclusion | "pending";

/** What a run is called on screen. */
export type RunDisplayState =
  "running" | "queued" | "success" | "failure" | "neutral" | "skipped" | "cancelled";

const STATUS_LABELS: Readonly<Record<CiStatus, string>> = {
  success: "Successful",
  failure: "Failed",
  neutral: "Neutral",
  cancelled: "Cancelled",
  skipped: "Skipped",
  timed_out: "Timed out",
  startup_failure: "Startup failed",
  pending: "In progress",
};

export const RUN_DISPLAY_STATE_LABELS: Readonly<Record<RunDisplayState, string>> = {
  running: "Running",
  queued: "Queued",
  success: "Success",
  failure: "Failure",
  neutral: "Neutral",
  skipped: "Skipped",
  cancelled: "Cancelled",
};

/** The first of these that occurs speaks for all jobs of a run. */
const BY_WEIGHT: readonly CiStatus[] = [
  "startup_failure",
  "timed_out",
  "failure",
  "pending",
  "cancelled",
  "success",
  "neutral",
  "skipped",
];

/** Reads what a CI service wrote; whatever it means by another word, it is no success. */
export function normalizeCiConclusion(text: string | undefined): CiConclusion {
  const status = BY_WEIGHT.find((known) => known === text);
  return status && status !== "pending" ? status : "startup_failure";
}

export function aggregateCiStatus(statuses: readonly CiStatus[]): CiStatus | undefined {
  return BY_WEIGHT.find((status) => statuses.includes(status));
}

export function ciStatusLabel(status: CiStatus): string {
  return STATUS_LABELS[status];
}

/** For example "2 failed, 1 successful". */
export function summarizeJobStatuses(jobs: readonly { status: CiStatus }[]): string {
  return BY_WEIGHT.flatMap((status) => {
    const count = jobs.filter((job) => job.status === status).length;
    return count > 0 ? [`${count} ${ciStatusLabel(status).toLowerCase()}`] : [];
  }).join(", ");
}
