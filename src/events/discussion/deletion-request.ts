import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { DELETION_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";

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
    return newTemplate(DELETION_KIND, [...tags, ["alt", `Deletion request for ${what}`]], reason);
  },

  /** Deletes every version of an addressable event, up to now. */
  forAddressable(coordinate: string, kind: number, reason = ""): EventFactory<typeof DELETION_KIND> {
    const tags = [
      ["a", coordinate],
      ["k", String(kind)],
      ["alt", `Deletion request for ${coordinate}`],
    ];
    return newTemplate(DELETION_KIND, tags, reason);
  },
};
