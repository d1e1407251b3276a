/*
 * Watches the events that tell which coordinators serve a repository and turns them into one state
 * for React. The hook reduces the repository to a string key and hands useStreamOf a function that
 * builds the stream. That stream starts the relay loads, combines their progress into one reading
 * and watches the event store, with filters made from the same coordinates and signers. Answers go
 * through findRepositoryCoordinators with the current time, and one that equals the last is
 * dropped.
 */
import type { Filter } from "applesauce-core/helpers/filter";
import { useMemo } from "react";
import {
  combineLatest,
  distinctUntilChanged,
  EMPTY,
  interval,
  map,
  type Observable,
  of,
  startWith,
} from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleHistoryKey } from "@/events/authority/role-history";
import { decodeRepoCoordinate } from "@/events/coordinates";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
} from "@/events/event-kinds";
import { unixNow } from "@/lib/newest-first";
import { sameStringList, sortedSetKey } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { watchAnswers } from "@/nostr/watch-stored-events";
import {
  loadCoordinatorAvailabilityEvents,
  loadCoordinatorStatusAndControlEvents,
} from "../ci-relay-queries";
import { maintainersEverNamed } from "../trust/maintainer-requests";
import { useStreamOf } from "../use-stream-of";
import {
  findRepositoryCoordinators,
  type RepositoryCoordinators,
  type RepositoryKeys,
} from "./coordinator-state";

/** Advertisements expire without any event. */
export const COORDINATOR_REFRESH_INTERVAL_MS = 30_000;

export interface RepositoryCoordinatorState extends RepositoryCoordinators {
  readonly reading: Reading;
}

/** Which coordinators serve a repository or would, and what its maintainers asked of them. */
export function useRepositoryCoordinatorState(
  repo: RepositoryView | undefined,
): RepositoryCoordinatorState | undefined {
  // Holds the four repository fields that the stream reads, so a new view object with the same
  // content gives the same string. A further field used by the stream has to be added here as
  // well.
  const key = useMemo(
    () =>
      repo &&
      [
        sortedSetKey(repo.confirmedMaintainerCoordinates),
        repo.selectedCoordinate,
        sortedSetKey(repo.confirmedMaintainers),
        roleHistoryKey(repo.roleHistory),
      ].join("|"),
    [repo],
  );
  return useStreamOf(key, () => (repo ? watchCoordinatorState(repo) : EMPTY));
}

function watchCoordinatorState({
  confirmedMaintainerCoordinates: coordinates,
  selectedCoordinate,
  confirmedMaintainers: maintainers,
  roleHistory,
}: RepositoryView): Observable<RepositoryCoordinatorState> {
  const repository = { coordinates, selectedCoordinate, maintainers, roleHistory };
  const signers = maintainersEverNamed({ confirmedMaintainers: maintainers, roleHistory });
  // combineLatest waits for a value from every source, so without coordinates a constant "unread"
  // takes the place of the second load. Leaving the reading out altogether would hide that nothing
  // was asked.
  const readings = [
    loadCoordinatorAvailabilityEvents(coordinates, maintainers),
    coordinates.length > 0
      ? loadCoordinatorStatusAndControlEvents(coordinates, selectedCoordinate, signers)
      : of<Reading>("unread"),
  ];
  // interval gives its first value only after a full period; startWith(0) lets the first reading
  // through at once.
  const refresh$ = interval(COORDINATOR_REFRESH_INTERVAL_MS).pipe(startWith(0));
  // The tick's own value is dropped. It only repeats the last reading, so that the state can be
  // worked out again with a later unixNow().
  const reading$ = combineLatest([combineLatest(readings), refresh$]).pipe(
    map(([all]) => combineReadings(all)),
  );
  return watchAnswers(eventStore, filtersFor(repository, signers), reading$).pipe(
    map(({ events, reading }) => ({
      ...findRepositoryCoordinators(events, repository, unixNow()),
      reading,
    })),
    distinctUntilChanged(isSameState),
  );
}

function filtersFor(
  { coordinates, selectedCoordinate: selected }: RepositoryKeys,
  signers: readonly string[],
): Filter[] {
  const owner = decodeRepoCoordinate(selected)?.pubkey;
  const readiness = { kinds: [CI_REQUEST_READINESS_KIND] };
  const controls = { kinds: [CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND], authors: [...signers] };
  // A filter whose values are unknown is left out. With one coordinate but no selected one, no
  // owner and no signers, two remain: advertisements and repository status.
  return [
    { kinds: [CI_COORDINATOR_ADVERTISEMENT_KIND] },
    ...(selected === undefined ? [] : [{ ...readiness, "#a": [selected] }]),
    ...(owner === undefined ? [] : [{ ...readiness, "#p": [owner] }]),
    ...(coordinates.length > 0 ? [{ kinds: [CI_REPOSITORY_STATUS_KIND], "#a": [...coordinates] }] : []),
    ...(coordinates.length > 0 && signers.length > 0 ? [{ ...controls, "#a": [...coordinates] }] : []),
  ];
}

/** Records are the same objects as long as their events are. */
function isSameState(a: RepositoryCoordinatorState, b: RepositoryCoordinatorState): boolean {
  // Each coordinator fills three places, and a record it lacks still takes up its own. So an entry
  // with only a readiness differs from one with only a status.
  const partsOf = ({ coordinators, serviceControls }: RepositoryCoordinatorState) =>
    [
      ...coordinators.flatMap((entry) => [entry.advertisement, entry.readiness, entry.repositoryStatus]),
      ...serviceControls,
    ].map((record) => record?.event.id ?? "");
  return a.reading === b.reading && sameStringList(partsOf(a), partsOf(b));
}
