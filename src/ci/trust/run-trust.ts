import type { CiRunGroup, CiRunJob } from "@/events/ci/ci-run-groups";
import { type Authority, isAlsoForOthers, isRunFor } from "./maintainer-requests";
import { isOrdered, type MaintainerRequest } from "./run-request";
import {
  type CiTrustEvidence,
  type CiTrustResolution,
  type CiTrustResolutionSet,
  combineCoverage,
  lookupCiTrustResolution,
  settleCiTrustResolution,
} from "./trust-classification";

/**
 * What is known of the run's coordinator with regard to this run: that it is asked for its service today says nothing
 * about a run from before, nor that it was once about a run after the maintainers had stopped it.
 */
export function resolveRunTrust(
  set: CiTrustResolutionSet | undefined,
  run: CiRunGroup,
  repo: Authority,
  request: MaintainerRequest | undefined,
): CiTrustResolution {
  const coordinator = resolveServiceTrust(set, run.pubkey);
  const directions = request ? [directionBy(request)] : [];
  // What a maintainer signed needs nothing else: whoever is being looked up meanwhile can't hold it up.
  if (coordinator.phase === "loading")
    return request ? settleCiTrustResolution(directions, "complete") : coordinator;
  const others = coordinator.evidence
    .filter(({ kind }) => kind !== "maintainer-request")
    .map((evidence) =>
      evidence.kind === "historical-maintainer-request" || !isOwnAccord(run, repo)
        ? withoutWeight(evidence)
        : evidence,
    );
  return settleCiTrustResolution([...directions, ...others], coordinator.coverage);
}

/**
 * Whether the coordinator ran it for the repository of its own accord, so that it matters who that is. Services run for
 * everybody in copies of their own, and many take orders from anybody.
 */
function isOwnAccord(run: CiRunGroup, repo: Authority): boolean {
  return isRunFor(run, repo) && !isAlsoForOthers(run, repo) && !isOrdered(run);
}

/** People can read it, and it speaks for nothing. */
function withoutWeight(evidence: CiTrustEvidence): CiTrustEvidence {
  return { ...evidence, classification: "no-known-context" };
}

/** What is known of a service whatever it runs: that it was asked for single runs says nothing about anything else. */
export function resolveServiceTrust(
  set: CiTrustResolutionSet | undefined,
  pubkey: string,
): CiTrustResolution {
  const resolution = lookupCiTrustResolution(set, pubkey);
  if (resolution.phase === "loading") return resolution;
  return settleCiTrustResolution(
    resolution.evidence.filter(({ scope }) => scope !== "run"),
    resolution.coverage,
  );
}

function directionBy({ source, event }: MaintainerRequest): CiTrustEvidence {
  return {
    kind: "maintainer-request",
    classification: "maintainer-directed",
    scope: "run",
    ...(event && { authors: [event.pubkey] }),
    ...(source === "manual"
      ? {
          summary: "Requested by a maintainer",
          detail: "A confirmed repository maintainer manually requested this workflow run.",
        }
      : {
          summary: "Covered by a maintainer request",
          detail:
            "A confirmed repository maintainer's service request was active when this workflow run started.",
        }),
  };
}

/** What is known of the provider that signed one job of the run. */
export function resolveJobTrust(
  set: CiTrustResolutionSet | undefined,
  run: CiRunGroup,
  job: CiRunJob,
  repo: Authority,
  request: MaintainerRequest | undefined,
): CiTrustResolution {
  const provider = resolveServiceTrust(set, job.result.pubkey);
  const coordinator = resolveServiceTrust(set, run.pubkey);
  if (provider.phase === "loading" || coordinator.phase === "loading") return { phase: "loading" };
  if (!request && !isOwnAccord(run, repo))
    return settleCiTrustResolution(provider.evidence.map(withoutWeight), provider.coverage);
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
