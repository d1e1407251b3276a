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

/** When there was something to run; "unread" where neither the device nor a git server tells. */
export type Beginning = number | "reading" | "unread";

/** By the key of the run: of those whose date decides if a maintainer's word speaks for them. */
export type Beginnings = ReadonlyMap<string, Beginning>;

const NO_BEGINNINGS: Beginnings = new Map();

export function requestsBehindRuns(
  repo: Authority,
  sources: Omit<RequestSources, "beginningOf">,
  beginnings = NO_BEGINNINGS,
): RequestBehind {
  const beginningOf = ({ key }: CiRunGroup) => {
    const beginning = beginnings.get(key) ?? 0;
    return typeof beginning === "number" ? beginning : Number.POSITIVE_INFINITY;
  };
  return once((run) => maintainerRequestBehind(run, repo, { ...sources, beginningOf }));
}

export function runsTrustOf(
  repo: Authority,
  set: CiTrustResolutionSet,
  requestBehind: RequestBehind,
  beginnings = NO_BEGINNINGS,
): RunsTrust {
  return {
    requestBehind,
    ofRun: once((run) => {
      const beginning = beginnings.get(run.key);
      if (beginning === "reading") return { phase: "loading" };
      const trust = resolveRunTrust(set, run, repo, requestBehind(run));
      return beginning === "unread" && trust.phase === "settled" ? { ...trust, coverage: "partial" } : trust;
    }),
    ofJob: (run, job) => resolveJobTrust(set, run, job, repo, requestBehind(run)),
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
