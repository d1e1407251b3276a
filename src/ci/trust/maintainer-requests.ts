import type { NostrEvent } from "applesauce-core/helpers/event";
import { isMaintainerAt } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isMaintainerRole } from "@/events/authority/role-record";
import { isCiRequest } from "@/events/ci/ci-request-events";
import { type CiRunGroup, getRunRepoCoords, outcomeOf } from "@/events/ci/ci-run-groups";
import type { CiEventReference } from "@/events/ci/workflow-records";
import { decodeRepoCoordinate, type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { repositoriesOf } from "@/events/items/item-events";
import { MOST_CLOCK_LEAD_SECONDS } from "@/lib/newest-first";
import { unique } from "@/lib/sets";

/**
 * What a repository's maintainers asked of CI services, by event id. A run names the request that it rests on, but only
 * its coordinator signed that: it counts when the request itself has been found, with the maintainer's signature.
 */
export type MaintainerRequests = ReadonlyMap<string, NostrEvent>;

export const NO_REQUESTS: MaintainerRequests = new Map();

/** Whose word counts in a repository, and under which names it goes. Without a history only today's maintainers count. */
export type Authority = Pick<RepositoryView, "confirmedMaintainers" | "confirmedMaintainerCoordinates"> &
  Partial<Pick<RepositoryView, "roleHistory" | "selectedCoordinate">>;

/** Whether a run was made for the repository: anybody may have the same commit run in a copy of their own. */
export function isRunFor(run: CiRunGroup, repo: Authority): boolean {
  return getRunRepoCoords(run).some((coordinate) => isOwnAt(coordinate, repo, run.createdAt));
}

/** The copy of a maintainer who has left was the repository's at the time, and is one of their own since. */
function isOwnAt(coordinate: RepoCoordinate, repo: Authority, time: number): boolean {
  if (isOwn(coordinate, repo)) return true;
  const copy = decodeRepoCoordinate(coordinate);
  return (
    copy !== undefined && copy.identifier === repo.roleHistory?.identifier && hadSay(repo, copy.pubkey, time)
  );
}

function isOwn(
  coordinate: RepoCoordinate,
  { confirmedMaintainerCoordinates, selectedCoordinate }: Authority,
): boolean {
  const isOrphan = confirmedMaintainerCoordinates.length === 0; // what was run for it is still its own
  return isOrphan ? coordinate === selectedCoordinate : confirmedMaintainerCoordinates.includes(coordinate);
}

/** The repository's own among those that the run names. */
export function ownCoordinatesOf(run: CiRunGroup, repo: Authority): readonly RepoCoordinate[] {
  return getRunRepoCoords(run).filter((coordinate) => isOwn(coordinate, repo));
}

/**
 * Whether the run names another repository as well, as services do for a pull request that was sent to two. Which
 * one they ran it for, only the request tells that it rests on.
 */
export function isAlsoForOthers(run: CiRunGroup, repo: Authority): boolean {
  const own = ownCoordinatesOf(run, repo);
  const others = getRunRepoCoords(run).filter((coordinate) => !own.includes(coordinate));
  if (others.length === 0) return false;
  // Copies of those who have left, or haven't joined yet, are of the same repository.
  const name = decodeRepoCoordinate(own[0] ?? others[0])?.identifier ?? "";
  const copies = maintainersEverNamed(repo).map((pubkey) => repoCoordinate(pubkey, name));
  return others.some((coordinate) => !copies.includes(coordinate));
}

/**
 * Whether somebody's wishes counted at the time. Those of whoever has left since still do, for what was run then; clocks are
 * some minutes apart.
 */
export function hadSay(
  { confirmedMaintainers, roleHistory }: Pick<Authority, "confirmedMaintainers" | "roleHistory">,
  pubkey: string,
  time: number,
): boolean {
  const times = [time, time - MOST_CLOCK_LEAD_SECONDS, time + MOST_CLOCK_LEAD_SECONDS];
  return confirmedMaintainers.includes(pubkey) || times.some((at) => isMaintainerAt(roleHistory, pubkey, at));
}

/** Everybody whose wishes may count, or ever did: also who never answered an invitation. `hadSay` tells whose do. */
export function maintainersEverNamed({
  confirmedMaintainers,
  roleHistory,
}: Pick<Authority, "confirmedMaintainers" | "roleHistory">): readonly string[] {
  const earlier = (roleHistory?.resolvedRecords ?? []).filter(({ role }) => isMaintainerRole(role));
  return unique([...confirmedMaintainers, ...earlier.map(({ subject }) => subject)]);
}

/** The requests that the runs say they rest on, where one of the maintainers is said to have written them. */
export function requestsNamedByRuns(
  runs: readonly CiRunGroup[],
  maintainers: readonly string[],
): CiEventReference[] {
  const named = new Map<string, CiEventReference>();
  for (const run of runs) {
    const { manualTriggerRef, serviceRequestRef } = outcomeOf(run) ?? {};
    for (const reference of [manualTriggerRef, serviceRequestRef])
      if (reference?.pubkey && maintainers.includes(reference.pubkey))
        named.set(reference.eventId, reference);
  }
  return [...named.values()];
}

/** Whether a maintainer asked a CI service for something about this repository. The event's signature is proven. */
export function isMaintainerRequest(event: NostrEvent, repo: Authority): boolean {
  return (
    isCiRequest(event) &&
    repositoriesOf(event).some((coordinate) => isOwnAt(coordinate, repo, event.created_at)) &&
    hadSay(repo, event.pubkey, event.created_at)
  );
}

/** Those of the named requests that have been found and are what the runs say. */
export function findMaintainerRequests(
  named: readonly CiEventReference[],
  repo: Authority,
  findEvent: (id: string) => NostrEvent | undefined,
): MaintainerRequests {
  const found = new Map<string, NostrEvent>();
  for (const { eventId } of named) {
    const event = findEvent(eventId);
    if (event && isMaintainerRequest(event, repo)) found.set(eventId, event);
  }
  return found;
}
