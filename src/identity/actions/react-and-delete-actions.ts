import type { NostrEvent } from "applesauce-core/helpers/event";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { ReactionFactory } from "@/events/discussion/reaction-event";
import type { Action } from "@/identity/accounts/action-runner";
import { buildPublishGroups, peopleToNotify, publishItemEvent } from "@/nostr/outbox/publish-item-event";

export function reactAction(target: NostrEvent, reaction: string, repoCoords: readonly string[]): Action {
  return async ({ self, sign }) => {
    const event = await sign(await ReactionFactory.create(target, reaction));
    publishItemEvent(event, buildPublishGroups(self, repoCoords, peopleToNotify(self, [target.pubkey])));
  };
}

/** Asks everybody to forget events of one's own. */
export function deleteEventsAction(
  events: readonly NostrEvent[],
  repoCoords?: readonly string[],
  reason?: string,
): Action {
  return async ({ self, sign }) => {
    const foreign = events.find(({ pubkey }) => pubkey !== self);
    if (foreign)
      throw new Error(`Cannot delete event ${foreign.id.slice(0, 8)}: not authored by current account`);
    const named = events.flatMap(({ tags }) =>
      tags.filter(([name]) => name === "p" || name === "P").map(([, pubkey]) => pubkey),
    );
    const request = await sign(await DeletionRequestFactory.forEvents(events, reason));
    publishItemEvent(request, buildPublishGroups(self, repoCoords, peopleToNotify(self, named)));
  };
}
