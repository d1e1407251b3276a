import type { NostrEvent } from "applesauce-core/helpers/event";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { withGraspServers } from "@/events/lists/grasp-server-list";
import { nextListVersion } from "@/events/lists/own-list";
import type { Action } from "@/identity/accounts/action-runner";

/** Makes these, by their relay URLs, the servers on which somebody keeps their repositories. */
export function graspServerListWrite(current: NostrEvent | undefined, relayUrls: readonly string[]): Action {
  return async ({ sign, publish }) =>
    publish(await sign(nextListVersion(GRASP_SERVER_LIST_KIND, current, withGraspServers(relayUrls))));
}
