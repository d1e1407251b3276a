import type { NostrEvent } from "applesauce-core/helpers/event";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import { type CiServiceControl, readServiceControls } from "@/events/ci/coordinator-records";
import type { CiEventReference } from "@/events/ci/workflow-records";
import { CI_REQUEST_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { tagValue, tagValues } from "@/events/tag-values";
import { isDatedAhead, MOST_CLOCK_LEAD_SECONDS } from "@/lib/newest-first";
import { controlInForce } from "../coordinators/coordinator-state";
import {
  type Authority,
  hadSay,
  isAlsoForOthers,
  isMaintainerRequest,
  isRunFor,
  type MaintainerRequests,
} from "./maintainer-requests";

/** What somebody asked a CI service for: this run, or to run all that comes. */
export interface RunRequest {
  readonly source: "manual" | "service";
  readonly event: NostrEvent;
}

/** Whether the run says that somebody ordered it. Services take orders from strangers, too: it rests on that order alone. */
export function isOrdered(run: CiRunGroup): boolean {
  return outcomeOf(run)?.manualTriggerRef !== undefined || run.trigger === "manual";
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
  if (isOrdered(run)) {
    const order = find(manualTriggerRef, CI_REQUEST_KIND);
    return order && asksForRun(order, run) ? { source: "manual", event: order } : undefined;
  }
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
  /** When there was something to run: no run is older, whatever it says. */
  readonly beginningOf?: (run: CiRunGroup) => number;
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
  { requests, serviceControls, beginningOf = () => 0 }: RequestSources,
): MaintainerRequest | undefined {
  if (!isRunFor(run, repo)) return undefined;
  const beginning = beginningOf(run);
  const named = namedRequest(run, (id) => {
    const event = requests.get(id);
    return event && isMaintainerRequest(event, repo) ? event : undefined;
  });
  if (isOrdered(run)) {
    const isTheirs = named && hadSay(repo, named.event.pubkey, Math.max(named.event.created_at, beginning));
    return isTheirs ? named : undefined;
  }
  if (!named && isAlsoForOthers(run, repo)) return undefined;
  const start = startOf(run) ?? (named && run.createdAt);
  const controls = [
    ...serviceControls.filter(({ coordinatorPubkey }) => coordinatorPubkey === run.pubkey),
    ...readServiceControls(named ? [named.event] : []),
  ];
  const isCovered = start !== undefined && wasServiceRequested(controls, repo, Math.max(start, beginning));
  return isCovered ? { source: "service", ...named } : undefined;
}

/**
 * Whether its date decides if a maintainer's word speaks for it. Those who have left could date a request and its runs back
 * to their time, and so could a service that was told to stop: what they ran can't be older than its commit.
 */
export function restsOnItsDate(run: CiRunGroup, repo: Authority, sources: RequestSources): boolean {
  const isCoveredAt = (time: number) =>
    maintainerRequestBehind(run, repo, { ...sources, beginningOf: () => time }) !== undefined;
  return isCoveredAt(0) && !isCoveredAt(Number.POSITIVE_INFINITY);
}

/**
 * Whether the coordinator was to work for the repository at the time, or some minutes from it: its clock and those of the
 * maintainers may be as far apart.
 */
function wasServiceRequested(controls: readonly CiServiceControl[], repo: Authority, time: number): boolean {
  const heeded = controls.filter(({ event, isRequest }) =>
    isRequest ? !isDatedAhead(event, time) : event.created_at <= time - MOST_CLOCK_LEAD_SECONDS,
  );
  return controlInForce(heeded, (pubkey) => hadSay(repo, pubkey, time))?.isRequest ?? false;
}
