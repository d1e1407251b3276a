import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { judgeOf } from "@/events/authority/who-may-change-items";
import type { ItemEventLists } from "@/events/items/item-events";
import { getCoverNotes, type ItemSummary, summarizeItem } from "@/events/threads/current-item-state";
import {
  buildItemTimeline,
  type ItemTimelineEntry,
  type TimelineRevision,
} from "@/events/threads/item-timeline";

/** An issue, patch or pull request with all that its own page tells of it. */
export interface ItemDetail<Revision extends TimelineRevision = TimelineRevision> extends ItemSummary {
  /** Newest first. */
  readonly comments: readonly NostrEvent[];
  /** Newest first: the first one holds, the others are what it said before. */
  readonly coverNotes: readonly NostrEvent[];
  /** Whose people judge the item; undefined until it is known, when only the item's author counts. */
  readonly repository: RepositoryView | undefined;
  /** What happened, oldest first. A thread in which nothing changed stays the same object. */
  readonly timelineNodes: readonly ItemTimelineEntry<Revision>[];
}

export function buildItemDetail<Revision extends TimelineRevision>(
  root: NostrEvent,
  events: ItemEventLists,
  repository: RepositoryView | undefined,
  revisions: readonly Revision[] = [],
): ItemDetail<Revision> {
  const { comments, zaps, coverNotes, prUpdateEvents } = events;
  // Of what others changed nothing can be said before it is known who may.
  const essentials = events.essentials.filter(({ pubkey }) => repository || pubkey === root.pubkey);
  const judge = judgeOf(repository);
  return {
    ...summarizeItem(root, essentials, comments, zaps, judge, prUpdateEvents),
    repository,
    commentCount: comments.length,
    comments,
    coverNotes: getCoverNotes(root, coverNotes, judge),
    timelineNodes: buildItemTimeline({
      ...events,
      essentials,
      revisions,
      rootEvent: root,
      judge,
    }),
  };
}
