/*
 * Sums up what maintainers have asked of each coordinator and turns that into evidence for trust.
 * Runs are counted first, then service requests are noted, and last the lists of previously and
 * currently requested coordinators set the level. Each step overwrites the level instead of
 * comparing it, so the strongest source has to come last. From the finished relationship at most
 * one piece of evidence is made.
 */
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import type { CiServiceControl } from "@/events/ci/coordinator-records";
import { countedText } from "@/lib/number-text";
import type { MaintainerRequest } from "./run-request";
import type { CiTrustEvidence } from "./trust-classification";

/** What the maintainers of a repository have had to do with one coordinator. */
export interface CoordinatorRelationship {
  /**
   * This alone decides whether there is evidence and of which kind; the counts merely shape its
   * wording.
   */
  readonly level: "unassociated" | "previously-requested" | "requested";
  /** Runs that a maintainer asked for by hand. */
  readonly manualRunCount: number;
  /** Runs under a maintainer's request for the coordinator's service. */
  readonly serviceRunCount: number;
  /** Whether maintainers asked for its service at any time, and not only for single runs. */
  readonly wasAskedToServe: boolean;
  /**
   * Without duplicates, in the order in which the requests were met.
   */
  readonly requesterPubkeys: readonly string[];
}

export type CoordinatorRelationships = ReadonlyMap<string, CoordinatorRelationship>;

/**
 * One shared object for everybody unknown. It must not be changed in place: updates copy it into a
 * new object.
 */
const UNASSOCIATED: CoordinatorRelationship = {
  level: "unassociated",
  manualRunCount: 0,
  serviceRunCount: 0,
  wasAskedToServe: false,
  requesterPubkeys: [],
};

export function coordinatorRelationshipOf(
  relationships: CoordinatorRelationships | undefined,
  pubkey: string,
): CoordinatorRelationship {
  // Covers both a map that isn't there yet and a coordinator that isn't in it.
  return relationships?.get(pubkey) ?? UNASSOCIATED;
}

interface RelationshipSources {
  readonly runs: readonly CiRunGroup[];
  /**
   * Gives nothing, or a request without its event, when no maintainer's signature can be shown for
   * the run.
   */
  readonly requestBehind: (run: CiRunGroup) => MaintainerRequest | undefined;
  /** What maintainers asked of coordinators at any time. */
  readonly serviceControls: readonly CiServiceControl[];
  readonly currentlyRequested: Iterable<string>;
  readonly previouslyRequested: Iterable<string>;
}

/** By the coordinator's pubkey. */
export function buildCoordinatorRelationships(sources: RelationshipSources): CoordinatorRelationships {
  const relationships = new Map<string, CoordinatorRelationship>();
  // Merges into what is known and adds the requester once. Counts are replaced and not added up,
  // so the caller passes the new total.
  const change = (pubkey: string, changes: Partial<CoordinatorRelationship>, requester?: string) => {
    const known = coordinatorRelationshipOf(relationships, pubkey);
    const isNew = requester !== undefined && !known.requesterPubkeys.includes(requester);
    const requesterPubkeys = isNew ? [...known.requesterPubkeys, requester] : known.requesterPubkeys;
    relationships.set(pubkey, { ...known, ...changes, requesterPubkeys });
  };

  for (const run of sources.runs) {
    const request = sources.requestBehind(run);
    const known = coordinatorRelationshipOf(relationships, run.pubkey);
    const level = "previously-requested";
    // Without a signed request the run adds no trust. The empty change still enters its
    // coordinator into the map, as unassociated if it is new, and leaves a known one as it was.
    if (!request?.event) change(run.pubkey, {});
    else if (request.source === "manual")
      change(run.pubkey, { level, manualRunCount: known.manualRunCount + 1 }, request.event.pubkey);
    else {
      // Two manual runs and one under a service request end as manualRunCount 2 and
      // serviceRunCount 1, at one level.
      const serviceRunCount = known.serviceRunCount + 1;
      change(run.pubkey, { level, serviceRunCount, wasAskedToServe: true }, request.event.pubkey);
    }
  }
  // Controls that aren't requests are skipped. The level is left alone here, so a coordinator
  // known from these alone stays unassociated and yields no evidence.
  for (const { isRequest, pubkey, coordinatorPubkey } of sources.serviceControls)
    if (isRequest) change(coordinatorPubkey, { wasAskedToServe: true }, pubkey);
  for (const pubkey of sources.previouslyRequested) change(pubkey, { level: "previously-requested" });
  // Must follow the loop above: a coordinator in both lists ends as requested.
  for (const pubkey of sources.currentlyRequested) change(pubkey, { level: "requested" });
  return relationships;
}

export function coordinatorRelationshipEvidence(
  relationship: CoordinatorRelationship | undefined,
): CiTrustEvidence[] {
  if (!relationship || relationship.level === "unassociated") return [];
  // Can be empty, since the last two lists name coordinators without saying who asked.
  const authors = relationship.requesterPubkeys;
  if (relationship.level === "requested")
    return [
      {
        kind: "maintainer-request",
        classification: "maintainer-directed",
        summary: "Requested by repository maintainers",
        detail:
          "A confirmed repository maintainer currently asks this coordinator to run CI for this repository.",
        authors,
        scope: "current",
      },
    ];
  return [
    {
      kind: "historical-maintainer-request",
      classification: "operationally-associated",
      summary: "Earlier maintainer direction",
      detail: earlierDirection(relationship),
      authors,
      scope: relationship.wasAskedToServe ? "historical" : "run", // who was asked for one run has no say on others
    },
  ];
}

/**
 * Manual requests come first in the wording. With 2 manual runs, no service runs and no service
 * request, the text says that 2 runs were requested and that this is no standing request; a known
 * service request drops that second sentence.
 */
function earlierDirection(relationship: CoordinatorRelationship): string {
  const { manualRunCount, serviceRunCount, wasAskedToServe } = relationship;
  if (manualRunCount > 0) {
    const requested = `A confirmed repository maintainer manually requested ${countedText(manualRunCount, "run")} from this coordinator.`;
    if (serviceRunCount > 0) return `${requested} Earlier runs also cite a maintainer service request.`;
    return wasAskedToServe ? requested : `${requested} This does not establish a standing service request.`;
  }
  // No manual runs here, so the text rests either on runs that cite a service request or on the
  // request itself.
  return serviceRunCount > 0
    ? "Earlier runs cite a maintainer service request, but there is no active standing request now."
    : "A confirmed repository maintainer previously signed a service request for this coordinator, but there is no active standing request now.";
}
