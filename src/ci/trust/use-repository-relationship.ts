/*
 * Tells a component what the maintainers of one repository asked of one coordinator. The hook
 * turns both into a text key, and a new stream starts when that text changes. The stream reads
 * relays and watches the store together, so each value pairs a relationship with how far the
 * reading has come. Until the first value, the caller gets a loading result.
 */
import { map, type Observable, of } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleHistoryKey } from "@/events/authority/role-history";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { CI_SERVICE_CONTROL_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { watchAnswers } from "@/nostr/watch-stored-events";
import { loadServiceControls } from "../ci-relay-queries";
import { controlInForce, isControlFor } from "../coordinators/coordinator-state";
import { useStreamOf } from "../use-stream-of";
import { type CoordinatorRelationship, coordinatorRelationshipOf } from "./coordinator-relationships";
import { maintainersEverNamed } from "./maintainer-requests";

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
  // The sets are sorted into the key, so a new repository object with the same maintainers and
  // relays in another order keeps its stream. Without a repository the key is missing and the hook
  // answers UNKNOWN.
  const key =
    repo &&
    [
      coordinatorPubkey,
      ...[repo.confirmedMaintainerCoordinates, repo.confirmedMaintainers, repo.relays].map(sortedSetKey),
      roleHistoryKey(repo.roleHistory),
    ].join("|");
  const state = useStreamOf(key, () => (repo ? watchRelationship(repo, coordinatorPubkey) : of(UNKNOWN)));
  return state ?? UNKNOWN;
}

function watchRelationship(repo: RepositoryView, coordinator: string): Observable<RepositoryRelationship> {
  const { confirmedMaintainerCoordinates: coordinates, confirmedMaintainers, relays } = repo;
  const signers = maintainersEverNamed(repo);
  // With no coordinates or no signers there is nobody whose controls could count, so the reading
  // is "read" at once instead of waiting on relays.
  const isMaintained = coordinates.length > 0 && signers.length > 0;
  const reading$ = isMaintained ? loadServiceControls(coordinates, signers, relays) : of<Reading>("read");
  const controls = {
    kinds: [CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND],
    authors: [...signers],
    "#p": [coordinator],
  };
  return watchAnswers(eventStore, [controls], reading$).pipe(
    map(({ events, reading }) => {
      // The filter names signer and coordinator but no repository, so controls that the same
      // people signed for other repositories arrive too and are dropped here.
      const own = readServiceControls(events).filter((control) => isControlFor(control, repo));
      const requests = own.filter(({ isRequest }) => isRequest);
      // Former maintainers are among the signers, but only confirmed ones decide what is in force.
      // A request by a former maintainer alone therefore gives "previously-requested".
      const isRequested = controlInForce(own, (pubkey) => confirmedMaintainers.includes(pubkey))?.isRequest;
      const earlier = requests.length > 0 ? "previously-requested" : "unassociated";
      // No runs are read here, so both run counts stay 0.
      const relationship: CoordinatorRelationship = {
        level: isRequested ? "requested" : earlier,
        manualRunCount: 0,
        serviceRunCount: 0,
        wasAskedToServe: requests.length > 0,
        requesterPubkeys: unique(requests.map(({ pubkey }) => pubkey)),
      };
      return { relationship, reading };
    }),
  );
}
