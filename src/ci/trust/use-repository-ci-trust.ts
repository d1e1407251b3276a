import { useMemo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import {
  type RepositoryCoordinatorState,
  useRepositoryCoordinatorState,
} from "../coordinators/use-coordinator-state";
import { buildCoordinatorRelationships, type CoordinatorRelationships } from "./coordinator-relationships";
import type { CiTrustResolutionSet } from "./trust-classification";
import { useCiIdentityTrust } from "./use-ci-identity-trust";
import { useMaintainerRequests } from "./use-maintainer-requests";

/** What is known about those who run CI for a repository. */
export interface RepositoryCiTrust {
  readonly coordinatorState: RepositoryCoordinatorState | undefined;
  /** By the coordinator's pubkey. */
  readonly relationships: CoordinatorRelationships;
  readonly trust: CiTrustResolutionSet;
}

const NOBODY = { confirmedMaintainers: [], confirmedMaintainerCoordinates: [] };

export function useRepositoryCiTrust(
  repo: RepositoryView | undefined,
  runs: readonly CiRunGroup[] | undefined,
): RepositoryCiTrust {
  const coordinatorState = useRepositoryCoordinatorState(
    repo?.confirmedMaintainerCoordinates,
    repo?.selectedCoordinate,
    repo?.confirmedMaintainers,
  );
  const maintainerRequests = useMaintainerRequests(repo, runs);
  const { requests } = maintainerRequests;
  const found = useMemo(
    () =>
      buildCoordinatorRelationships({
        runs: runs ?? [],
        repo: repo ?? NOBODY,
        requests,
        serviceControls: coordinatorState?.serviceControls ?? [],
        currentlyRequested: coordinatorState?.currentlyRequestedCoordinatorPubkeys ?? [],
        previouslyRequested: coordinatorState?.previouslyRequestedCoordinatorPubkeys ?? [],
      }),
    [runs, repo, requests, coordinatorState],
  );
  // Most runs that join change nothing about who can be trusted: the rows of all others can stay as they are.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the relationships
  const relationships = useMemo(() => found, [JSON.stringify([...found])]);
  const trust = useCiIdentityTrust({
    repo,
    runs,
    coordinatorRelationships: relationships,
    coordinatorState,
    maintainerRequests,
  });
  return { coordinatorState, relationships, trust };
}
