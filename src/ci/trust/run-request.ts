import type { NostrEvent } from "applesauce-core/helpers/event";
import { type CiRunGroup, getRunRepoCoords, outcomeOf } from "@/events/ci/ci-run-groups";
import { type CiServiceControl, readServiceControls } from "@/events/ci/coordinator-records";
import type { CiEventReference } from "@/events/ci/workflow-records";
import { CI_REQUEST_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { tagValue, tagValues } from "@/events/tag-values";
import { isDatedAhead } from "@/lib/newest-first";
import { newestControl } from "../coordinators/coordinator-state";
import { type Authority, isMaintainerRequest, type MaintainerRequests } from "./maintainer-requests";

/** What somebody asked a CI service for: this run, or to run all that comes. */
export interface RunRequest {
  readonly source: "manual" | "service";
  readonly event: NostrEvent;
}

/**
 * The request that the run says it rests on, once it is found and did ask for this. Anybody may have signed it, so it
 * tells who asked, and not whether that person's word counts.
 */
export function namedRequest(
  run: CiRunGroup,
  findEvent: (id: string) => NostrEvent | undefined,
): RunRequest | undefined {
  const { manualTriggerRef, serviceRequestRef } = outcomeOf(run) ?? {};
  const find = (reference: CiEventReference | undefined, kind: number): NostrEvent | undefined => {
    const event = reference && findEvent(reference.eventId);
    const isMeant =
      event?.kind === kind &&
      event.pubkey === reference?.pubkey &&
      tagValues(event, "p").includes(run.pubkey);
    return isMeant ? event : undefined;
  };
  const manual = find(manualTriggerRef, CI_REQUEST_KIND);
  if (manual && asksForRun(manual, run)) return { source: "manual", event: manual };
  const service = find(serviceRequestRef, CI_SERVICE_REQUEST_KIND);
  return service && { source: "service", event: service };
}

/**
 * Whoever was asked for one run must not rest others on that: neither of another workflow or commit nor from before. Not
 * every service repeats for which branch or pull request it was.
 */
function asksForRun(trigger: NostrEvent, run: CiRunGroup): boolean {
  const { workflowPath, commitId, prRootId, branchRef } = run;
  return (
    workflowPath === tagValue(trigger, "w") &&
    commitId === tagValue(trigger, "c") &&
    (!prRootId || prRootId === tagValue(trigger, "E")) &&
    (!branchRef || tagValues(trigger, "r").includes(branchRef)) &&
    !isDatedAhead(trigger, startOf(run))
  );
}

function startOf(run: CiRunGroup): number | undefined {
  const outcome = outcomeOf(run);
  return outcome?.startedAt ?? outcome?.queuedAt;
}

export interface RequestSources {
  /** Those that the runs name. */
  readonly requests: MaintainerRequests;
  /** What maintainers asked of coordinators at any time. */
  readonly serviceControls: readonly CiServiceControl[];
}

export interface MaintainerRequest {
  readonly source: RunRequest["source"];
  /** Undefined when the run itself doesn't name it. */
  readonly event?: NostrEvent;
}

/** What speaks for a run of the repository: that a maintainer asked for it, or for the coordinator's service at the time. */
export function maintainerRequestBehind(
  run: CiRunGroup,
  repo: Authority,
  { requests, serviceControls }: RequestSources,
): MaintainerRequest | undefined {
  // Anybody may have the same coordinator run the same commit for a repository of their own.
  const isForThis = getRunRepoCoords(run).some((coordinate) =>
    repo.confirmedMaintainerCoordinates.includes(coordinate),
  );
  if (!isForThis) return undefined;
  const named = namedRequest(run, (id) => {
    const event = requests.get(id);
    return event && isMaintainerRequest(event, repo) ? event : undefined;
  });
  if (named?.source === "manual") return named;
  const isCovered = wasServiceRequestedBeforeRun(run, serviceControls, named?.event);
  return isCovered ? { source: "service", ...named } : undefined;
}

/** A coordinator that was told to stop may still name the request from before. */
function wasServiceRequestedBeforeRun(
  run: CiRunGroup,
  serviceControls: readonly CiServiceControl[],
  named: NostrEvent | undefined,
): boolean {
  const start = startOf(run) ?? (named && run.createdAt);
  if (start === undefined) return false;
  const earlier = serviceControls.filter(
    ({ coordinatorPubkey, event }) => coordinatorPubkey === run.pubkey && event.created_at <= start,
  );
  // What the run names was there before it, even where the clock of whoever asked is some minutes ahead.
  const isBefore = named !== undefined && !isDatedAhead(named, start);
  const requests = isBefore ? readServiceControls([named]) : [];
  return newestControl([...earlier, ...requests])?.isRequest ?? false;
}
