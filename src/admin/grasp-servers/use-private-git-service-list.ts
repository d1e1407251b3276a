import { use$ } from "applesauce-react/hooks";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "@/events/event-kinds";
import {
  type PrivateGitRelayListState,
  privateGitRelayListState,
  retryPrivateGitRelayList,
} from "@/git/access/private-relay-session";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { usePersonalReplaceablePreflight } from "@/nostr/coverage/use-personal-list-preflight";
import { privateGitServiceListWrite } from "./grasp-server-list-actions";

interface PrivateGitServiceList {
  state: PrivateGitRelayListState;
  retry: () => void;
  /** Publishes another list in place of the one that the edit began with. */
  save: (relayUrls: readonly string[], expectedEventId: string | undefined) => Promise<void>;
}

export function usePrivateGitServiceList(): PrivateGitServiceList {
  const state = use$(privateGitRelayListState);
  const account = useSignerAccount();
  const { execute } = usePersonalReplaceablePreflight();
  return {
    state,
    retry: () => retryPrivateGitRelayList(state.generation),
    save: async (relayUrls, expectedEventId) => {
      if (!account) throw new Error("Not logged in.");
      await execute(
        PRIVATE_GIT_RELAY_LIST_KIND,
        ({ event, outboxes }) =>
          actionRunner.run(privateGitServiceListWrite, account.signer, event, outboxes, relayUrls),
        { expectedEventId: expectedEventId ?? null },
      );
    },
  };
}
