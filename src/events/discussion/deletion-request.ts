import type { EventFactory } from "applesauce-core/factories";
import { createReplaceableAddress, type NostrEvent } from "applesauce-core/helpers/event";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";
import { unixNow } from "@/lib/newest-first";

/** Relays keep what is newer than its deletion, and the event may come from a device whose clock runs ahead. */
function deletionOf(
  events: readonly NostrEvent[],
  tags: string[][],
  reason: string,
): EventFactory<typeof DELETION_KIND> {
  const time = Math.max(unixNow(), ...events.map((event) => event.created_at));
  return newTemplate(DELETION_KIND, tags, reason).created(time);
}

export const DeletionRequestFactory = {
  forEvents(events: readonly NostrEvent[], reason = ""): EventFactory<typeof DELETION_KIND> {
    const kinds = new Set<number>();
    const tags = events.flatMap(({ id, kind }) => {
      const isNew = !kinds.has(kind);
      kinds.add(kind);
      return isNew
        ? [
            ["e", id],
            ["k", String(kind)],
          ]
        : [["e", id]];
    });
    const [first] = events;
    const what = first && events.length === 1 ? `event ${first.id.slice(0, 8)}…` : `${events.length} events`;
    return deletionOf(events, [...tags, ["alt", `Deletion request for ${what}`]], reason);
  },

  /** Deletes this version of an announcement and all before it, and what its author signed of the branches. */
  forRepository(
    announcement: NostrEvent,
    state: NostrEvent | undefined,
    reason = "",
  ): EventFactory<typeof DELETION_KIND> {
    const addressOf = (kind: number) =>
      createReplaceableAddress(kind, announcement.pubkey, tagValue(announcement, "d"));
    const tags = [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND].flatMap((kind) => [
      ["a", addressOf(kind)],
      ["k", String(kind)],
    ]);
    tags.push(["alt", `Deletion request for ${addressOf(REPO_ANNOUNCEMENT_KIND)}`]);
    return deletionOf(state ? [announcement, state] : [announcement], tags, reason);
  },
};
