import type { Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { auditTime, filter, merge, Observable, Subject, type Subscription } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { ItemEventLists } from "@/events/items/item-events";
import { keepUnchangedThreads } from "@/events/threads/unchanged-threads";
import { deletionTombstones } from "@/nostr/event-store";
import { synchronous } from "../synchronous-store";
import type { ItemDetail } from "./item-detail";
import { itemEventIndex, storedItemEvents } from "./item-event-index";
import { repositoryOfItem } from "./item-repository";

const CHANGES_GATHERED_MS = 50;

interface ReadNow {
  root?: NostrEvent;
}

/** The newest reading of each item: the page begins anew when it learns that the repository has other people. */
const readNow = new Map<string, ReadNow>();

/**
 * One item as its page shows it: at once as far as the store holds it, and again with what changes. A thread may be
 * loading, with thousands of events, so changes are gathered. What `build` reads through `related` is what is watched;
 * besides, it is given the repository whose people judge the item.
 */
export function watchItem<Detail extends ItemDetail>(
  id: string,
  kinds: readonly number[],
  open: RepositoryView,
  build: (
    root: NostrEvent,
    related: (itemId: string) => ItemEventLists,
    repository: RepositoryView | undefined,
  ) => Detail,
): Model<Detail | undefined> {
  return (anyStore) =>
    new Observable((subscriber) => {
      const store = synchronous(anyStore);
      const watched = new Set<string>();
      let root = readNow.get(id)?.root;
      const reading: ReadNow = {};
      let latest: Detail | undefined;
      let repository: RepositoryView | undefined;
      let repositoryChanges: Subscription | undefined;
      const repositoryChanged$ = new Subject<void>();

      function findRepository(item: NostrEvent) {
        repositoryChanges ??= repositoryOfItem(store, item, open).subscribe((found) => {
          repository = found;
          if (repositoryChanges) repositoryChanged$.next();
        });
        subscriber.add(repositoryChanges);
      }

      function update() {
        const held = store.getEvent(id);
        // What its author deletes while somebody reads it stays on the page, as deleted.
        const deletion = !held && root && deletionTombstones.deletionOf(root);
        if (!deletion) root = held && kinds.includes(held.kind) ? held : undefined;
        const related = (itemId: string) => {
          watched.add(itemId);
          const events = storedItemEvents(store, [itemId]);
          return deletion ? { ...events, essentials: [...events.essentials, deletion] } : events;
        };
        if (root) {
          reading.root = root;
          findRepository(root);
        }
        const next = root && build(root, related, repository);
        latest = next && {
          ...next,
          timelineNodes: keepUnchangedThreads(latest?.timelineNodes ?? [], next.timelineNodes),
        };
        subscriber.next(latest);
      }

      const rootChanges$ = merge(store.insert$, store.remove$).pipe(filter((event) => event.id === id));
      const relatedChanges$ = itemEventIndex(store).changed$.pipe(filter((itemId) => watched.has(itemId)));
      subscriber.add(
        merge(rootChanges$, relatedChanges$, repositoryChanged$)
          .pipe(auditTime(CHANGES_GATHERED_MS))
          .subscribe(update),
      );
      readNow.set(id, reading);
      subscriber.add(() => readNow.get(id) === reading && readNow.delete(id)); // the next one may have begun
      update();
    });
}
