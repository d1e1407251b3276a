import type { NostrEvent } from "nostr-tools/pure";
import {
  defer,
  distinctUntilChanged,
  filter,
  map,
  merge,
  mergeMap,
  type Observable,
  shareReplay,
} from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { loadItemActivity, subscribeReplyTree } from "@/nostr/loaders/item-loaders";
import { activityRelays, furtherThreadRelays, type ItemRelays } from "./thread-relays";

/** Who wrote the item, as soon as the store holds it. */
function authorOf(itemId: string): Observable<string> {
  return eventStore.timeline({ ids: [itemId] }).pipe(
    mergeMap((events) => events.map(({ pubkey }) => pubkey)),
    distinctUntilChanged(),
  );
}

/**
 * Brings all that is said about an item into the event store, for as long as it is followed: what changes the item, and
 * the answers to answers, wherever people may have published them. Relays may join while it runs; none is asked twice.
 */
export function followItemThread(
  itemId: string,
  relays: ItemRelays,
  searchesFurther$: Observable<boolean>,
): Observable<NostrEvent> {
  return defer(() => {
    const asked = new Set<string>();
    const activityRelays$ = activityRelays(relays, authorOf(itemId)).pipe(
      shareReplay({ bufferSize: 1, refCount: true }),
    );
    const activity$ = activityRelays$.pipe(
      map((urls) => uniqueWebSocketRelayUrls(urls).filter((url) => !asked.has(url))),
      filter((joining) => joining.length > 0),
      mergeMap((joining) => {
        for (const url of joining) asked.add(url);
        return loadItemActivity(itemId, joining);
      }),
    );
    const threadRelays$ = merge(activityRelays$, furtherThreadRelays(relays, searchesFurther$));
    return merge(subscribeReplyTree(itemId, threadRelays$), activity$);
  });
}
