import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { getCoverNotes, type ItemSummary, summarizeItem } from "@/events/threads/current-item-state";
import {
  buildItemTimeline,
  type ItemTimelineEntry,
  type ItemTimelineInput,
  type TimelineRevision,
} from "@/events/threads/item-timeline";
import { unique } from "@/lib/sets";
import type { RelatedEvents } from "./related-events";

/** An issue, patch or pull request with all that its own page tells of it. */
export interface ItemDetail<Revision extends TimelineRevision = TimelineRevision> extends ItemSummary {
  /** Newest first. */
  readonly comments: readonly NostrEvent[];
  /** Newest first: the first one holds, the others are what it said before. */
  readonly coverNotes: readonly NostrEvent[];
  /** Its author first. */
  readonly participants: readonly string[];
  /** What happened, oldest first. A thread in which nothing changed stays the same object. */
  readonly timelineNodes: readonly ItemTimelineEntry<Revision>[];
}

/** Whose word counts for the items of a repository, and whether others may hear of them. */
export type ItemRepository = Pick<
  RepositoryView,
  "confirmedMembers" | "confirmedMaintainers" | "roleHistory" | "isPrivate"
>;

type Versions<Revision extends TimelineRevision> = Pick<
  ItemTimelineInput<Revision>,
  "itemType" | "revisions" | "revisionRootIds"
>;

export function buildItemDetail<Revision extends TimelineRevision>(
  root: NostrEvent,
  { essentials, comments, zaps, coverNotes, prUpdateEvents }: RelatedEvents,
  { confirmedMembers, roleHistory }: ItemRepository,
  versions: Versions<Revision>,
): ItemDetail<Revision> {
  const members = new Set(confirmedMembers);
  const summary = summarizeItem(root, essentials, comments, zaps, members, { roleHistory, prUpdateEvents });
  const { authorisedUsers } = summary;
  const participants = unique([root.pubkey, ...comments.map(({ pubkey }) => pubkey)]);
  return {
    ...summary,
    commentCount: comments.length,
    participantCount: participants.length,
    participants,
    comments,
    coverNotes: getCoverNotes(root, coverNotes, authorisedUsers, roleHistory),
    timelineNodes: buildItemTimeline({
      ...versions,
      rootEvent: root,
      comments,
      essentials,
      zaps,
      authorisedUsers,
      roleHistory,
    }),
  };
}
