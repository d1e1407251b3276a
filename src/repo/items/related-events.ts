import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  LABEL_KIND,
  LEGACY_REPLY_KINDS,
  PATCH_KIND,
  PR_UPDATE_KIND,
  STATUS_KIND_SET,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { compareEventsByTime } from "@/lib/newest-first";
import { itemEventsOf } from "./item-events";

/** What the event store holds about some items, by what it does for them; each list newest first. */
export interface RelatedEvents {
  /** Statuses, labels and new titles. */
  readonly essentials: NostrEvent[];
  readonly comments: NostrEvent[];
  readonly zaps: NostrEvent[];
  readonly coverNotes: NostrEvent[];
  readonly prUpdateEvents: NostrEvent[];
  readonly patches: NostrEvent[];
}

export function relatedEvents(store: IEventStore, itemIds: Iterable<string>): RelatedEvents {
  const index = itemEventsOf(store);
  const related: RelatedEvents = {
    essentials: [],
    comments: [],
    zaps: [],
    coverNotes: [],
    prUpdateEvents: [],
    patches: [],
  };
  const events = new Set(Array.from(itemIds).flatMap((id) => [...index.of(id)])); // one event may name several items
  for (const event of events) listFor(event, related)?.push(event);
  // Of two statuses of the same second the one met first counts: that must not depend on which arrived first.
  for (const list of Object.values(related))
    list.sort((a: NostrEvent, b: NostrEvent) => compareEventsByTime(b, a));
  return related;
}

function listFor({ kind }: NostrEvent, related: RelatedEvents): NostrEvent[] | undefined {
  if (kind === LABEL_KIND || STATUS_KIND_SET.has(kind)) return related.essentials;
  if (kind === COMMENT_KIND || LEGACY_REPLY_KINDS.includes(kind)) return related.comments;
  if (kind === ZAP_RECEIPT_KIND) return related.zaps;
  if (kind === COVER_NOTE_KIND) return related.coverNotes;
  if (kind === PR_UPDATE_KIND) return related.prUpdateEvents;
  return kind === PATCH_KIND ? related.patches : undefined;
}
