/*
 * Builds the action that signs a deletion request for a repository announcement and hands it over
 * for publishing.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { tagValue } from "@/events/tag-values";
import type { Action } from "@/identity/accounts/action-runner";
import { buildPublishGroups, publishItemEvent } from "@/nostr/outbox/publish-item-event";

/** "version" deletes this one announcement, "repo" all that its author ever published for the repository. */
export type AnnouncementDeletion = "version" | "repo";

export function deleteRepoAnnouncementAction(
  announcement: NostrEvent,
  mode: AnnouncementDeletion,
  repoCoords?: readonly string[],
  reason?: string,
): Action {
  return async ({ self, sign }) => {
    const { id, kind, pubkey } = announcement;
    // Comes before the request is built, so for somebody else's announcement the action rejects
    // with nothing signed or sent.
    if (pubkey !== self)
      throw new Error(`Cannot delete repo announcement ${id.slice(0, 8)}: not authored by current account`);
    // "version" points at this one event, "repo" at the address that all versions share: kind
    // 30617, author ab12 and d tag "tools" give "30617:ab12:tools". Without a d tag the last part
    // is empty.
    const request =
      mode === "version"
        ? DeletionRequestFactory.forEvents([announcement], reason)
        : DeletionRequestFactory.forAddressable(
            `${kind}:${pubkey}:${tagValue(announcement, "d") ?? ""}`,
            kind,
            reason,
          );
    publishItemEvent(await sign(await request), [...buildPublishGroups(self, repoCoords), "git-index"]);
  };
}
