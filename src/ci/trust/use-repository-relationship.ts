import { map, type Observable, of } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { CI_SERVICE_CONTROL_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { watchAnswers } from "@/nostr/watch-stored-events";
import { loadServiceControls } from "../ci-relay-queries";
import { newestControl } from "../coordinators/coordinator-state";
import { useStreamOf } from "../use-stream-of";
import { type CoordinatorRelationship, coordinatorRelationshipOf } from "./coordinator-relationships";

/** What a repository's maintainers asked of one coordinator. */
export interface RepositoryRelationship {
  readonly relationship: CoordinatorRelationship;
  readonly reading: Reading;
}

const UNKNOWN: RepositoryRelationship = {
  relationship: coordinatorRelationshipOf(undefined, ""),
  reading: "loading",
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
  const reading$ = isMaintained ? loadServiceControls(coordinates, maintainers, relays) : of<Reading>("read");
  const controls = {
    kinds: [CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND],
    authors: [...maintainers],
    "#p": [coordinator],
  };
  return watchAnswers(eventStore, [controls], reading$).pipe(
    map(({ events, reading }) => {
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
      return { relationship, reading };
    }),
  );
}
