import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isCiRequest } from "@/events/ci/ci-request-events";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import type { CiEventReference } from "@/events/ci/workflow-records";
import { repositoriesOf } from "@/events/items/item-events";

/**
 * What a repository's maintainers asked of CI services, by event id. A run names the request that it rests on, but only
 * its coordinator signed that: it counts when the request itself has been found, with the maintainer's signature.
 */
export type MaintainerRequests = ReadonlyMap<string, NostrEvent>;

export const NO_REQUESTS: MaintainerRequests = new Map();

/** Whose word counts in a repository, and under which names it goes. */
export type Authority = Pick<RepositoryView, "confirmedMaintainers" | "confirmedMaintainerCoordinates">;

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

/** Whether a maintainer asks a CI service for something about this repository. The event's signature is proven. */
export function isMaintainerRequest(event: NostrEvent, repo: Authority): boolean {
  return (
    isCiRequest(event) &&
    repo.confirmedMaintainers.includes(event.pubkey) &&
    repositoriesOf(event).some((coordinate) => repo.confirmedMaintainerCoordinates.includes(coordinate))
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
