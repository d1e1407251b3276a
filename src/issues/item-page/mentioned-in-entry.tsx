import { MessageSquareQuote } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { itemsOf } from "@/events/items/item-events";
import { isCommentEvent } from "@/events/threads/reply-tree";
import { EmbeddedEvent, EmbeddedEventByPointer } from "@/markdown/embedded-event";

/** What mentions the item; a comment stands under what it was written about. */
function MentionedInBlock({ event }: { event: NostrEvent }) {
  const rootId = isCommentEvent(event) ? itemsOf(event)[0] : undefined;
  if (rootId === undefined) return <EmbeddedEvent event={event} />;
  return (
    <>
      <EmbeddedEventByPointer pointer={{ id: rootId }} />
      <EmbeddedEvent event={event} className="ml-6 max-sm:ml-3" />
    </>
  );
}

/** A discussion elsewhere, in the timeline of the item that it mentions. */
export function MentionedInEntry({ event }: { event: NostrEvent }) {
  return (
    <section
      aria-label="Discussion that mentions this item"
      className="rounded-lg border border-dashed border-accent/50 px-3 pt-2 pb-1.5"
    >
      <h3 className="flex items-center gap-1.5 text-sm text-muted">
        <MessageSquareQuote className="size-4 text-accent" aria-hidden />
        Mentioned in
      </h3>
      <MentionedInBlock event={event} />
    </section>
  );
}
