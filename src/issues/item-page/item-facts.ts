import type { NostrEvent } from "nostr-tools/pure";
import { rightsIn } from "@/events/authority/rights";
import { judgeOf } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { tagValues } from "@/events/tag-values";
import type { ItemTimelineEntry, TimelineRevision } from "@/events/threads/item-timeline";
import { unixNow } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import type { ItemDetail } from "@/repo/items/item-detail";

/** What somebody may do on the page of an item. */
export interface ItemRights {
  /** Their changes count. */
  readonly isAuthorised: boolean;
  readonly canSetStatus: boolean;
  /** Offered to who maintains the code alone. Said by its author with another client, it counts as well. */
  readonly canSayMerged: boolean;
  /** With titles, labels and cover notes. The relays of private repositories take none. */
  readonly canAnnotate: boolean;
}

/** What would count if they said it now is what they may say. */
export function itemRights(
  { event, status, repository }: Pick<ItemDetail, "event" | "status" | "repository">,
  visitor: string | undefined,
): ItemRights {
  const isAuthorised =
    visitor !== undefined && judgeOf(repository)({ pubkey: visitor, created_at: unixNow() }, event);
  const canSetStatus = isAuthorised && status !== "deleted";
  return {
    isAuthorised,
    canSetStatus,
    canSayMerged: rightsIn(repository, visitor).merge,
    canAnnotate: canSetStatus && !repository?.isPrivate,
  };
}

/** Where everything that is done to an item goes: to all copies of its repository, not just to those it was sent to. */
export function itemDestinations({
  repoCoords,
  repository,
}: Pick<ItemDetail, "repoCoords" | "repository">): readonly RepoCoordinate[] {
  const { confirmedMemberCoordinates = [] } = repository ?? {};
  return confirmedMemberCoordinates.length > 0 ? confirmedMemberCoordinates : repoCoords;
}

/** Whom people most likely mean when they mention somebody here. */
export function peopleNearItem({
  pubkey,
  participants,
  repository,
}: Pick<ItemDetail, "pubkey" | "participants" | "repository">): string[] {
  return unique([pubkey, ...participants, ...(repository?.confirmedMembers ?? [])]);
}

/** A discussion elsewhere that mentions the item. */
export interface MentionEntry {
  readonly type: "mention";
  readonly ts: number;
  readonly event: NostrEvent;
}

/** The item's own timeline and the mentions of it, oldest first; in the same second the item's own come first. */
export function mergeMentions<Revision extends TimelineRevision>(
  entries: readonly ItemTimelineEntry<Revision>[],
  mentions: readonly NostrEvent[],
): (ItemTimelineEntry<Revision> | MentionEntry)[] {
  const mentionEntries = mentions.map(
    (event): MentionEntry => ({ type: "mention", ts: event.created_at, event }),
  );
  return [...entries, ...mentionEntries].sort((a, b) => a.ts - b.ts);
}

/** The event that gave an item a label, and all labels that it gave. */
export interface LabelOrigin {
  readonly event: NostrEvent;
  readonly eventLabels: readonly string[];
}

/**
 * Where each label comes from that can be taken back: the oldest event that counts. Labels that the item was written
 * with stay.
 */
export function labelEventMap({
  event: root,
  timelineNodes,
}: Pick<ItemDetail, "event" | "timelineNodes">): ReadonlyMap<string, LabelOrigin> {
  const own = new Set(tagValues(root, "t"));
  const origins = new Map<string, LabelOrigin>();
  for (const entry of timelineNodes) {
    if (entry.type !== "label" || !entry.authorised) continue;
    for (const label of entry.labels) {
      if (!own.has(label) && !origins.has(label))
        origins.set(label, { event: entry.event, eventLabels: entry.labels });
    }
  }
  return origins;
}
