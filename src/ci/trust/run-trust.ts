import { type CiRunGroup, type CiRunJob, getRunRepoCoords } from "@/events/ci/ci-run-groups";
import { type CiServiceControl, readServiceControls } from "@/events/ci/coordinator-records";
import { newestControl } from "../coordinators/coordinator-state";
import { type Authority, type MaintainerRequests, requestBehindRun } from "./maintainer-requests";
import {
  type CiTrustEvidence,
  type CiTrustResolution,
  type CiTrustResolutionSet,
  combineCoverage,
  lookupCiTrustResolution,
  settleCiTrustResolution,
} from "./trust-classification";

/** The maintainer who asked for the run, or for the service that it is part of. */
export function ciRunRequesterPubkey(
  run: CiRunGroup,
  maintainers: readonly string[],
  requests: MaintainerRequests,
): string | undefined {
  return requestBehindRun(run, maintainers, requests)?.event.pubkey;
}

/** Undefined when the run doesn't tell when it started. */
export function wasServiceRequestedBeforeRun(
  { pubkey, workflowResult, pendingRun }: CiRunGroup,
  serviceControls: readonly CiServiceControl[],
): boolean | undefined {
  const start =
    workflowResult?.startedAt ?? pendingRun?.startedAt ?? workflowResult?.queuedAt ?? pendingRun?.queuedAt;
  if (start === undefined) return undefined;
  const earlier = serviceControls.filter(
    ({ coordinatorPubkey, event }) => coordinatorPubkey === pubkey && event.created_at <= start,
  );
  return newestControl(earlier)?.isRequest ?? false;
}

/**
 * What is known of the run's coordinator with regard to this run: that it is asked for its service today says nothing
 * about a run from before.
 */
export function resolveRunTrust(
  set: CiTrustResolutionSet | undefined,
  run: CiRunGroup,
  repo: Authority,
  serviceControls: readonly CiServiceControl[],
): CiTrustResolution {
  const coordinator = lookupCiTrustResolution(set, run.pubkey);
  if (!set || coordinator.phase === "loading") return coordinator;
  const others = coordinator.evidence.filter(
    ({ kind, scope }) => kind !== "maintainer-request" || scope !== "current",
  );
  const direction = maintainerDirection(run, repo, serviceControls, set.requests);
  return settleCiTrustResolution(direction ? [direction, ...others] : others, coordinator.coverage);
}

function maintainerDirection(
  run: CiRunGroup,
  { confirmedMaintainers, confirmedMaintainerCoordinates }: Authority,
  serviceControls: readonly CiServiceControl[],
  requests: MaintainerRequests,
): CiTrustEvidence | undefined {
  // Anybody may have the same coordinator run the same commit for a repository of their own.
  const isForThis = getRunRepoCoords(run).some((coordinate) =>
    confirmedMaintainerCoordinates.includes(coordinate),
  );
  if (!isForThis) return undefined;
  const request = requestBehindRun(run, confirmedMaintainers, requests);
  const evidence = {
    kind: "maintainer-request",
    classification: "maintainer-directed",
    scope: "run",
    ...(request && { authors: [request.event.pubkey] }),
  } as const;
  if (request?.source === "manual")
    return {
      ...evidence,
      summary: "Requested by a maintainer",
      detail: "A confirmed repository maintainer manually requested this workflow run.",
    };
  // A coordinator that was told to stop may still name the request from before.
  const named = request ? readServiceControls([request.event]) : [];
  const wasRequested =
    wasServiceRequestedBeforeRun(run, [...serviceControls, ...named]) ?? request !== undefined;
  if (!wasRequested) return undefined;
  return {
    ...evidence,
    summary: "Covered by a maintainer request",
    detail: "A confirmed repository maintainer's service request was active when this workflow run started.",
  };
}

/** What is known of the provider that signed one job of the run. */
export function resolveJobTrust(
  set: CiTrustResolutionSet | undefined,
  run: CiRunGroup,
  job: CiRunJob,
): CiTrustResolution {
  const provider = lookupCiTrustResolution(set, job.result.pubkey);
  const coordinator = lookupCiTrustResolution(set, run.pubkey);
  if (provider.phase === "loading" || coordinator.phase === "loading") return { phase: "loading" };
  const isVouchedFor =
    run.workflowResult !== undefined &&
    job.result.pubkey !== run.pubkey &&
    coordinator.classification !== "no-known-context";
  if (!isVouchedFor) return provider;
  const delegation =
    coordinator.classification === "seen-in-your-network" ? ACCEPTED_IN_NETWORK : ACCEPTED_BY_COORDINATOR;
  return settleCiTrustResolution(
    [...provider.evidence, delegation],
    combineCoverage([provider, coordinator]),
  );
}

const ACCEPTED_IN_NETWORK: CiTrustEvidence = {
  kind: "coordinator-delegation",
  classification: "seen-in-your-network",
  summary: "Accepted by a coordinator seen in your network",
  detail:
    "The coordinator signed a Workflow Result accepting this provider's Job Result, and separate activity connects that coordinator to repositories maintained by people you follow. This is not an endorsement for this repository, and the association is scoped to this job.",
  scope: "run",
};

const ACCEPTED_BY_COORDINATOR: CiTrustEvidence = {
  kind: "coordinator-delegation",
  classification: "operationally-associated",
  summary: "Accepted by the coordinator",
  detail:
    "The independently contextual coordinator signed a Workflow Result accepting this provider's Job Result. This association is scoped to this job.",
  scope: "run",
};
