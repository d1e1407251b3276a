/*
 * Turns the address into one pubkey and draws what is known of that coordinator: its identity, its
 * advertisement and three lists of repositories. A single overview object feeds all of it; the
 * viewer's trust context is worked out from its active statuses, and the ready list from its
 * readiness list. Undefined stands for "not known yet" throughout and ends up as a skeleton, while
 * an empty array is an answer with nothing in it. An empty answer from relays that could not all
 * be read is a third case, shown as a dash in the counts and as a hedged sentence in the lists.
 */
import { Clock, Play, Radar } from "lucide-react";
import { useMemo } from "react";
import { useParams, useSearchParams } from "react-router";
import type { RepoCoordinate } from "@/events/coordinates";
import { useProfile } from "@/identity/people/use-profile";
import { graspServiceDomain } from "@/lib/grasp-service-address";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { Skeleton } from "@/ui/controls/skeleton";
import { NotFoundPage } from "@/ui/not-found-page";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import { useViewerCoordinatorContext } from "../trust/use-viewer-coordinator-context";
import { viewerCoordinatorEvidence } from "../trust/viewer-coordinator-context";
import { CiIdentityFrame } from "./ci-identity-frame";
import { CoordinatorAdvertisementCard } from "./coordinator-advertisement-card";
import { CoordinatorInfrastructureCard } from "./coordinator-infrastructure-card";
import { CoordinatorRepositorySection } from "./coordinator-repositories";
import { CoordinatorTrustContextCard } from "./coordinator-trust-context-card";
import { DotBadge } from "./dot-badge";
import { readyCoordinates } from "./ready-coordinates";
import { type CoordinatorOverview, useCoordinatorOverview } from "./use-coordinator-overview";
import { useIsLive } from "./use-is-live";

/** The page of the coordinator that an address names. */
export function CoordinatorPage() {
  const { coordinatorIdentifier = "" } = useParams();
  const [query] = useSearchParams();
  const pubkey = pubkeyFromIdentifier(coordinatorIdentifier);
  // Leaving early is fine here because the hooks that need a pubkey live in Coordinator, so no
  // hook of this component is skipped.
  if (pubkey === undefined) return <NotFoundPage />;
  // The key mounts a new Coordinator when the address changes to another pubkey, so no state of
  // the former one is carried over. Two identifiers of the same pubkey keep the mounted one.
  return (
    <Coordinator
      key={pubkey}
      pubkey={pubkey}
      graspDomainHint={graspServiceDomain(query.get("grasp") ?? "")}
    />
  );
}

const ONLINE = { tone: "live", label: "Online" } as const;
const OFFLINE = { tone: "offline", label: "Offline" } as const;
/**
 * One shared array, since a literal in the render would be a new object each time and look like a
 * change to hooks that compare by identity.
 */
const NO_STATUSES: CoordinatorOverview["activeStatuses"] = [];

/**
 * The calls build on each other: the overview comes first, the context takes its active statuses
 * and the profile's nip05, and the resolution weighs that context together with how far the
 * reading has come.
 */
function Coordinator({ pubkey, graspDomainHint }: { pubkey: string; graspDomainHint: string | undefined }) {
  const nip05 = useProfile(pubkey)?.nip05;
  const overview = useCoordinatorOverview(pubkey);
  const context = useViewerCoordinatorContext(pubkey, overview?.activeStatuses ?? NO_STATUSES, nip05);
  const reading = overview?.reading ?? "loading";
  const resolution = viewerCoordinatorEvidence(context, reading);
  const isLive = useIsLive(overview?.advertisement);
  const ready = useReadyCoordinates(overview, isLive);
  const hasAnswer = reading !== "loading";
  // Without an advertisement, only a complete reading shows that there is none. Until then neither
  // "Online" nor "Offline" is claimed, because the relay that has it may not have answered.
  const isAdvertisementKnown = overview?.advertisement !== undefined || reading === "read";
  // As long as relays are being asked, nothing found yet doesn't mean that there is none.
  const reported = (statuses: CoordinatorOverview["activeStatuses"] = NO_STATUSES) =>
    hasAnswer || statuses.length > 0 ? statuses.flatMap(asRepository) : undefined;
  // While loading, an empty list gives undefined and two statuses are listed at once; after an
  // answer an empty list stays empty.
  const acting = reported(overview?.activeStatuses);
  const previous = reported(overview?.historicalStatuses);
  // Matters only where nothing was found: lists with entries are shown without this hint.
  const uncertainty = mayLackSome(reading) ? "None found, but some relays could not be read." : undefined;
  // Zero becomes a dash if some relays failed, since it may not be the true number. Undefined
  // passes through and keeps the skeleton, and three found repositories give 3 either way.
  const count = (found: readonly unknown[] | undefined) =>
    found?.length === 0 && uncertainty ? "–" : found?.length;
  // The three lists word their emptiness differently: the ready section hedges only while no
  // readiness list was found, whereas the other two hedge whenever relays could not be read.
  return (
    <CiIdentityFrame
      pubkey={pubkey}
      titleSuffix="CI coordinator"
      description="CI coordinator capabilities, repository activity, readiness targets, relays, and GRASP identity"
      dot={isAdvertisementKnown ? (isLive ? ONLINE : OFFLINE) : undefined}
      badges={
        <>
          {isAdvertisementKnown && (
            <DotBadge tone={isLive ? "live" : "offline"}>
              {isLive ? "Live coordinator" : "Offline coordinator"}
            </DotBadge>
          )}
          <CiTrustBadge resolution={resolution} />
        </>
      }
      subtitle="Signed CI service capabilities and repository activity."
      stats={<CoordinatorStats acting={count(acting)} ready={count(ready)} previous={count(previous)} />}
      aside={
        <>
          <CoordinatorInfrastructureCard
            pubkey={pubkey}
            overview={overview}
            nip05={nip05}
            graspDomainHint={graspDomainHint}
          />
          <CoordinatorTrustContextCard resolution={resolution} context={context} />
        </>
      }
    >
      <CoordinatorAdvertisementCard advertisement={overview?.advertisement} reading={reading} />
      <CoordinatorRepositorySection
        coordinatorPubkey={pubkey}
        title="Acting now"
        description="Live repository status claims found on the coordinator's outboxes or targeted repository relays."
        icon={Play}
        repositories={acting}
        emptyMessage={
          uncertainty ??
          (overview && overview.outboxes.length > 0
            ? "No unexpired acting claims were found in the coordinator's outboxes or targeted repository relays."
            : "No unexpired acting claims were found on targeted repository relays. The coordinator has not published a NIP-65 outbox yet.")
        }
      />
      <CoordinatorRepositorySection
        coordinatorPubkey={pubkey}
        title="Ready to serve"
        description="Repositories targeted by the live request-readiness list, excluding those already acting."
        icon={Radar}
        repositories={ready?.map((coordinate) => ({ coordinate }))}
        emptyMessage={
          (!overview?.readiness && uncertainty) ||
          "This coordinator is not currently targeting any additional repositories."
        }
      />
      <CoordinatorRepositorySection
        coordinatorPubkey={pubkey}
        title="Previously reported"
        description="Expired acting claims found on coordinator outboxes or targeted repository relays."
        icon={Clock}
        repositories={previous}
        isHistorical
        emptyMessage={uncertainty ?? "No earlier repository status claims were found."}
      />
    </CiIdentityFrame>
  );
}

/**
 * Gives an array of one or none, so that flatMap converts and filters in one pass. A status
 * without a selected coordinate is neither listed nor counted.
 */
function asRepository(status: CoordinatorOverview["activeStatuses"][number]) {
  const coordinate = status.selectedCoordinate;
  return coordinate ? [{ coordinate, status }] : [];
}

/** Undefined while it isn't known which repositories the coordinator means. */
function useReadyCoordinates(
  overview: CoordinatorOverview | undefined,
  isLive: boolean,
): readonly RepoCoordinate[] | undefined {
  // The hook stands before the && so that it runs on every render; the other way round it would be
  // skipped while the coordinator is offline. A live list counts for nothing once the
  // advertisement is no longer live.
  const isListLive = useIsLive(overview?.readiness) && isLive;
  return useMemo(() => {
    // A readiness list that was found is used even while other relays are still being asked.
    // Without one, the answer stays open until loading ends.
    if (!overview || !(overview.readiness || overview.reading !== "loading")) return undefined;
    const { readiness, activeStatuses, targetedRepositories } = overview;
    // Here the answer is known: there is no list, or it no longer holds, so nothing is ready.
    if (!readiness || !isListLive) return [];
    // Targets may be whole owners or single repositories, and either kind is enough. With 0
    // pubkeys and 2 coordinates the sum is 2, so the result waits for the targeted repositories;
    // with 0 and 0 there is nothing to wait for and the empty fallback below serves.
    const hasTargets = readiness.repositoryPubkeys.length + readiness.repositoryCoordinates.length > 0;
    if (!targetedRepositories && hasTargets) return undefined;
    return readyCoordinates(readiness, activeStatuses, targetedRepositories ?? []);
  }, [overview, isListLive]);
}

/** Each is undefined while it is being counted, and a dash where nobody could tell. */
function CoordinatorStats({
  acting,
  ready,
  previous,
}: Record<"acting" | "ready" | "previous", number | string | undefined>) {
  // The keys serve as visible labels and as React keys, and their order here is the order on the
  // page. A count of 0 is shown as such, because ?? gives way to the skeleton only for a missing
  // value.
  const counts = { Acting: acting, Ready: ready, Previous: previous };
  return (
    <dl className="flex gap-6">
      {Object.entries(counts).map(([label, count]) => (
        <div key={label} className="flex flex-col-reverse">
          <dt className="text-xs text-muted">{label}</dt>
          <dd className="text-2xl font-semibold tabular-nums">
            {count ?? <Skeleton className="h-8 w-10" />}
          </dd>
        </div>
      ))}
    </dl>
  );
}
