import { distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { watchStoredRepositories } from "@/repo/finding/stored-repositories";
import { watchIndexRelays } from "../ci-relay-queries";
import { useStreamOf } from "../use-stream-of";

/** The copy of a repository that a readiness list means: that of a person it names, or else the selected one. */
export function readinessTargetCoordinate(
  {
    confirmedMaintainerCoordinates,
    selectedCoordinate,
  }: Pick<RepositoryView, "confirmedMaintainerCoordinates" | "selectedCoordinate">,
  readinessPubkeys: readonly string[],
): RepoCoordinate {
  const ofNamed = confirmedMaintainerCoordinates.find((coordinate) =>
    readinessPubkeys.includes(decodeRepoCoordinate(coordinate)?.pubkey ?? ""),
  );
  return ofNamed ?? selectedCoordinate;
}

/**
 * The repositories that a readiness list stands for: all of these people, and those of the coordinates. Undefined for an
 * empty list, and until one is found or the relays have answered.
 */
export function useReadinessTargetRepositories(
  pubkeys: readonly string[],
  coordinates: readonly RepoCoordinate[] = [],
): readonly RepositoryView[] | undefined {
  const isEmpty = pubkeys.length === 0 && coordinates.length === 0;
  const key = isEmpty ? undefined : `${sortedSetKey(pubkeys)} ${sortedSetKey(coordinates)}`;
  return useStreamOf(key, () => watchTargets(pubkeys, coordinates));
}

function watchTargets(
  pubkeys: readonly string[],
  coordinates: readonly RepoCoordinate[],
): Observable<RepositoryView[] | undefined> {
  const named = coordinates.flatMap((coordinate) => decodeRepoCoordinate(coordinate) ?? []);
  const people = unique([...pubkeys, ...named.map(({ pubkey }) => pubkey)]);
  const isTarget = ({ confirmedAnnouncements, confirmedMaintainerCoordinates }: RepositoryView) =>
    confirmedAnnouncements.some(({ pubkey }) => pubkeys.includes(pubkey)) ||
    confirmedMaintainerCoordinates.some((coordinate) => coordinates.includes(coordinate));
  return loadAnnouncements(pubkeys, named).pipe(
    switchMap((isLoaded) =>
      watchStoredRepositories(eventStore, people).pipe(
        map((repositories) => repositories.filter(isTarget)),
        map((targets) => (targets.length > 0 || isLoaded ? targets : undefined)),
      ),
    ),
  );
}

/** Whether the index relays have told what they know; what they hear later is added, too. */
function loadAnnouncements(
  pubkeys: readonly string[],
  named: readonly { pubkey: string; identifier: string }[],
): Observable<boolean> {
  const kinds = [REPO_ANNOUNCEMENT_KIND];
  const filters = [
    ...(pubkeys.length > 0 ? [{ kinds, authors: [...pubkeys] }] : []),
    // Relays allow few filters in a request: this one may bring some more than was asked for.
    ...(named.length > 0
      ? [
          {
            kinds,
            authors: unique(named.map(({ pubkey }) => pubkey)),
            "#d": unique(named.map(({ identifier }) => identifier)),
          },
        ]
      : []),
  ];
  if (filters.length === 0) return of(true);
  return readFromRelays(relayPool, watchIndexRelays(), filters, eventStore, { paginate: true }).pipe(
    map((reading) => reading !== "loading"),
    distinctUntilChanged(),
  );
}
