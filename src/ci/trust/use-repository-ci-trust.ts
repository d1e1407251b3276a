import { useMemo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import type { RepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import {
  type RepositoryCoordinatorState,
  useRepositoryCoordinatorState,
} from "../coordinators/use-coordinator-state";
import { buildCoordinatorRelationships, type CoordinatorRelationships } from "./coordinator-relationships";
import { type RunsTrust, requestsBehindRuns, runsTrustOf } from "./runs-trust";
import type { CiTrustResolutionSet } from "./trust-classification";
import { useBeginnings } from "./use-beginnings";
import { useCiIdentityTrust } from "./use-ci-identity-trust";
import { useMaintainerRequests } from "./use-maintainer-requests";

/** What is known about those who run CI for a repository. */
export interface RepositoryCiTrust {
  readonly coordinatorState: RepositoryCoordinatorState | undefined;
  /** By the coordinator's pubkey. */
  readonly relationships: CoordinatorRelationships;
  /** Of the signers, whatever they run. */
  readonly trust: CiTrustResolutionSet;
  readonly runsTrust: RunsTrust;
}

const NOBODY = { confirmedMaintainers: [], confirmedMaintainerCoordinates: [] };

export function useRepositoryCiTrust(
  repo: RepositoryView | undefined,
  runs: readonly CiRunGroup[] | undefined,
  /** For pages about a few commits, which read them anyway. */
  git?: RepositoryGitPool,
): RepositoryCiTrust {
  const coordinatorState = useRepositoryCoordinatorState(repo);
  const { requests, settled: hasFoundRequests } = useMaintainerRequests(repo, runs);
  const serviceControls = coordinatorState?.serviceControls;
  const sources = useMemo(
    () => ({ requests, serviceControls: serviceControls ?? [] }),
    [requests, serviceControls],
  );
  const beginnings = useBeginnings(repo, runs, sources, git);
  const requestBehind = useMemo(
    () => requestsBehindRuns(repo ?? NOBODY, sources, beginnings),
    [repo, sources, beginnings],
  );
  const found = useMemo(
    () =>
      buildCoordinatorRelationships({
        runs: runs ?? [],
        requestBehind,
        serviceControls: coordinatorState?.serviceControls ?? [],
        currentlyRequested: coordinatorState?.currentlyRequestedCoordinatorPubkeys ?? [],
        previouslyRequested: coordinatorState?.previouslyRequestedCoordinatorPubkeys ?? [],
      }),
    [runs, requestBehind, coordinatorState],
  );
  // Most runs that join change nothing about who can be trusted: the rows of all others can stay as they are.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the relationships
  const relationships = useMemo(() => found, [JSON.stringify([...found])]);
  const trust = useCiIdentityTrust({
    repo,
    runs,
    coordinatorRelationships: relationships,
    coordinatorState,
    hasFoundRequests,
  });
  const runsTrust = useMemo(
    () => runsTrustOf(repo ?? NOBODY, trust, requestBehind, beginnings),
    [repo, trust, requestBehind, beginnings],
  );
  return { coordinatorState, relationships, trust, runsTrust };
}
