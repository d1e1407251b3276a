import type { NostrEvent } from "nostr-tools/pure";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { RepositoryStateFactory } from "@/events/repository/state-event";
import type { Action } from "@/identity/accounts/action-runner";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";

/** Signs the branches as they stand, which only counted because of somebody who goes. */
export function takeOverBranches(identifier: string, state: NostrEvent): Action {
  return ({ self, sign, publish }) =>
    replaceEvent({
      address: { kind: REPO_STATE_KIND, pubkey: self, identifier },
      enough: async () => {}, // the relays were asked before
      make: async () => {
        const event = await sign(await RepositoryStateFactory.repeat(state));
        await publish(event, publicationGroups(event, [repoCoordinate(self, identifier)]));
      },
    });
}
