import type { Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { auditTime, filter, merge, Observable } from "rxjs";
import { keepUnchangedThreads } from "@/events/threads/unchanged-threads";
import { deletionTombstones } from "@/nostr/event-store";
import { synchronous } from "../synchronous-store";
import type { ItemDetail } from "./item-detail";
import { itemEventsOf } from "./item-events";
import { type RelatedEvents, relatedEvents } from "./related-events";

const CHANGES_GATHERED_MS = 50;

/**
 * One item as its page shows it: at once as far as the store holds it, and again with what changes. A thread may be
 * loading, with thousands of events, so changes are gathered. What `build` reads through `related` is what is watched.
 */
export function watchItem<Detail extends ItemDetail>(
  id: string,
  kinds: readonly number[],
  build: (root: NostrEvent, related: (itemId: string) => RelatedEvents) => Detail,
): Model<Detail | undefined> {
  return (anyStore) =>
    new Observable((subscriber) => {
      const store = synchronous(anyStore);
      const watched = new Set<string>();
      let root: NostrEvent | undefined;
      let latest: Detail | undefined;

      function update() {
        const held = store.getEvent(id);
        // What its author deletes while somebody reads it stays on the page, as deleted.
        const deletion = !held && root && deletionTombstones.deletionOf(root);
        if (!deletion) root = held && kinds.includes(held.kind) ? held : undefined;
        const related = (itemId: string) => {
          watched.add(itemId);
          const events = relatedEvents(store, [itemId]);
          return deletion ? { ...events, essentials: [...events.essentials, deletion] } : events;
        };
        const next = root && build(root, related);
        latest = next && {
          ...next,
          timelineNodes: keepUnchangedThreads(latest?.timelineNodes ?? [], next.timelineNodes),
        };
        subscriber.next(latest);
      }

      const rootChanges$ = merge(store.insert$, store.remove$).pipe(filter((event) => event.id === id));
      const relatedChanges$ = itemEventsOf(store).changed$.pipe(filter((itemId) => watched.has(itemId)));
      subscriber.add(
        merge(rootChanges$, relatedChanges$).pipe(auditTime(CHANGES_GATHERED_MS)).subscribe(update),
      );
      update();
    });
}
