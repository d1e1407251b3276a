import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  type CiCoordinatorAdvertisement,
  type CiRepositoryStatus,
  type CiRequestReadinessList,
  type CiServiceControl,
  readCoordinatorAdvertisements,
  readRepositoryStatuses,
  readRequestReadinessLists,
  readServiceControls,
} from "@/events/ci/coordinator-records";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime, isNewerEvent, latestEventPerPubkey } from "@/lib/newest-first";

/** A coordinator that serves a repository, or would. */
export interface RepositoryCoordinatorEntry {
  readonly pubkey: string;
  readonly advertisement: CiCoordinatorAdvertisement;
  readonly readiness?: CiRequestReadinessList | undefined;
  readonly repositoryStatus?: CiRepositoryStatus | undefined;
  readonly availability: "watching" | "ready";
}

/** The live coordinators of a repository, and what its maintainers asked of any. */
export interface RepositoryCoordinators {
  /** Those that act for it first. */
  readonly coordinators: readonly RepositoryCoordinatorEntry[];
  /** Newest first. */
  readonly serviceControls: readonly CiServiceControl[];
  readonly currentlyRequestedCoordinatorPubkeys: ReadonlySet<string>;
  /** Asked at some time, and told to stop since. */
  readonly previouslyRequestedCoordinatorPubkeys: ReadonlySet<string>;
}

/** The one that holds, of what maintainers asked of a coordinator for one repository. */
export function newestControl(controls: Iterable<CiServiceControl>): CiServiceControl | undefined {
  let newest: CiServiceControl | undefined;
  for (const control of controls) if (!newest || isNewerEvent(control.event, newest.event)) newest = control;
  return newest;
}

/** A repository as CI events name it. */
export interface RepositoryKeys {
  /** Those of all its maintainers' copies. */
  readonly coordinates: readonly RepoCoordinate[];
  /** The copy that the page was opened under. */
  readonly selectedCoordinate: RepoCoordinate | undefined;
  readonly maintainers: readonly string[];
}

/** Whether it tells what a maintainer of the repository wants of a service for it. */
export function isControlFor(
  { pubkey, repositoryCoordinate }: CiServiceControl,
  { coordinates, maintainers }: Pick<RepositoryKeys, "coordinates" | "maintainers">,
): boolean {
  const isAboutIt = repositoryCoordinate !== undefined && coordinates.includes(repositoryCoordinate);
  return isAboutIt && maintainers.includes(pubkey);
}

/**
 * Reads the events of all formats, whoever sent them. Of several maintainers the last word counts: one may end what
 * another one asked for.
 */
export function findRepositoryCoordinators(
  events: readonly NostrEvent[],
  { coordinates, selectedCoordinate, maintainers }: RepositoryKeys,
  now: number,
): RepositoryCoordinators {
  const isLive = ({ expiration }: { expiration: number }) => expiration > now;
  const selected = selectedCoordinate === undefined ? [] : [selectedCoordinate];
  const owners = repositoryOwners(selected);
  const advertisements = latestEventPerPubkey(readCoordinatorAdvertisements(events).filter(isLive));
  const readiness = latestEventPerPubkey(
    readRequestReadinessLists(events).filter(
      (list) => isLive(list) && list.supportsRepository(selected, owners),
    ),
  );
  const statuses = latestEventPerPubkey(
    readRepositoryStatuses(events).filter(
      (status) => isLive(status) && status.matchesRepository(coordinates),
    ),
  );

  const serviceControls = readServiceControls(events)
    .filter((control) => isControlFor(control, { coordinates, maintainers }))
    .sort((a, b) => compareEventsByTime(b.event, a.event));
  const currentlyRequested = new Set<string>();
  const previouslyRequested = new Set<string>();
  for (const [pubkey, controls] of groupBy(serviceControls, (control) => control.coordinatorPubkey)) {
    if (controls[0].isRequest) currentlyRequested.add(pubkey);
    else if (controls.some(({ isRequest }) => isRequest)) previouslyRequested.add(pubkey);
  }

  const coordinators = Array.from(advertisements, ([pubkey, advertisement]): RepositoryCoordinatorEntry => {
    const repositoryStatus = statuses.get(pubkey);
    return {
      pubkey,
      advertisement,
      readiness: readiness.get(pubkey),
      repositoryStatus,
      availability: repositoryStatus ? "watching" : "ready",
    };
  });
  return {
    coordinators: coordinators
      .filter((entry) => entry.repositoryStatus || entry.readiness)
      .sort(
        (a, b) =>
          Number(b.availability === "watching") - Number(a.availability === "watching") ||
          b.advertisement.event.created_at - a.advertisement.event.created_at,
      ),
    serviceControls,
    currentlyRequestedCoordinatorPubkeys: currentlyRequested,
    previouslyRequestedCoordinatorPubkeys: previouslyRequested,
  };
}
