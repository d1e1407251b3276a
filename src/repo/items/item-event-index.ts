import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { Subject, skip } from "rxjs";
import { ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { ITEM_EVENT_KINDS, type ItemEventLists, itemsOf, listItemEvents } from "@/events/items/item-events";
import { walletServicesRead$, zapStanding } from "@/identity/wallet/zap-standing";
import { compareEventsByTime } from "@/lib/newest-first";

const isListed = ({ kind }: NostrEvent) => ITEM_EVENT_KINDS.get(kind)?.list !== undefined;

/**
 * Everything the event store holds about issues, patches and pull requests, by the item's id; reactions and zaps also
 * by that of a comment. The store itself goes through all its events for each id that it is asked about for the first
 * time.
 */
class ItemEventIndex {
  readonly #byItem = new Map<string, Set<NostrEvent>>();
  readonly #changed$ = new Subject<string>();
  /** The id of each item about which something was added or taken away, or of which a zap may count by now. */
  readonly changed$ = this.#changed$.asObservable();

  constructor(store: IEventStore) {
    for (const event of store.getByFilters({ kinds: [...ITEM_EVENT_KINDS.keys()] })) this.#add(event);
    store.insert$.subscribe((event) => this.#add(event));
    store.remove$.subscribe((event) => this.#remove(event));
    walletServicesRead$.pipe(skip(1)).subscribe(() => {
      const receipts = store.getByFilters({ kinds: [ZAP_RECEIPT_KIND] });
      for (const id of new Set(Array.from(receipts).flatMap(itemsOf))) this.#changed$.next(id);
    });
  }

  of(itemId: string): Iterable<NostrEvent> {
    return this.#byItem.get(itemId) ?? [];
  }

  #add(event: NostrEvent): void {
    if (!isListed(event)) return;
    for (const id of itemsOf(event)) {
      const known = this.#byItem.get(id);
      if (known) known.add(event);
      else this.#byItem.set(id, new Set([event]));
      this.#changed$.next(id);
    }
  }

  #remove(event: NostrEvent): void {
    if (!isListed(event)) return;
    for (const id of itemsOf(event)) {
      const known = this.#byItem.get(id);
      if (!known?.delete(event)) continue;
      if (known.size === 0) this.#byItem.delete(id);
      this.#changed$.next(id);
    }
  }
}

const indexes = new WeakMap<IEventStore, ItemEventIndex>();

export function itemEventIndex(store: IEventStore): ItemEventIndex {
  const known = indexes.get(store) ?? new ItemEventIndex(store);
  indexes.set(store, known);
  return known;
}

/** What the event store holds about some items, each list newest first. Of zaps, only those that count. */
export function storedItemEvents(store: IEventStore, itemIds: Iterable<string>): ItemEventLists {
  const index = itemEventIndex(store);
  const events = new Set(Array.from(itemIds).flatMap((id) => [...index.of(id)])); // one event may name several items
  const lists = listItemEvents([...events].sort((a, b) => compareEventsByTime(b, a)));
  const counts = (receipt: NostrEvent) =>
    itemsOf(receipt).some((id) => {
      const zapped = store.getEvent(id);
      return zapped && zapStanding(receipt, zapped) === "confirmed";
    });
  return { ...lists, zaps: lists.zaps.filter(counts) };
}
