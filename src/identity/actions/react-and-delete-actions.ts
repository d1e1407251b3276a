import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { ReactionFactory } from "@/events/discussion/reaction-event";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import type { Action } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { buildPublishGroups, publicationGroups } from "@/nostr/outbox/publish-groups";
import type { RelayGroupId } from "@/nostr/outbox/relay-group-id";

export function reactAction(
  target: NostrEvent,
  reaction: string,
  repoCoords: readonly RepoCoordinate[],
): Action {
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await ReactionFactory.create(target, reaction)),
      buildPublishGroups(self, repoCoords, [target.pubkey]),
    );
}

/** Asks everybody to forget events of one's own. */
export function deleteEventsAction(
  events: readonly NostrEvent[],
  repoCoords?: readonly RepoCoordinate[],
  reason?: string,
): Action {
  return async ({ self, sign, publish }) => {
    for (const event of events) refuseForeign(event, self, "event");
    const concerned = events.flatMap(({ tags }) =>
      tags.filter(([name]) => name === "p" || name === "P").map(([, pubkey]) => pubkey),
    );
    const request = await sign(await DeletionRequestFactory.forEvents(events, reason));
    await publish(request, buildPublishGroups(self, repoCoords, concerned));
  };
}

/** "version" deletes this one announcement, "repo" all that its author ever announced and signed of the repository. */
export type AnnouncementDeletion = "version" | "repo";

export function deleteRepoAnnouncementAction(
  announcement: NostrEvent,
  mode: AnnouncementDeletion,
  groups?: readonly RelayGroupId[],
  reason?: string,
): Action {
  return async ({ self, sign, publish }) => {
    refuseForeign(announcement, self, "repo announcement");
    const request =
      mode === "version"
        ? DeletionRequestFactory.forEvents([announcement], reason)
        : DeletionRequestFactory.forRepository(
            announcement,
            eventStore.getReplaceable(REPO_STATE_KIND, self, tagValue(announcement, "d")),
            reason,
          );
    // Wherever announcements are published, or the repository would still be found there.
    await publish(await sign(await request), publicationGroups(announcement, groups));
  };
}

function refuseForeign({ id, pubkey }: NostrEvent, self: string, what: string): void {
  if (pubkey !== self)
    throw new Error(`Cannot delete ${what} ${id.slice(0, 8)}: not authored by current account`);
}
