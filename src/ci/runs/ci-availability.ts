/*
 * Answers from the event store whether a repository has CI, while relay requests running beside it
 * fill that store. The two sides meet only there: what the requests emit is dropped, and the
 * answer follows the watched events. Once it is true, the runs and the coordinators' records are
 * loaded as well, all within the one subscription, so unsubscribing ends everything.
 */
import type { Filter } from "applesauce-core/helpers/filter";
import {
  combineLatest,
  distinctUntilChanged,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  switchMap,
  tap,
} from "rxjs";
import {
  loadCoordinatorAvailabilityEvents,
  loadCoordinatorStatusAndControlEvents,
  loadRepositoryCiEvents,
} from "@/ci/ci-relay-queries";
import { maintainersEverNamed } from "@/ci/trust/maintainer-requests";
import { ciCoordinates } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { readCoordinatorAdvertisements, readRequestReadinessLists } from "@/events/ci/coordinator-records";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_RESULT_KINDS,
} from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { watchExpiringEvents } from "@/nostr/watch-stored-events";
import { CI_REFRESH_INTERVAL_MS } from "./use-ci-runs";

/**
 * Whether the repository has CI: something ran for it, or a coordinator that is there would run it. While it has, what
 * the page of its runs is going to ask for is being asked already.
 */
export function watchCiAvailability(repo: RepositoryView, relays: LiveRelayGroup): Observable<boolean> {
  const { confirmedMaintainerCoordinates: coordinates, selectedCoordinate } = repo;
  const owners = repositoryOwners(coordinates).sort();
  // One run is enough for a yes, hence the limit; the same filter watches the store and asks the
  // relays.
  const anyRun: Filter = { kinds: CI_RESULT_KINDS, "#a": [...ciCoordinates(repo)], limit: 1 };
  // Without distinctUntilChanged, another event that leaves the answer at true would make
  // switchMap cancel the loads and start them again. A change to false does cancel them.
  const availability$ = combineLatest([
    watchExpiringEvents(eventStore, [anyRun], CI_REFRESH_INTERVAL_MS).pipe(map(({ length }) => length > 0)),
    watchWillingCoordinator(coordinates, owners),
  ]).pipe(
    map(([hasRun, hasCoordinator]) => hasRun || hasCoordinator),
    distinctUntilChanged(),
    switchMap((isAvailable) => {
      if (!isAvailable) return of(false);
      const runs$ = loadRepositoryCiEvents(ciCoordinates(repo), selectedCoordinate);
      const services$ = loadCoordinatorStatusAndControlEvents(
        coordinates,
        selectedCoordinate,
        maintainersEverNamed(repo),
      );
      // The answer goes out first and at once; ignoreElements holds back the loaded values but
      // lets errors through.
      return merge(of(true), merge(runs$, services$).pipe(ignoreElements()));
    }),
  );
  const loading$ = merge(
    resilientRequest(relayPool, relays, [anyRun]).pipe(tap((event) => eventStore.add(event))),
    loadCoordinatorAvailabilityEvents(coordinates, owners),
  );
  return merge(availability$, loading$.pipe(ignoreElements()));
}

/** Whether a coordinator that is there would serve the repository once a maintainer asks. */
function watchWillingCoordinator(
  coordinates: readonly RepoCoordinate[],
  owners: readonly string[],
): Observable<boolean> {
  // Conditions within one filter must all match, while filters are alternatives: two of them find
  // lists that name the repository or one of its owners.
  const offers = { kinds: [CI_REQUEST_READINESS_KIND] };
  const filters: Filter[] = [
    { kinds: [CI_COORDINATOR_ADVERTISEMENT_KIND] },
    { ...offers, "#a": [...coordinates] },
    { ...offers, "#p": [...owners] },
  ];
  return watchExpiringEvents(eventStore, filters, CI_REFRESH_INTERVAL_MS).pipe(
    map((events) => {
      const present = readCoordinatorAdvertisements(events).filter(({ isLive }) => isLive);
      const pubkeys = new Set(present.map(({ pubkey }) => pubkey));
      // Both records must come from the same key: a live list by A and a live advertisement by B
      // make no willing coordinator.
      return readRequestReadinessLists(events).some(
        (list) => list.isLive && pubkeys.has(list.pubkey) && list.supportsRepository(coordinates, owners),
      );
    }),
  );
}
