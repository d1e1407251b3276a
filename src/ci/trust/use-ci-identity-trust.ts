import { useEffect, useMemo, useState } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { sortedUnique, unique } from "@/lib/sets";
import { combineReadings } from "@/nostr/subscriptions/relay-progress";
import { useLastKnown } from "@/ui/use-last-known";
import type { RepositoryCoordinatorState } from "../coordinators/use-coordinator-state";
import { type CoordinatorRelationships, coordinatorRelationshipEvidence } from "./coordinator-relationships";
import { repositoryDomainEvidence } from "./repository-domains";
import {
  type CiTrustResolution,
  type CiTrustResolutionSet,
  settleCiTrustResolution,
} from "./trust-classification";
import { useIdentityVerifications } from "./use-identity-verifications";
import { useNetworkCiEvidence } from "./use-network-evidence";
import type { RepositoryRelationship } from "./use-repository-relationship";

interface TrustSources {
  /** The repository that the signers work for, where it is about one. */
  repo?: RepositoryView | undefined;
  runs?: readonly CiRunGroup[] | undefined;
  coordinatorRelationships?: CoordinatorRelationships | undefined;
  /** What the relationships rest on: of all coordinators, or of one. */
  coordinatorState?: RepositoryCoordinatorState | undefined;
  repositoryRelationshipState?: RepositoryRelationship | undefined;
  /** Whether what the runs say they rest on has been looked for; nothing is, where there are no runs. */
  hasFoundRequests?: boolean;
  extraIdentities?: readonly string[] | undefined;
}

const NO_DOMAINS: readonly string[] = [];

/** How far the signers of CI events can be trusted: those of the runs, the coordinators, and any others named. */
export function useCiIdentityTrust(sources: TrustSources): CiTrustResolutionSet {
  const { repo, runs, coordinatorRelationships, coordinatorState, repositoryRelationshipState } = sources;
  const { hasFoundRequests = true, extraIdentities = [] } = sources;
  const signers = useMemo(
    () => unique((runs ?? []).flatMap((run) => [run.pubkey, ...run.jobs.map((job) => job.result.pubkey)])),
    [runs],
  );
  const identityKey = sortedUnique([
    ...extraIdentities,
    ...signers,
    ...(coordinatorState?.coordinators ?? []).map(({ pubkey }) => pubkey),
    ...(coordinatorRelationships?.keys() ?? []),
  ]).join(" ");
  const identities = useMemo(() => (identityKey ? identityKey.split(" ") : []), [identityKey]);
  const domains = repo?.graspServerDomains ?? NO_DOMAINS;
  // Whoever joins waits until those before them are known: to begin anew with each would never end while a stranger
  // signs with one key after another.
  const [examined, setExamined] = useState(identities);
  const verifications = useIdentityVerifications(examined, domains);
  const network = useNetworkCiEvidence(examined);
  const examination = combineReadings([verifications.reading, network.reading]);
  useEffect(() => {
    if (examination !== "loading") setExamined(identities);
  }, [examination, identities]);

  const repositoryState = coordinatorState ?? repositoryRelationshipState;
  const reading = repo ? combineReadings([examination, repositoryState?.reading ?? "loading"]) : examination;
  const isReady = reading !== "loading";
  // Nobody waits for a request that a run names: whoever signed the run may have invented it.
  const coverage = reading === "read" && hasFoundRequests ? "complete" : "partial";

  const resolutions = useMemo(() => {
    if (!isReady) return undefined;
    return new Map<string, CiTrustResolution>(
      examined.map((pubkey) => {
        const evidence = [
          ...coordinatorRelationshipEvidence(coordinatorRelationships?.get(pubkey)),
          ...repositoryDomainEvidence(verifications.identities.get(pubkey) ?? [], domains),
          ...(network.evidence.get(pubkey) ?? []),
        ];
        return [pubkey, settleCiTrustResolution(evidence, coverage)];
      }),
    );
  }, [isReady, examined, coordinatorRelationships, verifications, domains, network, coverage]);

  // What is known of the others stays meanwhile.
  const viewer = useActivePubkey();
  const known = useLastKnown(resolutions, !isReady, [repo?.selectedCoordinate, viewer]);
  return useMemo(() => {
    if (!known) return { phase: "loading", coverage, resolutions: new Map() };
    const newcomers = identities.filter((pubkey) => !known.has(pubkey));
    const all = new Map([...known, ...newcomers.map((pubkey) => [pubkey, { phase: "loading" }] as const)]);
    return { phase: "settled", coverage, resolutions: all };
  }, [known, identities, coverage]);
}
