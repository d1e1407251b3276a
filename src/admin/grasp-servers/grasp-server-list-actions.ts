import type { NostrEvent } from "applesauce-core/helpers/event";
import type { ISigner } from "applesauce-signers";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { withGraspServers } from "@/events/lists/grasp-server-list";
import { nextListVersion } from "@/events/lists/own-list";
import { privateGitRelayListCreatedAt } from "@/events/lists/private-git-relay-list";
import { signPrivateGitRelayList } from "@/git/access/private-relay-list";
import type { Action } from "@/identity/accounts/action-runner";

/** Makes these, by their relay URLs, the servers on which somebody keeps their repositories. */
export function graspServerListWrite(
  current: NostrEvent | undefined,
  outboxes: string[],
  relayUrls: readonly string[],
): Action {
  return async ({ sign, publish }) => {
    const list = await sign(nextListVersion(GRASP_SERVER_LIST_KIND, current, withGraspServers(relayUrls)));
    await publish(list, outboxes);
  };
}

/** The same for private repositories, in a list that only its owner can read. */
export function privateGitServiceListWrite(
  signer: ISigner,
  current: NostrEvent | undefined,
  outboxes: string[],
  relayUrls: readonly string[],
): Action {
  return async ({ self, publish }) => {
    const previous = privateGitRelayListCreatedAt(current, self);
    await publish(await signPrivateGitRelayList(self, signer, relayUrls, previous), outboxes);
  };
}
