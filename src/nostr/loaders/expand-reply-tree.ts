import type { NostrEvent } from "applesauce-core/helpers/event";
import { isObservable, Observable, of } from "rxjs";
import { normalizeRelayUrlList } from "@/lib/relay-url";

export type LoadReplies = (eventId: string, relays: readonly string[]) => Observable<NostrEvent | "EOSE">;

/** Follows replies to replies: whatever is found is asked for its own replies, once on each relay. */
export function expandReplyTree(
  rootId: string,
  relays: readonly string[] | Observable<readonly string[]>,
  load: LoadReplies,
): Observable<NostrEvent | "EOSE"> {
  return new Observable((subscriber) => {
    const knownRelays = new Set<string>();
    /** The relays already asked, for each event of the tree. */
    const asked = new Map<string, Set<string>>([[rootId, new Set()]]);

    function ask(eventId: string, relays: Iterable<string>) {
      const alreadyAsked = asked.get(eventId) ?? new Set();
      asked.set(eventId, alreadyAsked);
      const missing = [...relays].filter((relay) => !alreadyAsked.has(relay));
      if (missing.length === 0) return;
      for (const relay of missing) alreadyAsked.add(relay);
      subscriber.add(
        load(eventId, missing).subscribe({
          next(item) {
            subscriber.next(item);
            if (item !== "EOSE" && !asked.has(item.id)) ask(item.id, knownRelays);
          },
          error: (error) => subscriber.error(error),
        }),
      );
    }

    subscriber.add(
      (isObservable(relays) ? relays : of(relays)).subscribe({
        next(urls) {
          for (const url of normalizeRelayUrlList(urls)) knownRelays.add(url);
          for (const eventId of [...asked.keys()]) ask(eventId, knownRelays);
        },
        error: (error) => subscriber.error(error),
      }),
    );
  });
}
