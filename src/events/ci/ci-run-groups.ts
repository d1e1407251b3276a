import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { groupBy } from "@/lib/group-by";
import { isDatedAhead, unixNow } from "@/lib/newest-first";
import type { CiStatus, RunDisplayState } from "./ci-status";
import {
  type CiJobResult,
  type CiRun,
  type CiWorkflowResult,
  readJobResults,
  readRuns,
  readWorkflowResults,
} from "./workflow-records";

export interface CiRunJob {
  jobId: string;
  status: CiStatus;
  result: CiJobResult;
}

/** One run as lists show it: a finished one with its result, or one under way with its progress. */
export interface CiRunGroup {
  key: string;
  /** The coordinator that signed the run's events. */
  pubkey: string;
  commitId?: string;
  workflowPath?: string;
  trigger?: string;
  runner?: string;
  platform?: string;
  branchRef?: string;
  prRootId?: string;
  /** The newest result of each job, by job id. */
  jobs: CiRunJob[];
  workflowResult?: CiWorkflowResult;
  pendingRun?: CiRun;
  inProgressJobs: string[];
  status: CiStatus;
  createdAt: number;
}

interface CiRunTiming {
  queuedAt?: number;
  startedAt?: number;
  /** Undefined as well for an end that no clock shows yet. */
  completedAt?: number;
  queuePosition?: number;
}

/** Tags that say which run an event is about, for coordinators that give their runs no id. */
const IDENTITY_TAGS: ReadonlySet<string> = new Set("a c w o x r E K P e k p runner platform".split(" "));

const identityKeys = new WeakMap<CiWorkflowResult | CiRun, string | undefined>();

/** The same for the progress and the result of one run; undefined when the event can't tell. */
export function ciRunIdentityKey(record: CiWorkflowResult | CiRun): string | undefined {
  if (!identityKeys.has(record)) identityKeys.set(record, readIdentity(record));
  return identityKeys.get(record);
}

function readIdentity(record: CiWorkflowResult | CiRun): string | undefined {
  const { pubkey, workflowRunId, queuedAt } = record;
  if (workflowRunId) return JSON.stringify([pubkey, workflowRunId]);
  if (queuedAt === undefined) return undefined;
  const tags = record.event.tags.filter(([name = ""]) => IDENTITY_TAGS.has(name));
  return JSON.stringify([pubkey, queuedAt, tags.map((tag) => JSON.stringify(tag)).sort()]);
}

type Records = readonly [CiWorkflowResult | CiRun, ...(CiWorkflowResult | CiRun)[]];

/** What the records of one run have in common; what the first one lacks, a later one may tell. */
function factsOf(records: Records) {
  const [first] = records;
  const told = (read: (record: CiWorkflowResult | CiRun) => string | undefined) =>
    records.map(read).find(Boolean);
  return {
    pubkey: first.pubkey,
    commitId: first.commitId,
    workflowPath: first.workflowPath,
    trigger: told((record) => record.trigger),
    runner: told((record) => record.runner),
    platform: told((record) => record.platform),
    branchRef: told((record) => record.branchRef),
    prRootId: told((record) => record.prRootId),
    createdAt: Math.max(...records.map((record) => record.createdAt)),
  };
}

function jobsOf(records: Records, results: ReadonlyMap<string, CiJobResult>): CiRunJob[] {
  const newest = new Map<string, CiJobResult>();
  for (const { eventId, jobId } of records.flatMap((record) => record.jobRefs)) {
    const result = results.get(eventId.toLowerCase());
    if (!result) continue;
    const key = jobId || result.jobId;
    const known = newest.get(key);
    if (!known || result.createdAt > known.createdAt) newest.set(key, result);
  }
  return Array.from(newest, ([jobId, result]) => ({ jobId, status: result.status, result })).sort((a, b) =>
    a.jobId < b.jobId ? -1 : 1,
  );
}

/** Newest first. Progress that has run out or led to a result is left out, so the answer changes with the time. */
function groupCiRuns(
  runs: readonly CiRun[],
  workflowResults: readonly CiWorkflowResult[],
  jobResults: readonly CiJobResult[],
  now = unixNow(),
): CiRunGroup[] {
  const jobs = new Map(jobResults.map((result) => [result.event.id.toLowerCase(), result]));
  const resultsByIdentity = groupBy(workflowResults, ciRunIdentityKey);
  const finished = workflowResults.map((result) => ({
    key: `result:${result.event.id}`,
    ...factsOf([result]),
    jobs: jobsOf([result], jobs),
    workflowResult: result,
    inProgressJobs: [],
    status: result.status,
  }));

  const pending = runs.filter((run) => {
    if (!run.isPending || (run.expiration !== undefined && run.expiration <= now)) return false;
    const identity = ciRunIdentityKey(run);
    // Two results of one identity are two attempts: the progress may be that of a third.
    return identity === undefined || resultsByIdentity.get(identity)?.length !== 1;
  });
  const pendingByKey = groupBy(pending, (run) =>
    run.runId ? `progress:${run.pubkey}:${run.runId}` : `progress:${run.event.id}`,
  );
  const underWay = Array.from(pendingByKey, ([key, records]) => {
    const newest = records.reduce((a, b) => (b.createdAt > a.createdAt ? b : a));
    return {
      key,
      ...factsOf(records),
      jobs: jobsOf(records, jobs),
      pendingRun: newest,
      inProgressJobs: newest.inProgressJobs.sort(),
      status: "pending" as const,
    };
  });
  return [...finished, ...underWay].sort((a, b) => b.createdAt - a.createdAt);
}

/** Groups the events as relays deliver them; those of other kinds are left out. */
export function buildCiRuns(
  workflowResults: readonly NostrEvent[],
  runs: readonly NostrEvent[],
  jobResults: readonly NostrEvent[],
): CiRunGroup[] {
  return groupCiRuns(readRuns(runs), readWorkflowResults(workflowResults), readJobResults(jobResults));
}

/** The coordinator's own word on the run: how it ended, or how it is getting on. */
export function outcomeOf({ workflowResult, pendingRun }: CiRunGroup): CiWorkflowResult | CiRun | undefined {
  return workflowResult ?? pendingRun;
}

export function getRunRepoCoords(run: CiRunGroup): readonly RepoCoordinate[] {
  const own = outcomeOf(run)?.repoCoords ?? [];
  return own.length > 0 ? own : [...new Set(run.jobs.flatMap((job) => job.result.repoCoords))];
}

export function getRunTiming({ workflowResult, pendingRun, jobs }: CiRunGroup): CiRunTiming {
  const earliest = (read: (result: CiJobResult) => number | undefined) => {
    const times = jobs.flatMap((job) => read(job.result) ?? []);
    return times.length > 0 ? Math.min(...times) : undefined;
  };
  return {
    queuedAt: pendingRun?.queuedAt ?? workflowResult?.queuedAt ?? earliest((result) => result.queuedAt),
    startedAt: pendingRun?.startedAt ?? workflowResult?.startedAt ?? earliest((result) => result.startedAt),
    completedAt:
      pendingRun || !workflowResult || isDatedAhead(workflowResult.event)
        ? undefined
        : workflowResult.createdAt,
    queuePosition: pendingRun?.queueRounds,
  };
}

export function runDisplayState({ status, pendingRun }: CiRunGroup): RunDisplayState {
  switch (status) {
    case "pending":
      return pendingRun?.progressStatus === "queued" ? "queued" : "running";
    case "timed_out":
    case "startup_failure":
      return "failure";
    default:
      return status;
  }
}

/** "ci" for ".github/workflows/ci.yml". */
export function workflowNameFromPath(path: string | undefined): string {
  if (!path) return "(workflow)";
  const name = path.slice(path.lastIndexOf("/") + 1) || path;
  return name.replace(/\.ya?ml$/i, "") || name;
}
