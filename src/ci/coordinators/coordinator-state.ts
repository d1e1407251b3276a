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
import { compareEventsByTime, isNewerEvent, latestEventByPubkey } from "@/lib/newest-first";
import { type Authority, hadSay } from "../trust/maintainer-requests";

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
  /** Newest first, those of former maintainers included. */
  readonly serviceControls: readonly CiServiceControl[];
  readonly currentlyRequestedCoordinatorPubkeys: ReadonlySet<string>;
  /** Asked at some time, and not any more. */
  readonly previouslyRequestedCoordinatorPubkeys: ReadonlySet<string>;
}

/** The one that holds, of what maintainers asked of a coordinator for one repository. */
export function newestControl(controls: Iterable<CiServiceControl>): CiServiceControl | undefined {
  let newest: CiServiceControl | undefined;
  for (const control of controls) if (!newest || isNewerEvent(control.event, newest.event)) newest = control;
  return newest;
}

/**
 * What holds now, of what maintainers ever asked of a coordinator: the last word of all counts, but a request ends when
 * whoever signed it leaves. Nobody else asked for that service, and a former maintainer could date one back.
 */
export function controlInForce(
  controls: readonly CiServiceControl[],
  maintains: (pubkey: string) => boolean,
): CiServiceControl | undefined {
  return newestControl(controls.filter(({ isRequest, pubkey }) => !isRequest || maintains(pubkey)));
}

/** A repository as CI events name it. */
export interface RepositoryKeys extends Pick<Authority, "roleHistory"> {
  /** Those of all its maintainers' copies. */
  readonly coordinates: readonly RepoCoordinate[];
  /** The copy that the page was opened under. */
  readonly selectedCoordinate: RepoCoordinate | undefined;
  readonly maintainers: readonly string[];
}

/** Whether it tells what a maintainer of the repository wanted of a service for it. */
export function isControlFor({ event, repositoryCoordinate }: CiServiceControl, repo: Authority): boolean {
  const isAboutIt =
    repositoryCoordinate !== undefined && repo.confirmedMaintainerCoordinates.includes(repositoryCoordinate);
  return isAboutIt && hadSay(repo, event.pubkey, event.created_at);
}

/**
 * Reads the events of all formats, whoever sent them. Of several maintainers the last word counts: one may end what
 * another one asked for.
 */
export function findRepositoryCoordinators(
  events: readonly NostrEvent[],
  { coordinates, selectedCoordinate, maintainers, roleHistory }: RepositoryKeys,
  now: number,
): RepositoryCoordinators {
  const repo = {
    confirmedMaintainers: maintainers,
    confirmedMaintainerCoordinates: coordinates,
    roleHistory,
  };
  const isLive = ({ expiration }: { expiration: number }) => expiration > now;
  const selected = selectedCoordinate === undefined ? [] : [selectedCoordinate];
  const owners = repositoryOwners(selected);
  const advertisements = latestEventByPubkey(readCoordinatorAdvertisements(events).filter(isLive));
  const readiness = latestEventByPubkey(
    readRequestReadinessLists(events).filter(
      (list) => isLive(list) && list.supportsRepository(selected, owners),
    ),
  );
  const statuses = latestEventByPubkey(
    readRepositoryStatuses(events).filter(
      (status) => isLive(status) && status.matchesRepository(coordinates),
    ),
  );

  const serviceControls = readServiceControls(events)
    .filter((control) => isControlFor(control, repo))
    .sort((a, b) => compareEventsByTime(b.event, a.event));
  const currentlyRequested = new Set<string>();
  const previouslyRequested = new Set<string>();
  for (const [pubkey, controls] of groupBy(serviceControls, (control) => control.coordinatorPubkey)) {
    const isRequested = controlInForce(controls, (signer) => maintainers.includes(signer))?.isRequest;
    if (isRequested) currentlyRequested.add(pubkey);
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
