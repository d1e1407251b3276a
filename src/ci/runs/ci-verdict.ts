import { type Authority, isRunFor } from "@/ci/trust/maintainer-requests";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import {
  type CiTrustResolution,
  combineCiTrustResolutions,
  isKnownToProject,
} from "@/ci/trust/trust-classification";
import { type CiRunGroup, getRunRepoCoords, outcomeOf } from "@/events/ci/ci-run-groups";
import { aggregateCiStatus, type CiStatus, summarizeJobStatuses } from "@/events/ci/ci-status";
import { groupBy } from "@/lib/group-by";

/** What CI says of one commit or pull request. */
export interface CiVerdict {
  readonly status: CiStatus;
  /** For example "1 failed, 2 successful". */
  readonly summary: string;
  /** How far those who say so can be trusted: the weakest decides. Undefined where nobody is asked about signers. */
  readonly trust: CiTrustResolution | undefined;
  /** What strangers report besides, and doesn't count. */
  readonly others: readonly CiRunGroup[];
}

/** Where the project's own CI ran, it alone decides: anybody can publish a result, and nobody else could take it back. */
export function verdictOf(
  runs: readonly CiRunGroup[],
  repo: Authority,
  /** Undefined for a private repository, where nobody is asked about signers. */
  trust: RunsTrust | undefined,
  /** Those by which the project gets its commits, for the mark of a commit. */
  ownPullRequests?: ReadonlySet<string>,
): CiVerdict | undefined {
  const { own, others } = splitByOrigin(runs, trust);
  const heard = own.length > 0 ? own : others;
  const counted = latestAttempts(ownPullRequests ? runsOfCommit(heard, ownPullRequests) : heard, {
    isRepeat: (run) =>
      trust ? trust.requestBehind(run)?.source === "manual" : outcomeOf(run)?.manualTriggerRef !== undefined,
    isElsewhere: (run) => !isRunFor(run, repo),
  });
  const status = aggregateCiStatus(counted.map((run) => run.status));
  if (!status) return undefined;
  return {
    status,
    summary: summarizeJobStatuses(counted),
    trust: trust && combineCiTrustResolutions(counted.map(trust.ofRun)),
    others: own.length > 0 ? others : [],
  };
}

/**
 * Beside a commit, runs for pull requests count only where there are no others: they have fewer rights and more rules. And
 * anybody can propose a commit that is there already: only that speaks for it by which the project got it.
 */
function runsOfCommit(
  runs: readonly CiRunGroup[],
  ownPullRequests: ReadonlySet<string>,
): readonly CiRunGroup[] {
  const ofCommit = runs.filter(({ prRootId }) => !prRootId);
  return ofCommit.length > 0 ? ofCommit : runs.filter(({ prRootId = "" }) => ownPullRequests.has(prRootId));
}

/** The runs of the project's own CI, and those that anybody may have invented. */
export function splitByOrigin(
  runs: readonly CiRunGroup[],
  trust: RunsTrust | undefined,
): { own: readonly CiRunGroup[]; others: readonly CiRunGroup[] } {
  if (!trust) return { own: runs, others: [] };
  const isOwn = (run: CiRunGroup) => isKnownToProject(trust.ofRun(run));
  return { own: runs.filter(isOwn), others: runs.filter((run) => !isOwn(run)) };
}

interface AttemptRules {
  /** Whether a maintainer had it run once more. */
  isRepeat(run: CiRunGroup): boolean;
  isElsewhere(run: CiRunGroup): boolean;
}

/**
 * The runs that count: one that was repeated makes way for what came of it later. Only whoever signed a run can replace it,
 * and only for the same workflow, commit and branch or pull request: a success of anything else leaves a failure standing.
 * So does one in another repository: anybody may have the same service run the same commit in a copy of their own.
 */
function latestAttempts(runs: readonly CiRunGroup[], { isRepeat, isElsewhere }: AttemptRules): CiRunGroup[] {
  const subjectOf = (run: CiRunGroup) => {
    const { pubkey, workflowPath, commitId, prRootId, branchRef } = run;
    const elsewhere = isElsewhere(run) ? getRunRepoCoords(run).toSorted() : [];
    return JSON.stringify([pubkey, elsewhere, workflowPath, commitId, prRootId ?? branchRef]);
  };
  const comparable = runs.filter(({ workflowPath, commitId }) => workflowPath && commitId);
  const latest = new Set(
    [...groupBy(comparable, subjectOf).values()].flatMap((attempts) => latestByCause(attempts, isRepeat)),
  );
  return runs.filter((run) => !run.workflowPath || !run.commitId || latest.has(run));
}

/**
 * What sets a run off decides on its jobs, of which a comment or the night may need none: it makes way for the next of its
 * kind, or for a repeat by hand, which counts for all.
 */
function latestByCause(
  attempts: readonly CiRunGroup[],
  isRepeat: AttemptRules["isRepeat"],
): readonly CiRunGroup[] {
  const repeats = attempts.filter(isRepeat);
  const causes = groupBy(
    attempts.filter((run) => !isRepeat(run)),
    ({ trigger }) => trigger,
  );
  if (causes.size === 0) return newestOf(repeats);
  return [...causes.values()].flatMap((alike) => newestOf([...alike, ...repeats]));
}

function newestOf(runs: readonly CiRunGroup[]): readonly CiRunGroup[] {
  const time = runs.reduce((latest, { createdAt }) => Math.max(latest, createdAt), 0);
  return runs.filter(({ createdAt }) => createdAt === time);
}
