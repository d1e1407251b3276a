/*
 * Turns the state between maintainers and a coordinator into a heading and an explanation. Both
 * look at the control in force first, and consider availability and earlier runs on their own only
 * when there is none. They then test the remaining cases in a different order, so a change to one
 * doesn't carry over to the other.
 */
import type { CiServiceControl } from "@/events/ci/coordinator-records";
import { countedText } from "@/lib/number-text";
import type { CoordinatorRelationship } from "../trust/coordinator-relationships";
import type { RepositoryCoordinatorEntry } from "./coordinator-state";

export interface ServiceRequestState {
  /** What holds of all that maintainers asked of the coordinator. */
  latest: CiServiceControl | undefined;
  availability: RepositoryCoordinatorEntry["availability"] | undefined;
  relationship: CoordinatorRelationship;
}

/** Runs that maintainers started one by one are all there is between them and the coordinator. */
function hasManualRunsOnly({ latest, relationship }: ServiceRequestState): boolean {
  // One service run is enough to make this false: with 2 manual runs and 1 service run, the
  // explanation tells of the 1 earlier run instead.
  return !latest && relationship.manualRunCount > 0 && relationship.serviceRunCount === 0;
}

/** It works for the repository, and not because a maintainer's request stands. */
export function isOperatorConfigured({ latest, availability }: ServiceRequestState): boolean {
  // A stop counts like no control at all, so a coordinator that keeps watching after a stop is
  // operator configured, too.
  return availability === "watching" && !latest?.isRequest;
}

export function serviceRequestHeading(state: ServiceRequestState): string {
  if (state.latest) return state.latest.isRequest ? "Maintainer requested" : "Maintainer request stopped";
  // No control is in force from here on, as the line above has returned for requests and stops
  // alike.
  if (isOperatorConfigured(state)) return "Operator configured";
  if (hasManualRunsOnly(state)) return "Manual runs requested";
  return state.relationship.level === "previously-requested"
    ? "Requested in the past"
    : "Not maintainer requested";
}

export function serviceRequestExplanation(state: ServiceRequestState): string {
  const { latest, availability, relationship } = state;
  const { manualRunCount, serviceRunCount } = relationship;
  if (latest?.isRequest)
    return "Repository maintainers chose this coordinator. Runs made while this request is active appear without a warning.";
  // Can only be a stop, since a standing request has returned above.
  if (latest) {
    const goesOn =
      availability === "watching" ? "The coordinator still chooses to run CI here; only" : "Only";
    return `The maintainer request was stopped. ${goesOn} runs that maintainers start individually now count as maintainer-requested.`;
  }
  // Comes before the operator case: without a control, a watching coordinator with 2 manual runs
  // and no service runs has the heading "Operator configured", while the text here names the 2
  // individual runs.
  if (hasManualRunsOnly(state)) {
    return `Maintainers started ${countedText(manualRunCount, "individual run")}, but have not asked this coordinator to run CI automatically. Only those individual runs count as maintainer-requested.`;
  }
  if (serviceRunCount > 0) {
    return `${countedText(serviceRunCount, "earlier run")} happened while maintainers had asked this coordinator to run CI automatically. There is no current request.`;
  }
  return isOperatorConfigured(state)
    ? "The coordinator chooses to run CI for this repository without a maintainer request. Only runs that maintainers start individually count as maintainer-requested."
    : "Maintainers have not asked this coordinator to run CI automatically. Only runs they start individually count as maintainer-requested.";
}
