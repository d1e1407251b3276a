/*
 * Draws one titled list of repositories for a coordinator and puts off the costly part of each
 * row. The section places a growing slice of the list, a memoised place wraps each entry in a
 * ListPart, and the row itself is built only when ListPart calls the function it was given. The
 * row then looks up the repository, its path and the coordinator's trust by coordinate, while what
 * the coordinator claims comes ready in the status.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import type { LucideIcon } from "lucide-react";
import { memo, useId, useMemo } from "react";
import { Link } from "react-router";
import type { CiRepositoryStatus } from "@/events/ci/coordinator-records";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { useRepositoryPathFromCoordinate } from "@/identity/names/use-repository-path";
import { countedText } from "@/lib/number-text";
import { eventStore } from "@/nostr/event-store";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { EventActionBar } from "@/repo/event-action-bar";
import { RepositoryModel } from "@/repo/finding/repository-model";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { Skeleton } from "@/ui/controls/skeleton";
import { ListPart } from "@/ui/list-part";
import { useRelativeTime } from "@/ui/ticking-time";
import { useGrowingCount } from "@/ui/use-growing-count";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import { lookupCiTrustResolution } from "../trust/trust-classification";
import { useCiIdentityTrust } from "../trust/use-ci-identity-trust";
import { useRepositoryCoordinatorRelationship } from "../trust/use-repository-relationship";

/** A repository that a coordinator has to do with, and what the coordinator says of it, if anything. */
interface CoordinatedRepository {
  coordinate: RepoCoordinate;
  /**
   * Absent where the coordinator merely targets the repository. The row then reads "Targeted" and
   * has neither a reported time nor event actions.
   */
  status?: CiRepositoryStatus | undefined;
}

interface CoordinatorRepositorySectionProps {
  coordinatorPubkey: string;
  title: string;
  description: string;
  icon: LucideIcon;
  /** Undefined while loading. */
  repositories: readonly CoordinatedRepository[] | undefined;
  /** What it says of them holds no more. */
  isHistorical?: boolean;
  /**
   * Shown for an empty array only; an undefined list shows skeletons instead.
   */
  emptyMessage: string;
}

/**
 * Given to ListPart both as the height and as the row height, so it should follow the row's layout
 * when that changes.
 */
const ROW_HEIGHT = 105;
/**
 * Positions 0 to 4 are marked as wanted from the start.
 */
const ROWS_AT_FIRST = 5;
const PLACES = { first: 50, step: 50 };

/** A coordinator may name a thousand repositories, and each is looked into: only those that people come near are. */
export function CoordinatorRepositorySection({
  coordinatorPubkey,
  title,
  description,
  icon: Icon,
  repositories,
  isHistorical = false,
  emptyMessage,
}: CoordinatorRepositorySectionProps) {
  // A page may hold several of these sections, so the id that ties the heading to its section has
  // to be generated; a fixed one would occur more than once.
  const heading = useId();
  // Limits only how many rows are placed. The badge beside the title still gives the full length,
  // so 300 repositories read as 300 while fewer are in the list. An undefined list counts as 0
  // here because the hook must run in any case.
  const placed = useGrowingCount(repositories?.length ?? 0, coordinatorPubkey, PLACES);
  // Exactly one of three bodies appears: skeletons for undefined, the message for an empty list,
  // the card otherwise. Rows are keyed by coordinate, so a list must not name the same coordinate
  // twice.
  return (
    <section aria-labelledby={heading} className="space-y-3">
      <div>
        <h2 id={heading} className="flex items-center gap-2 text-lg font-semibold">
          <Icon aria-hidden className="size-4 shrink-0 text-accent" />
          {title}
          {repositories && <Badge variant="secondary">{repositories.length}</Badge>}
        </h2>
        <p className="text-sm text-muted">{description}</p>
      </div>
      {!repositories && (
        <>
          <RepositoryRowSkeleton />
          <RepositoryRowSkeleton />
        </>
      )}
      {repositories?.length === 0 && (
        <p className="rounded-lg border border-dashed px-4 py-6 text-center text-sm text-muted">
          {emptyMessage}
        </p>
      )}
      {repositories && repositories.length > 0 && (
        <Card className="shadow-none">
          <ul className="divide-y">
            {repositories.slice(0, placed).map(({ coordinate, status }, position) => (
              <RepositoryPlace
                key={coordinate}
                coordinatorPubkey={coordinatorPubkey}
                coordinate={coordinate}
                status={status}
                isHistorical={isHistorical}
                isWanted={position < ROWS_AT_FIRST}
              />
            ))}
          </ul>
        </Card>
      )}
    </section>
  );
}

/**
 * What the row needs, and what RepositoryPlace hands on untouched after taking isWanted for
 * itself.
 */
type CoordinatorRepositoryRowProps = CoordinatedRepository & {
  coordinatorPubkey: string;
  isHistorical: boolean;
};

/** While relays answer, the lists change several times a second: what stays in them isn't drawn again. */
const RepositoryPlace = memo(function RepositoryPlace({
  isWanted,
  ...row
}: CoordinatorRepositoryRowProps & { isWanted: boolean }) {
  // The memo compares props one by one, so a row is spared only if its status is still the same
  // object. The child is a function because an element's hooks should not run before ListPart asks
  // for it. The text falls back to the raw coordinate if that cannot be decoded.
  return (
    <ListPart
      as="li"
      wanted={isWanted}
      text={decodeRepoCoordinate(row.coordinate)?.identifier ?? row.coordinate}
      height={ROW_HEIGHT}
      rowHeight={ROW_HEIGHT}
      className="px-4"
    >
      {() => <CoordinatorRepositoryRow {...row} />}
    </ListPart>
  );
});

/**
 * Works with a repository that isn't there yet: name, description and maintainer count are left
 * out, and the trust badge stays on loading until the store yields it.
 */
function CoordinatorRepositoryRow({
  coordinatorPubkey,
  coordinate,
  status,
  isHistorical,
}: CoordinatorRepositoryRowProps) {
  // The subscription follows the coordinate. One that cannot be decoded subscribes to nothing, so
  // repo stays undefined.
  const repo = use$(() => {
    const address = decodeRepoCoordinate(coordinate);
    return address && eventStore.model(RepositoryModel, address.pubkey, address.identifier);
  }, [coordinate]);
  const path = useRepositoryPathFromCoordinate(coordinate);
  // The whole state is kept, not just the relationship, because the trust hook below takes both.
  const relationshipState = useRepositoryCoordinatorRelationship(repo, coordinatorPubkey);
  const { relationship } = relationshipState;
  // The map and the array are memoised so that they stay the same objects between renders; built
  // inline, they would look like new input each time. The map changes only with the pubkey or the
  // relationship.
  const trust = useCiIdentityTrust({
    repo,
    coordinatorRelationships: useMemo(
      () => new Map([[coordinatorPubkey, relationship]]),
      [coordinatorPubkey, relationship],
    ),
    repositoryRelationshipState: relationshipState,
    extraIdentities: useMemo(() => [coordinatorPubkey], [coordinatorPubkey]),
  });
  // The badge follows from two values: a status reads "Acting", or "Previously acting" in a
  // historical section, and no status reads "Targeted" in either. The button to open the
  // repository needs a path and is left out without one.
  return (
    <li className="space-y-2 px-4 py-3">
      <div className="flex items-start gap-2">
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1.5 pt-1">
          <RepoCoordinateChip coord={coordinate} repoName={repo?.name} to={path} />
          <Badge variant={status && !isHistorical ? "default" : "secondary"}>
            {status ? (isHistorical ? "Previously acting" : "Acting") : "Targeted"}
          </Badge>
          <CiTrustBadge
            resolution={repo ? lookupCiTrustResolution(trust, coordinatorPubkey) : { phase: "loading" }}
          />
        </div>
        {status && <EventActionBar event={status.event} />}
        {path && (
          <Button asChild variant="outline" size="sm">
            <Link to={path}>Open repo</Link>
          </Button>
        )}
      </div>
      {repo?.description && <p className="line-clamp-2 text-sm text-muted">{repo.description}</p>}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-xs text-muted">
        {repo && <span>{countedText(repo.confirmedMaintainers.length, "confirmed maintainer")}</span>}
        {status && <ReportedClaim status={status} />}
      </div>
    </li>
  );
}

/**
 * The time is the event's own created_at, thus what the coordinator states and not when a relay
 * received it. Paths double as keys and are expected to differ within one status.
 */
function ReportedClaim({ status }: { status: CiRepositoryStatus }) {
  return (
    <>
      <span>Reported {useRelativeTime(status.event.created_at)}</span>
      {status.workflowPaths.map((path) => (
        <code key={path} className="rounded-sm bg-raised px-1.5 py-0.5 font-mono wrap-anywhere">
          {path}
        </code>
      ))}
    </>
  );
}

function RepositoryRowSkeleton() {
  return (
    <Card className="space-y-2 p-4 shadow-none">
      <Skeleton className="h-5 w-2/5" />
      <Skeleton className="h-4 w-3/5" />
    </Card>
  );
}
