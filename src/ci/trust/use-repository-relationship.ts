import { map, type Observable, of } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { CI_SERVICE_CONTROL_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchAnswers } from "@/nostr/watch-stored-events";
import { loadServiceControlSettlement } from "../ci-relay-queries";
import { newestControl } from "../coordinators/coordinator-state";
import { toldBy } from "../settled-answers";
import { useStreamOf } from "../use-stream-of";
import { type CoordinatorRelationship, coordinatorRelationshipOf } from "./coordinator-relationships";

/** What a repository's maintainers asked of one coordinator, and how complete that is. */
export interface RepositoryRelationship {
  readonly relationship: CoordinatorRelationship;
  readonly settled: boolean;
  readonly partial: boolean;
}

const UNKNOWN: RepositoryRelationship = {
  relationship: coordinatorRelationshipOf(undefined, ""),
  settled: false,
  partial: false,
};

export function useRepositoryCoordinatorRelationship(
  repo: RepositoryView | undefined,
  coordinatorPubkey: string,
): RepositoryRelationship {
  const key =
    repo &&
    [
      coordinatorPubkey,
      ...[repo.confirmedMaintainerCoordinates, repo.confirmedMaintainers, repo.relays].map(sortedSetKey),
    ].join("|");
  const state = useStreamOf(key, () => (repo ? watchRelationship(repo, coordinatorPubkey) : of(UNKNOWN)));
  return state ?? UNKNOWN;
}

function watchRelationship(
  { confirmedMaintainerCoordinates: coordinates, confirmedMaintainers: maintainers, relays }: RepositoryView,
  coordinator: string,
): Observable<RepositoryRelationship> {
  const isMaintained = coordinates.length > 0 && maintainers.length > 0;
  const settlement$ = isMaintained
    ? loadServiceControlSettlement(coordinates, maintainers, relays)
    : of({ settled: true, relayCount: relays.length, failedRelayCount: 0 });
  const controls = {
    kinds: [CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND],
    authors: [...maintainers],
    "#p": [coordinator],
  };
  return watchAnswers(eventStore, [controls], settlement$).pipe(
    map(({ events, settlement }) => {
      const own = readServiceControls(events).filter(
        ({ repositoryCoordinate: repository }) =>
          repository !== undefined && coordinates.includes(repository),
      );
      const requests = own.filter(({ isRequest }) => isRequest);
      const earlier = requests.length > 0 ? "previously-requested" : "unassociated";
      const relationship: CoordinatorRelationship = {
        level: newestControl(own)?.isRequest ? "requested" : earlier,
        manualRunCount: 0,
        serviceRunCount: 0,
        wasAskedToServe: requests.length > 0,
        requesterPubkeys: unique(requests.map(({ pubkey }) => pubkey)),
      };
      return { relationship, ...toldBy([settlement]) };
    }),
  );
}
