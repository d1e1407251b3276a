/*
 * Gives a component the state of the signed-in person's private service list, with a way to retry
 * reading it and to replace it. Saving passes through a preflight, which hands the current event
 * to a write; the action made from it signs the new list and then publishes it.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import type { ISigner } from "applesauce-signers";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "@/events/event-kinds";
import { privateGitRelayListCreatedAt } from "@/events/lists/private-git-relay-list";
import { type Action, actionRunner } from "@/identity/accounts/action-runner";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { signPrivateGitRelayList } from "./private-relay-list";
import {
  type PrivateGitRelayListState,
  privateGitRelayListState,
  retryPrivateGitRelayList,
} from "./private-relay-session";

/** Makes these the services of somebody's private repositories, in a list that only its owner can read. */
function privateGitServiceListWrite(
  signer: ISigner,
  current: NostrEvent | undefined,
  relayUrls: readonly string[],
): Action {
  return async ({ self, sign, publish }) => {
    // Of two replaceable events the newer one counts, so the time of the current list goes along
    // to the signing.
    const previous = privateGitRelayListCreatedAt(current, self);
    // Encryption comes from the account's signer, the signature from the action that is running.
    const ownSigner = { nip44: signer.nip44, signEvent: sign };
    await publish(await signPrivateGitRelayList(self, ownSigner, relayUrls, previous));
  };
}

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
      // An edit that began without a list passes null, which states that none was expected instead
      // of leaving the expectation out.
      await execute(
        PRIVATE_GIT_RELAY_LIST_KIND,
        (current) => actionRunner.run(privateGitServiceListWrite, account.signer, current, relayUrls),
        { expectedEventId: expectedEventId ?? null },
      );
    },
  };
}
