import type { EventFactory } from "applesauce-core/factories";
import { createReplaceableAddress, type NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { DELETION_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";
import { isDatedAhead, unixNow } from "@/lib/newest-first";

/** Asks for the deletions of these events, whoever wrote them. */
export function deletionsOf(ids: readonly string[]): Filter[] {
  return ids.length > 0 ? [{ "#e": [...ids], kinds: [DELETION_KIND] }] : [];
}

/** Relays keep what is newer than its deletion, and the event may come from a device whose clock runs ahead. */
function deletionOf(
  events: readonly NostrEvent[],
  tags: string[][],
  reason: string,
): EventFactory<typeof DELETION_KIND> {
  const time = Math.max(unixNow(), ...events.map((event) => event.created_at));
  return newTemplate(DELETION_KIND, tags, reason).created(time);
}

/** Whether a tag says where a branch or tag is. */
const isPlace = ([name = ""]: string[]) => name.startsWith("refs/");
const SIGNED_AT = "signed_at";

/** The date of the branches that somebody takes back with their repository, as the request says where these were. */
export function dateOfBranchesTakenBack(request: NostrEvent): number | undefined {
  return Number(tagValue(request, SIGNED_AT)) || undefined;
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

  /**
   * Deletes this version of an announcement and all before it. What its author signed of the branches before stays, which
   * proves to colleagues what was pushed. From a date that no clock shows yet it goes as well, or the name would be taken until
   * then: the request says in its place where the branches were, and of what date.
   */
  forRepository(
    announcement: NostrEvent,
    state: NostrEvent | undefined,
    reason = "",
  ): EventFactory<typeof DELETION_KIND> {
    const { kind, pubkey } = announcement;
    const address = createReplaceableAddress(kind, pubkey, tagValue(announcement, "d"));
    const ahead = state && isDatedAhead(state) ? state : undefined;
    const tags = [
      ["a", address],
      ["k", String(kind)],
      ...(ahead
        ? [
            ["e", ahead.id],
            ["k", String(ahead.kind)],
            [SIGNED_AT, String(ahead.created_at)],
            ...ahead.tags.filter(isPlace),
          ]
        : []),
      ["alt", `Deletion request for ${address}`],
    ];
    return deletionOf(state && !ahead ? [announcement, state] : [announcement], tags, reason);
  },
};
