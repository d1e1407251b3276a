import type { NostrEvent } from "applesauce-core/helpers/event";
import { CiWorkflowTriggerFactory } from "@/events/ci/ci-request-events";
import type { RepoCoordinate } from "@/events/coordinates";
import type { Action } from "@/identity/accounts/action-runner";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";

/** Asks the coordinator that signed this result to run the workflow once more, for the repositories that are meant. */
export function triggerCiWorkflowAction(
  workflowResult: NostrEvent,
  repositories: readonly RepoCoordinate[],
): Action {
  const { pubkey: coordinator } = workflowResult;
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await CiWorkflowTriggerFactory.create(workflowResult, coordinator, repositories)),
      buildPublishGroups(self, repositories, [coordinator]),
    );
}
