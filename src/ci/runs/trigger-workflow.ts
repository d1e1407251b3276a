import type { NostrEvent } from "applesauce-core/helpers/event";
import { CiWorkflowTriggerFactory } from "@/events/ci/ci-request-events";
import { repositoriesOf } from "@/events/items/item-events";
import type { Action } from "@/identity/accounts/action-runner";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";

/** Asks the coordinator that signed this result to run the workflow once more. */
export function triggerCiWorkflowAction(workflowResult: NostrEvent): Action {
  const { pubkey: coordinator } = workflowResult;
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await CiWorkflowTriggerFactory.create(workflowResult, coordinator)),
      buildPublishGroups(self, repositoriesOf(workflowResult), [coordinator]),
    );
}
