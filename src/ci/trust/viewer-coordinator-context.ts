/*
 * Counts what the repositories of the viewer and of the people they follow have to do with one
 * coordinator, and turns the counts into evidence for trust. Requests count for the maintainer who
 * signed them, activity for the maintainers of the repository it concerns. Both are gathered per
 * person first, and the viewer is then split from the contacts, since what the viewer did weighs
 * differently from what others did. The evidence step works on the finished facts alone and waits
 * until both the context and the coordinator's own reading are past loading.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isCiRequest } from "@/events/ci/ci-request-events";
import { type CiRepositoryStatus, readServiceControls } from "@/events/ci/coordinator-records";
import type { RepoCoordinate } from "@/events/coordinates";
import { CI_REQUEST_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { countedText } from "@/lib/number-text";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { newestControl } from "../coordinators/coordinator-state";
import { indexRepositories, isStartedActivity } from "./network-evidence";
import { normalizeDomain } from "./repository-domains";
import {
  type CiTrustCoverage,
  type CiTrustEvidence,
  type CiTrustResolution,
  settleCiTrustResolution,
} from "./trust-classification";

interface PersonRepositories {
  readonly pubkey: string;
  readonly repositoryCount: number;
}

/** What the viewer's repositories, and those of people they follow, have to do with a coordinator. */
interface ViewerCoordinatorFacts {
  /**
   * Counts standing requests alone: a request for a single run by the viewer doesn't add to it.
   */
  readonly viewerRequestedRepositoryCount: number;
  /**
   * Counts repositories that a status passed in names. Started activity without such a status adds
   * nothing here, though it does for contacts.
   */
  readonly viewerActiveRepositoryCount: number;
  /** Those that the viewer keeps on the git service of the coordinator's domain. */
  readonly viewerGraspRepositoryCount: number;
  readonly verifiedGraspDomain?: string | undefined;
  /** Who has most repositories comes first. */
  readonly requestedByContacts: readonly PersonRepositories[];
  readonly activeForContacts: readonly PersonRepositories[];
  /** Each repository counts once, however many people maintain it. */
  readonly requestedByContactsRepositoryCount: number;
  readonly activeForContactsRepositoryCount: number;
}

export type ViewerCoordinatorContext =
  | { readonly phase: "loading"; readonly signedIn: true }
  | (ViewerCoordinatorFacts & {
      readonly phase: "settled";
      readonly signedIn: boolean;
      readonly coverage: CiTrustCoverage;
    });

type CircleRepository = Pick<
  RepositoryView,
  "componentId" | "confirmedMaintainers" | "confirmedMaintainerCoordinates" | "graspServerDomains"
>;

interface ViewerCircle {
  readonly viewer: string;
  /** Whom the viewer follows, and the viewer. */
  readonly people: ReadonlySet<string>;
  /** Those that one of them maintains. */
  readonly repositories: readonly CircleRepository[];
}

/** The repositories that each person has to do with. */
class RepositoriesByPerson {
  /**
   * Sets of component ids, so that a person who asks twice for one repository, or through two of
   * its copies with the same id, still counts it once.
   */
  private readonly people = new Map<string, Set<string>>();

  add(pubkey: string, { componentId }: CircleRepository): void {
    const known = this.people.get(pubkey);
    if (known) known.add(componentId);
    else this.people.set(pubkey, new Set([componentId]));
  }
  countOf(pubkey: string): number {
    return this.people.get(pubkey)?.size ?? 0;
  }
  /**
   * Equal counts are ordered by pubkey, which keeps the list stable between calls. The total is
   * the size of the union, not a sum: if one person has repositories x and y and another has y and
   * z, each counts 2 but the total is 3.
   */
  without(viewer: string): { people: PersonRepositories[]; repositoryCount: number } {
    const others = [...this.people].filter(([pubkey]) => pubkey !== viewer);
    const people = others.map(([pubkey, repositories]) => ({ pubkey, repositoryCount: repositories.size }));
    return {
      people: people.sort((a, b) => b.repositoryCount - a.repositoryCount || (a.pubkey < b.pubkey ? -1 : 1)),
      repositoryCount: new Set(others.flatMap(([, repositories]) => [...repositories])).size,
    };
  }
}

/**
 * Events may concern any repository or person, so each is matched to the circle here before it
 * counts. The circle has to include the viewer among its people, or their own standing requests
 * would be dropped.
 */
export function findViewerCoordinatorFacts(
  coordinator: string,
  { viewer, people, repositories }: ViewerCircle,
  events: readonly NostrEvent[],
  activeStatuses: readonly CiRepositoryStatus[],
  verifiedGraspDomain: string | undefined,
): ViewerCoordinatorFacts {
  const repositoriesIn = indexRepositories(repositories);
  // An event counts for a repository only if its signer is a confirmed maintainer there. A request
  // by somebody else that merely names the repository gives nothing.
  const maintainedBy = (event: NostrEvent) =>
    repositoriesIn(event).filter((repository) => repository.confirmedMaintainers.includes(event.pubkey));

  const requested = new RepositoriesByPerson();
  const controls = readServiceControls(events)
    .filter((control) => control.coordinatorPubkey === coordinator && people.has(control.pubkey))
    .flatMap((control) => maintainedBy(control.event).map((repository) => ({ control, repository })));
  // One control decides for each repository, whoever of the circle signed it. If one maintainer
  // requests the coordinator and another later signs a control that isn't a request, the newest is
  // the latter and nobody is counted. If both request it, only the signer of the newest is.
  for (const sameRepository of groupBy(controls, ({ repository }) => repository).values()) {
    const current = newestControl(sameRepository.map(({ control }) => control));
    if (current?.isRequest) requested.add(current.pubkey, sameRepository[0].repository);
  }
  // Requests for single runs have no later control that ends them, so each one counts for its
  // signer. The viewer's are left out because their count is shown as what they currently request.
  for (const event of events) {
    const isTrigger = event.kind === CI_REQUEST_KIND && isCiRequest(event);
    if (!isTrigger || !tagValues(event, "p").includes(coordinator)) continue;
    if (event.pubkey === viewer || !people.has(event.pubkey)) continue;
    for (const repository of maintainedBy(event))
      if (event.pubkey !== viewer) requested.add(event.pubkey, repository);
  }

  // Kept apart from the wider set below, because the viewer's own count rests on these statuses
  // alone.
  const acting = new Set(activeStatuses.flatMap((status) => status.repositoryCoordinates));
  const activity = events.filter((event) => event.pubkey === coordinator && isStartedActivity(event));
  // Adds the repositories of activity that the coordinator itself signed and that has started,
  // whether or not a status still names them.
  const active = new Set([...acting, ...activity.flatMap(repositoriesOf)]);
  const served = new RepositoriesByPerson();
  for (const repository of repositories) {
    // One shared coordinate is enough, so a repository with several maintainers is found by
    // whichever copy the status or run names.
    const isAmong = (coordinates: ReadonlySet<RepoCoordinate>) =>
      repository.confirmedMaintainerCoordinates.some((coordinate) => coordinates.has(coordinate));
    if (!isAmong(active)) continue;
    // Suppose the viewer and a followed person maintain a repository for which there is a started
    // run but no status. The contact then counts 1 and the viewer 0. Maintainers outside the
    // circle are passed over.
    for (const maintainer of repository.confirmedMaintainers)
      if (maintainer === viewer ? isAmong(acting) : people.has(maintainer))
        served.add(maintainer, repository);
  }

  const onOwnDomain = repositories.filter(
    ({ confirmedMaintainers, graspServerDomains }) =>
      confirmedMaintainers.includes(viewer) &&
      graspServerDomains.some((domain) => normalizeDomain(domain) === verifiedGraspDomain),
  );
  // The viewer is one of the people in the circle, so they have to be taken out before the rest
  // can be called contacts.
  const requestedByContacts = requested.without(viewer);
  const activeForContacts = served.without(viewer);
  return {
    viewerRequestedRepositoryCount: requested.countOf(viewer),
    viewerActiveRepositoryCount: served.countOf(viewer),
    viewerGraspRepositoryCount: onOwnDomain.length,
    verifiedGraspDomain,
    requestedByContacts: requestedByContacts.people,
    activeForContacts: activeForContacts.people,
    requestedByContactsRepositoryCount: requestedByContacts.repositoryCount,
    activeForContactsRepositoryCount: activeForContacts.repositoryCount,
  };
}

const repositoriesText = (count: number) => countedText(count, "repository", "repositories");

/** How far the viewer can trust a coordinator, whatever the repository. */
export function viewerCoordinatorEvidence(
  context: ViewerCoordinatorContext,
  coordinator: Reading,
): CiTrustResolution {
  if (context.phase === "loading" || coordinator === "loading") return { phase: "loading" };
  // Evidence can be called complete only if neither the coordinator's records nor the viewer's
  // network were cut short. One partial reading makes the whole partial.
  const isComplete = coordinator === "read" && context.coverage === "complete";
  return settleCiTrustResolution(evidenceOf(context), isComplete ? "complete" : "partial");
}

/**
 * The order of the steps matters: network activity comes last because it is added only when
 * something before it was found. With no evidence at all the list is empty.
 */
function evidenceOf(facts: ViewerCoordinatorFacts): CiTrustEvidence[] {
  const evidence: CiTrustEvidence[] = [];
  if (facts.viewerRequestedRepositoryCount > 0)
    evidence.push({
      kind: "maintainer-request",
      classification: "maintainer-directed",
      summary: "Requested on repositories you maintain",
      detail: `You currently request this coordinator on ${repositoriesText(facts.viewerRequestedRepositoryCount)} you maintain.`,
      scope: "current",
    });
  // The count is of repositories that the viewer maintains, so the domain in the text comes from
  // their own listing and not from the coordinator's claim alone.
  if (facts.viewerGraspRepositoryCount > 0)
    evidence.push({
      kind: "repository-domain",
      classification: "operationally-associated",
      summary: "Listed by repositories you maintain",
      detail: `You list ${facts.verifiedGraspDomain} as a GRASP service on ${repositoriesText(facts.viewerGraspRepositoryCount)} you maintain.`,
      scope: "current",
    });
  // People and repositories are counted separately: two contacts who maintain one repository
  // together and each asked for a run there give 2 people and 1 repository.
  const requesters = facts.requestedByContacts.length;
  if (facts.requestedByContactsRepositoryCount > 0)
    evidence.push({
      kind: "contact-request",
      classification: "seen-in-your-network",
      summary: "Requested on repositories in your network",
      detail: `${countedText(requesters, "person you follow has", "people you follow have")} signed a standing or run-specific request for this coordinator across ${repositoriesText(facts.requestedByContactsRepositoryCount)} they maintain. This does not establish authority or endorsement for repositories they do not maintain.`,
      scope: "historical",
    });
  const served = facts.activeForContacts.length;
  // Only the coordinator itself signed that, so it adds to what others say of it, and is worth nothing alone.
  if (evidence.length > 0 && facts.activeForContactsRepositoryCount > 0)
    evidence.push({
      kind: "network-activity",
      classification: "seen-in-your-network",
      summary: "CI activity in your network",
      detail: `Signed coordinator status or started CI activity was observed on ${repositoriesText(facts.activeForContactsRepositoryCount)} maintained by ${countedText(served, "person", "people")} you follow. This does not mean they requested or endorsed it, and it does not establish authority for repositories they do not maintain.`,
      scope: "historical",
    });
  return evidence;
}
