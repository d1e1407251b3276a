import type { EventFactory } from "applesauce-core/factories";
import { createReplaceableAddress, type NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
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

  /** Deletes this version of an announcement and all before it. */
  forRepository(announcement: NostrEvent, reason = ""): EventFactory<typeof DELETION_KIND> {
    const { pubkey } = announcement;
    const address = { kind: REPO_ANNOUNCEMENT_KIND, pubkey, identifier: tagValue(announcement, "d") };
    return deletionOf([announcement], addressTags(address), reason);
  },

  /**
   * Deletes what somebody signed of a repository's branches. From a date that no clock shows yet, the name could not be
   * used again before that time: then this one state goes by itself, and those before it, which some devices still have.
   */
  forBranches(
    { pubkey, tags }: NostrEvent,
    state: NostrEvent | undefined,
    reason = "",
  ): EventFactory<typeof DELETION_KIND>[] {
    const isAhead = state !== undefined && isDatedAhead(state);
    const address = { kind: REPO_STATE_KIND, pubkey, identifier: tagValue({ tags }, "d") };
    return [
      deletionOf(state && !isAhead ? [state] : [], addressTags(address), reason),
      ...(isAhead ? [DeletionRequestFactory.forEvents([state], reason)] : []),
    ];
  },
};

function addressTags(at: { kind: number; pubkey: string; identifier: string | undefined }): string[][] {
  const address = createReplaceableAddress(at.kind, at.pubkey, at.identifier);
  return [
    ["a", address],
    ["k", String(at.kind)],
    ["alt", `Deletion request for ${address}`],
  ];
}
