import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { Subject } from "rxjs";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  LABEL_KIND,
  LEGACY_REPLY_KINDS,
  PATCH_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  STATUS_KINDS,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";

/** The tag that names the item, by kind. A comment names what it answers in "e", and the item in "E". */
const ITEM_TAGS: ReadonlyMap<number, "e" | "E"> = new Map([
  ...[COMMENT_KIND, PR_UPDATE_KIND].map((kind) => [kind, "E"] as const),
  ...[
    ...STATUS_KINDS,
    LABEL_KIND,
    COVER_NOTE_KIND,
    ...LEGACY_REPLY_KINDS,
    REACTION_KIND,
    ZAP_RECEIPT_KIND,
    PATCH_KIND, // the later ones of a series name those before them
  ].map((kind) => [kind, "e"] as const),
]);

/**
 * Everything the event store holds about issues, patches and pull requests, by the item's id; reactions and zaps also
 * by that of a comment. The store itself goes through all its events for each id that it is asked about for the first
 * time.
 */
export class ItemEvents {
  readonly #byItem = new Map<string, Set<NostrEvent>>();
  readonly #changed$ = new Subject<string>();
  /** The id of each item about which something was added or taken away. */
  readonly changed$ = this.#changed$.asObservable();

  constructor(store: IEventStore) {
    for (const event of store.getByFilters({ kinds: [...ITEM_TAGS.keys()] })) this.#add(event);
    store.insert$.subscribe((event) => this.#add(event));
    store.remove$.subscribe((event) => this.#remove(event));
  }

  of(itemId: string): Iterable<NostrEvent> {
    return this.#byItem.get(itemId) ?? [];
  }

  #add(event: NostrEvent): void {
    for (const id of itemIdsIn(event)) {
      const known = this.#byItem.get(id);
      if (known) known.add(event);
      else this.#byItem.set(id, new Set([event]));
      this.#changed$.next(id);
    }
  }

  #remove(event: NostrEvent): void {
    for (const id of itemIdsIn(event)) {
      const known = this.#byItem.get(id);
      if (!known?.delete(event)) continue;
      if (known.size === 0) this.#byItem.delete(id);
      this.#changed$.next(id);
    }
  }
}

function itemIdsIn({ kind, tags }: NostrEvent): Set<string> {
  const name = ITEM_TAGS.get(kind);
  const ids = new Set<string>();
  if (name) for (const tag of tags) if (tag[0] === name && tag[1]) ids.add(tag[1]);
  return ids;
}

const itemEvents = new WeakMap<IEventStore, ItemEvents>();

export function itemEventsOf(store: IEventStore): ItemEvents {
  const known = itemEvents.get(store) ?? new ItemEvents(store);
  itemEvents.set(store, known);
  return known;
}
