/*
 * Draws an item's history as one list in which its own entries and mentions from elsewhere are
 * merged by time. The merged entries go through key making and then through a switch that picks a
 * component by type, but only as many as the growing count allows. Comments below get their shared
 * context from the provider around the list. While the discussion isn't fully told, a notice says
 * so, in place of the empty text or under the list.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { type ReactNode, useMemo } from "react";
import {
  CommentThreadContext,
  type CommentThreadContextValue,
} from "@/conversation/comments/comment-thread-context";
import { CommentTree } from "@/conversation/comments/comment-tree";
import {
  LabelChangeItem,
  StatusChangeItem,
  TitleChangeItem,
  ZapReceiptItem,
} from "@/conversation/timeline/change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import type { ItemTimelineEntry, TimelineRevision } from "@/events/threads/item-timeline";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import type { ItemDetail } from "@/repo/items/item-detail";
import { useGrowingCount } from "@/ui/use-growing-count";
import { type MentionEntry, mergeMentions } from "./item-facts";
import { MentionedInEntry } from "./mentioned-in-entry";
import { UnreadDiscussion } from "./unread-discussion";
import { isUntold } from "./use-discussion-reading";

const ENTRIES_AT_A_TIME = { first: 5, step: 10 };

interface ItemTimelineProps<Revision extends TimelineRevision> {
  item: ItemDetail<Revision>;
  /**
   * Undefined counts as no mentions, so the item's own entries are drawn without waiting for them.
   */
  mentions: readonly NostrEvent[] | undefined;
  variant: "issue" | "pr";
  repoCoords: readonly RepoCoordinate[];
  /** What the comments are told. */
  thread: CommentThreadContextValue;
  reading: Reading;
  /** Stands there until something has happened. */
  emptyText: string;
  /** Draws a version of a pull request or patch; nothing where it shows elsewhere. */
  renderRevision?: (revision: Revision) => ReactNode;
}

/** All that happened to an item and was said about it, oldest first. */
export function ItemTimeline<Revision extends TimelineRevision = never>({
  item,
  mentions,
  variant,
  repoCoords,
  thread,
  reading,
  emptyText,
  renderRevision,
}: ItemTimelineProps<Revision>) {
  const { id, timelineNodes } = item;
  // The fallback array is made inside the callback: as a dependency, a new one at each render
  // would defeat the memo.
  const entries = useMemo(() => mergeMentions(timelineNodes, mentions ?? []), [timelineNodes, mentions]);
  // Made from all entries and not just the drawn ones. Both arrays share their indexes, and
  // `slice(0, drawn)` starts at 0, so `keys[index]` belongs to the entry at hand.
  const keys = useMemo(() => keysOf(entries), [entries]);
  const drawn = useGrowingCount(entries.length, id, ENTRIES_AT_A_TIME);
  // This return has to stay below the hooks, which React needs to run in the same order at each
  // render.
  if (entries.length === 0)
    return (
      <div className="rounded-lg border border-dashed px-4 py-8 text-center text-muted">
        {isUntold(reading) ? <UnreadDiscussion reading={reading} isEmpty /> : emptyText}
      </div>
    );

  function draw(entry: ItemTimelineEntry<Revision> | MentionEntry): ReactNode {
    switch (entry.type) {
      case "mention":
        return <MentionedInEntry event={entry.event} />;
      case "revision":
        // Gives undefined when no `renderRevision` was passed, and the list then skips the entry.
        return renderRevision?.(entry.revision);
      case "rename":
        return <TitleChangeItem {...entry} repoCoords={repoCoords} />;
      case "status":
        return <StatusChangeItem {...entry} variant={variant} repoCoords={repoCoords} />;
      case "label":
        return <LabelChangeItem {...entry} repoCoords={repoCoords} />;
      case "zap":
        return <ZapReceiptItem {...entry} />;
      case "thread":
        return <CommentTree node={entry.node} />;
    }
  }
  return (
    <CommentThreadContext value={thread}>
      <ol aria-label="Timeline" className="space-y-4">
        {entries.slice(0, drawn).map((entry, index) => {
          // Called as a plain function and not used as a component, so that an empty result can be
          // seen before a list item is made for it.
          const drawing = draw(entry);
          // Without this check a skipped version would leave an empty list item with its spacing.
          return drawing && <li key={keys[index]}>{drawing}</li>;
        })}
      </ol>
      {isUntold(reading) && <UnreadDiscussion reading={reading} isEmpty={false} />}
    </CommentThreadContext>
  );
}

/** One event may give both a label and a title, and two versions may come in one second. */
function keysOf(entries: readonly (ItemTimelineEntry | MentionEntry)[]): string[] {
  // Versions are numbered by their place among versions: a version, a label and a version give
  // "revision 1", "label" with its event id, and "revision 2".
  let revisions = 0;
  return entries.map((entry) => {
    if (entry.type === "revision") return `revision ${++revisions}`;
    // A thread keeps its event on the node, the other types directly on the entry.
    return `${entry.type} ${entry.type === "thread" ? entry.node.event.id : entry.event.id}`;
  });
}
