/*
 * Builds the page of one CI key from its provider advertisement, its coordinator advertisement and
 * the job results it signed. The address gives the key and relay hints, and an address without a
 * valid key ends at the not-found page. Provider gathers the readings, derives the roles and picks
 * badges, dot and subtitle from them. Trust is looked up for the key first and then extended with
 * evidence from jobs that coordinators accepted.
 */
import { useMemo } from "react";
import { useParams, useSearchParams } from "react-router";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { buildUserPath } from "@/links/person-identifier";
import { combineReadings, mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { NotFoundPage } from "@/ui/not-found-page";
import { CiIdentityCard, CiIdentityFrame, IdentityLink } from "../coordinators/ci-identity-frame";
import { DotBadge } from "../coordinators/dot-badge";
import {
  useCoordinatorAdvertisementState,
  useProviderAdvertisementState,
} from "../coordinators/use-advertisement";
import { useIsLive } from "../coordinators/use-is-live";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import {
  type CiTrustResolution,
  lookupCiTrustResolution,
  settleCiTrustResolution,
} from "../trust/trust-classification";
import { useCiIdentityTrust } from "../trust/use-ci-identity-trust";
import { ProviderAdvertisementCard } from "./provider-advertisement-card";
import { ProviderJobHistory } from "./provider-job-history";
import { type AcceptanceEvidence, useAcceptanceEvidence } from "./use-acceptance-evidence";
import { useObservedJobResults } from "./use-observed-job-results";

/** The page of the key that an address names, which has run CI jobs or says that it can. */
export function ProviderPage() {
  const { providerIdentifier = "" } = useParams();
  const [query] = useSearchParams();
  const pubkey = pubkeyFromIdentifier(providerIdentifier);
  if (pubkey === undefined) return <NotFoundPage />;
  // The key makes React mount a fresh Provider when the address changes to another pubkey, so no
  // state of the former one carries over. Repeated parameters all count: ?relay=a&relay=b gives
  // two hints.
  return <Provider key={pubkey} pubkey={pubkey} relayHints={query.getAll("relay")} />;
}

/**
 * What has been found so far. A role can turn true while other relays are still being read, so
 * isSettled matters only where no role is known.
 */
interface Roles {
  isProvider: boolean;
  isCoordinator: boolean;
  hasJobs: boolean;
  /** Nothing more is to be expected. */
  isSettled: boolean;
}

/**
 * The first match wins, so the order ranks the evidence: an advertised provider, then observed
 * jobs, then a coordinator. While relays answer, the text may go from "Resolving" to the
 * coordinator sentence and on to the provider one.
 */
function subtitleOf({ isProvider, isCoordinator, hasJobs, isSettled }: Roles): string {
  if (isProvider) return "Signed provider capabilities and execution identity.";
  if (hasJobs)
    return "Signed Job Results show that this key executed CI jobs; no current provider advertisement was found.";
  if (isCoordinator)
    return "A signed coordinator advertisement was found; no provider advertisement or observed Job Result was found.";
  return isSettled
    ? "No signed provider or coordinator role evidence was found on the available relays."
    : "Resolving signed CI roles and capabilities.";
}

function withAcceptance(
  own: CiTrustResolution,
  { reading, evidence }: AcceptanceEvidence,
): CiTrustResolution {
  if (own.phase === "loading") return own;
  // Evidence of acceptance could still change "no-known-context", so that verdict is held back as
  // loading. Any other classification shows at once.
  if (reading === "loading") return own.classification === "no-known-context" ? { phase: "loading" } : own;
  // The classification is worked out again from both lists together. Gaps in the acceptance
  // reading make the coverage partial; otherwise the coverage of the key's own resolution stands.
  return settleCiTrustResolution(
    [...own.evidence, ...evidence],
    mayLackSome(reading) ? "partial" : own.coverage,
  );
}

function Provider({ pubkey, relayHints }: { pubkey: string; relayHints: readonly string[] }) {
  const provider = useProviderAdvertisementState(pubkey);
  const coordinator = useCoordinatorAdvertisementState(pubkey);
  const observed = useObservedJobResults(pubkey, relayHints);
  // useMemo keeps the same array from render to render, so the hook doesn't get a new list each
  // time.
  const trust = useCiIdentityTrust({ extraIdentities: useMemo(() => [pubkey], [pubkey]) });
  // Works from the observed jobs, so it has to come after them.
  const accepted = useAcceptanceEvidence(pubkey, observed, relayHints);
  const resolution = withAcceptance(lookupCiTrustResolution(trust, pubkey), accepted);
  // Being live is judged apart from having a role: an expired advertisement still gives its badge,
  // but as offline.
  const isProviderLive = useIsLive(provider.advertisement);
  const isCoordinatorLive = useIsLive(coordinator.advertisement);

  // isSettled waits for all three searches, since any of them may still bring a role. Trust has
  // its own loading phase and isn't part of it.
  const roles: Roles = {
    isProvider: provider.advertisement !== undefined,
    isCoordinator: coordinator.advertisement !== undefined,
    hasJobs: observed.jobs.length > 0,
    isSettled: combineReadings([provider.reading, coordinator.reading, observed.reading]) !== "loading",
  };
  // One live role is enough. A live coordinator whose provider advertisement has expired gets a
  // live dot next to an "Offline provider" badge.
  const dot =
    isProviderLive || isCoordinatorLive
      ? ({ tone: "live", label: "At least one advertised CI role is live" } as const)
      : ({ tone: "offline", label: "Advertised CI roles are offline" } as const);
  // The dot speaks of advertised roles only. A key known just by its jobs gets none, and the
  // "Observed provider" badge instead.
  return (
    <CiIdentityFrame
      pubkey={pubkey}
      titleSuffix="CI identity"
      description="CI identity, observed signed roles, capabilities, and trust context"
      dot={roles.isProvider || roles.isCoordinator ? dot : undefined}
      badges={
        <>
          {roles.isProvider && (
            <DotBadge tone={isProviderLive ? "live" : "offline"}>
              {isProviderLive ? "Live provider" : "Offline provider"}
            </DotBadge>
          )}
          {!roles.isProvider && roles.hasJobs && <DotBadge tone="ready">Observed provider</DotBadge>}
          {roles.isCoordinator && (
            <DotBadge tone={isCoordinatorLive ? "live" : "offline"}>
              {isCoordinatorLive ? "Live coordinator" : "Offline coordinator"}
            </DotBadge>
          )}
          <CiTrustBadge resolution={resolution} />
        </>
      }
      subtitle={subtitleOf(roles)}
      links={
        roles.isCoordinator && (
          <IdentityLink to={`/coordinator${buildUserPath(pubkey)}`}>Coordinator profile</IdentityLink>
        )
      }
      aside={
        <CiIdentityCard title="CI trust context" mark={<CiTrustBadge resolution={resolution} />}>
          <div className="space-y-3 text-sm text-muted">
            <p>
              This global view uses verified identity evidence and viewer-relative network activity. A
              repository view can additionally show an accepted result from an independently contextual
              coordinator.
            </p>
            <p>
              A provider signs the direct execution claim. Trust context does not guarantee the job output or
              make the provider a repository maintainer.
            </p>
          </div>
        </CiIdentityCard>
      }
    >
      <ProviderAdvertisementCard
        advertisement={provider.advertisement}
        reading={provider.reading}
        hasObservedJobs={roles.hasJobs}
      />
      <ProviderJobHistory observed={observed} />
    </CiIdentityFrame>
  );
}
