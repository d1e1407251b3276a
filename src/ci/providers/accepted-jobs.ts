import type { NostrEvent } from "applesauce-core/helpers/event";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { isControlFor } from "../coordinators/coordinator-state";
import { indexRepositories, type NetworkRepository } from "../trust/network-evidence";
import { maintainerRequestBehind } from "../trust/run-request";
import type { CiTrustEvidence } from "../trust/trust-classification";

interface Network {
  /** Whom the viewer follows. */
  readonly people: readonly string[];
  readonly repositories: readonly NetworkRepository[];
  readonly events: readonly NostrEvent[];
}

/**
 * What speaks for a provider: that a coordinator accepted its jobs in a run that somebody whom the viewer follows had asked
 * for, for a repository of their own. The runs are those with jobs of this provider.
 */
export function acceptanceEvidence(
  runs: readonly CiRunGroup[],
  { people, repositories, events }: Network,
): CiTrustEvidence[] {
  const followed = new Set(people);
  const asked = events.filter(({ pubkey }) => followed.has(pubkey));
  const requests = new Map(asked.map((event) => [event.id, event]));
  const controls = readServiceControls(asked);
  const repositoriesIn = indexRepositories(repositories);
  const isAskedFor = (run: CiRunGroup) => {
    const event = outcomeOf(run)?.event;
    return (
      event !== undefined &&
      repositoriesIn(event).some((repository) => {
        const serviceControls = controls.filter((control) => isControlFor(control, repository));
        return maintainerRequestBehind(run, repository, { requests, serviceControls }) !== undefined;
      })
    );
  };
  return runs.some(isAskedFor) ? [ACCEPTED_IN_NETWORK] : [];
}

const ACCEPTED_IN_NETWORK: CiTrustEvidence = {
  kind: "coordinator-delegation",
  classification: "seen-in-your-network",
  summary: "Accepted by a coordinator seen in your network",
  detail:
    "Someone you follow asked a coordinator to run CI for a repository they maintain, and its signed Workflow Result accepted a Job Result of this key there. This is not an endorsement.",
  scope: "historical",
};
