/*
 * Turns public CI events into evidence of how services relate to people the viewer follows. A
 * first pass over the events notes which identities a maintainer asked for something; a second
 * counts activity signed by these identities alone. The passes can't be merged, since a result may
 * stand before the request that makes it count. People are gathered in sets, so the final texts
 * give numbers of people, not of events.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isCiRequest } from "@/events/ci/ci-request-events";
import { strictInteger } from "@/events/ci/coordinator-records";
import type { RepoCoordinate } from "@/events/coordinates";
import { CI_JOB_RESULT_KIND, CI_RUN_KIND, CI_WORKFLOW_RESULT_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValue, tagValues } from "@/events/tag-values";
import { countedText } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import type { CiTrustEvidence } from "./trust-classification";

export type NetworkRepository = Pick<
  RepositoryView,
  "confirmedMaintainers" | "confirmedMaintainerCoordinates"
>;

/** Finds repositories by any of their coordinates: looking through all of them for each event takes too long. */
export function indexRepositories<Repository extends NetworkRepository>(
  repositories: readonly Repository[],
): (event: NostrEvent) => Repository[] {
  // Repositories may share a coordinate, so each entry holds a list.
  const byCoordinate = new Map<RepoCoordinate, Repository[]>();
  for (const repository of repositories) {
    for (const coordinate of repository.confirmedMaintainerCoordinates) {
      const known = byCoordinate.get(coordinate);
      if (known) known.push(repository);
      else byCoordinate.set(coordinate, [repository]);
    }
  }
  // An event may name several coordinates of one repository, which would otherwise come back once
  // for each.
  return (event) => unique(repositoriesOf(event).flatMap((coordinate) => byCoordinate.get(coordinate) ?? []));
}

/** A CI service has begun to run something. */
export function isStartedActivity(event: NostrEvent): boolean {
  // The start must be a proper whole number: a run with "soon" there hasn't begun. Results need no
  // such tag, as they come from work already under way.
  if (event.kind === CI_RUN_KIND) return strictInteger(tagValue(event, "started_at")) !== undefined;
  return event.kind === CI_WORKFLOW_RESULT_KIND || event.kind === CI_JOB_RESULT_KIND;
}

/** What CI services have had to do with the repositories of people whom the viewer follows. */
export function findNetworkEvidence(
  events: readonly NostrEvent[],
  identities: readonly string[],
  repositories: readonly NetworkRepository[],
  followed: ReadonlySet<string>,
): Map<string, CiTrustEvidence[]> {
  const repositoriesIn = indexRepositories(repositories);
  const maintainersOf = (event: NostrEvent) =>
    repositoriesIn(event).flatMap((repository) => repository.confirmedMaintainers);
  // Every identity passed in gets an entry here, and so a list in the result, even if it stays
  // empty.
  const requesters = new Map(identities.map((identity) => [identity, new Set<string>()]));
  // Anybody can publish results about anybody's repository: they count for those whom a maintainer asked for any. That
  // may be the viewer, or somebody who works with people they follow.
  const served = new Map<string, Set<string>>();
  for (const event of events) {
    // The signer must maintain a repository that the request names. Whether the viewer follows
    // them matters just for the count of requesters below, so a request from an unfollowed
    // maintainer still lets the service's activity count.
    if (!isCiRequest(event) || !maintainersOf(event).includes(event.pubkey)) continue;
    for (const identity of tagValues(event, "p")) {
      // Replacing an earlier set loses nothing: the sets are filled in the second pass.
      served.set(identity, new Set());
      if (followed.has(event.pubkey)) requesters.get(identity)?.add(event.pubkey);
    }
  }
  for (const event of events) {
    const people = served.get(event.pubkey);
    if (!people || !isStartedActivity(event)) continue;
    // Counts the followed maintainers of the repository, whoever asked. If ada and a stranger
    // maintain it and ada alone is followed, ten jobs there still make one person.
    for (const maintainer of maintainersOf(event)) if (followed.has(maintainer)) people.add(maintainer);
  }
  return new Map(
    Array.from(requesters, ([identity, { size }]) => [
      identity,
      [...requestEvidence(size), ...activityEvidence(served.get(identity)?.size ?? 0)],
    ]),
  );
}

function requestEvidence(people: number): CiTrustEvidence[] {
  // Nobody means no evidence at all, not a sentence about 0 people.
  if (people === 0) return [];
  const who = countedText(people, "person you follow has", "people you follow have");
  return [
    {
      kind: "contact-request",
      classification: "seen-in-your-network",
      summary: "Requested on another repository",
      detail: `${who} signed a CI request addressed to this identity for a repository they maintain. This does not establish authority or endorsement for the repository you are viewing.`,
      scope: "historical",
    },
  ];
}

function activityEvidence(people: number): CiTrustEvidence[] {
  if (people === 0) return [];
  const whose = countedText(people, "person", "people");
  return [
    {
      kind: "network-activity",
      classification: "seen-in-your-network",
      summary: "CI activity in your network",
      detail: `Started or completed CI activity was observed on repositories maintained by ${whose} you follow. This does not mean they requested or endorsed it, and it does not establish authority for the repository you are viewing.`,
      scope: "historical",
    },
  ];
}
