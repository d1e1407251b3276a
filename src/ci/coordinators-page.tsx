/*
 * Shows either the list of a repository's CI coordinators or the page of a single one, as the
 * route tells. Both read the runs first and work out the trust from them. The page of one
 * coordinator then picks its entry, its runs and its service controls by pubkey out of these
 * shared results. Its details take one of three forms: a skeleton while nothing is certain, the
 * full details while an entry is at hand, or a notice with the request controls when the
 * coordinator is missing.
 */
import { useMemo, useState } from "react";
import { Link } from "react-router";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { buildUserPath } from "@/links/person-identifier";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { useOwnRights } from "@/repo/use-own-rights";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { Skeleton } from "@/ui/controls/skeleton";
import { NotFoundPage } from "@/ui/not-found-page";
import { PageHead } from "@/ui/page-head";
import { useLastKnown } from "@/ui/use-last-known";
import { CoordinatorChip } from "./coordinators/coordinator-chip";
import { CoordinatorDetail } from "./coordinators/coordinator-detail";
import { CoordinatorList } from "./coordinators/coordinator-list";
import { ServiceRequestControls } from "./coordinators/service-request-controls";
import { useKnownCoordinators } from "./coordinators/use-known-coordinators";
import { WarningNotice } from "./coordinators/warning-notice";
import { useRepositoryCiRuns } from "./runs/use-ci-runs";
import { WorkflowRunsTable } from "./runs/workflow-runs-table";
import { coordinatorRelationshipOf } from "./trust/coordinator-relationships";
import { useRepositoryCiTrust } from "./trust/use-repository-ci-trust";

/** Who runs the workflows of a repository, or all about one of them. */
export function CoordinatorsPage({ route }: { route: RepoSubPageRoute<"action-coordinators"> }) {
  const { coordinatorIdentifier } = route;
  // No identifier means the list; one that yields no pubkey ends at the not-found page.
  if (coordinatorIdentifier === undefined) return <AllCoordinators />;
  const pubkey = pubkeyFromIdentifier(coordinatorIdentifier);
  // The key makes a fresh component for each coordinator, so an open secrets form of one does not
  // carry over as state to the next.
  return pubkey === undefined ? <NotFoundPage /> : <OneCoordinator key={pubkey} pubkey={pubkey} />;
}

/**
 * The trust is worked out from the same runs that are handed back, so callers show both from one
 * reading.
 */
function useRepositoryCi() {
  const { repo } = useRepoContext();
  const runs = useRepositoryCiRuns(repo);
  return { runs, ciTrust: useRepositoryCiTrust(repo, runs) };
}

function AllCoordinators() {
  const { repo, basePath } = useRepoContext();
  const { runs, ciTrust } = useRepositoryCi();
  return (
    <div className="mx-auto max-w-[1280px] space-y-4 px-4 py-4">
      <PageHead
        title={`CI coordinators - ${repo.name}`}
        description="CI coordinators available to this repository"
      />
      <BackLink to={`${basePath}/actions`} label="Actions" />
      <div>
        <h1 className="text-xl font-semibold">CI coordinators</h1>
        <p className="text-muted">
          Live services and offline coordinators with request or workflow history for this repository.
        </p>
      </div>
      <CoordinatorList runs={runs} ciTrust={ciTrust} />
    </div>
  );
}

function OneCoordinator({ pubkey }: { pubkey: string }) {
  const { repo, basePath } = useRepoContext();
  const { runs, ciTrust } = useRepositoryCi();
  const isMaintainer = useOwnRights().ci;
  // Stays undefined as long as the runs are, so that the table can tell runs not yet there from a
  // coordinator without any.
  const ownRuns = useMemo(() => runs?.filter((run) => run.pubkey === pubkey), [runs, pubkey]);

  const { coordinatorState, relationships, trust } = ciTrust;
  const live = coordinatorState?.coordinators.find((entry) => entry.pubkey === pubkey);
  // Having no live entry is not enough: until the known coordinators are defined, this stays false
  // and the skeleton is drawn instead of the notice.
  const isMissing = useKnownCoordinators(coordinatorState) !== undefined && !live;
  // Absence counts as offline only once the reading is "read". With any other reading the
  // coordinator is still missing, but the notice says that it may be online all the same.
  const isOffline = isMissing && coordinatorState?.reading === "read";
  // A service that falls silent for a moment must not take along the secrets that somebody is typing for it.
  const [areSecretsOpen, setAreSecretsOpen] = useState(false);
  // The earlier entry is asked for only while the live one is gone and the secrets are open. As
  // long as it is shown, the notice for a missing coordinator stays away, though the heading may
  // already say offline, since that goes by the live entry.
  const shown = useLastKnown(live, !live && areSecretsOpen, [pubkey]);
  // Undefined without coordinator state. The full details then get an empty list, while the notice
  // leaves its request controls out.
  const controls = coordinatorState?.serviceControls.filter(
    (control) => control.coordinatorPubkey === pubkey,
  );
  // Handed alike to the full details and to the request controls under the notice, so both judge
  // by the same rights, trust and relationship.
  const shared = {
    repo,
    isMaintainer,
    trust,
    relationship: coordinatorRelationshipOf(relationships, pubkey),
  };
  return (
    <div className="mx-auto max-w-[1280px] space-y-4 px-4 py-4">
      <PageHead
        title={`Coordinator - ${repo.name}`}
        description="CI coordinator details and repository workflow runs"
      />
      <BackLink to={`${basePath}/actions/coordinators`} label="CI coordinators" />
      <div className="flex flex-wrap items-start gap-x-4 gap-y-2">
        <div className="min-w-0 flex-1 basis-72">
          <h1 className="text-xl font-semibold">
            {isOffline ? "Offline coordinator" : "Coordinator service"}
          </h1>
          <p className="text-muted">
            {isOffline
              ? "Historical request and workflow activity from this offline coordinator."
              : "Service details and workflow activity for this coordinator."}
          </p>
        </div>
        <Button asChild variant="outline">
          <Link to={`/coordinator${buildUserPath(pubkey)}`}>Coordinator profile</Link>
        </Button>
      </div>
      <section aria-label="Coordinator details">
        {!shown && !isMissing && <DetailSkeleton />}
        {shown && (
          <CoordinatorDetail
            {...shared}
            summary={shown}
            controls={controls ?? []}
            onSecretsOpenChange={setAreSecretsOpen}
          />
        )}
        {isMissing && !shown && (
          <Card className="space-y-4 p-4 shadow-none">
            <CoordinatorChip pubkey={pubkey} avatarSize="md" nameClassName="text-lg font-semibold" />
            <WarningNotice>
              <p>
                {isOffline
                  ? "This coordinator is offline; no unexpired service advertisement is available."
                  : "Some relays could not be read, so this coordinator may be online all the same."}
                {isOffline && isMaintainer && " It cannot currently accept secret updates over Nostr."}{" "}
                Historical request and workflow activity remains visible below.
              </p>
            </WarningNotice>
            {controls && (
              <ServiceRequestControls {...shared} coordinatorPubkey={pubkey} controls={controls} />
            )}
          </Card>
        )}
      </section>
      <WorkflowRunsTable runs={ownRuns} ciTrust={ciTrust} title="Actions by this coordinator" />
    </div>
  );
}

/**
 * Drawn only while there is neither an entry to show nor certainty that the coordinator is
 * missing.
 */
function DetailSkeleton() {
  return (
    <Card className="space-y-4 p-4 shadow-none">
      <Skeleton className="h-8 w-64" />
      <Skeleton className="h-20" />
      <Skeleton className="h-16 w-3/5" />
    </Card>
  );
}
