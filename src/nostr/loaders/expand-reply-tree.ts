import type { NostrEvent } from "applesauce-core/helpers/event";
import { isObservable, Observable, of, type Subscription } from "rxjs";
import { workInTurn } from "@/lib/hand-back-thread";
import { normalizeRelayUrlList } from "@/lib/relay-url";

type LoadReplies = (eventId: string, relays: readonly string[]) => Observable<NostrEvent>;

/**
 * Follows replies to replies: whatever is found is asked for its own replies, once on each relay. A thread may have
 * thousands, so that even to begin and to end all that takes turns with the page.
 */
export function expandReplyTree(
  rootId: string,
  relays: readonly string[] | Observable<readonly string[]>,
  load: LoadReplies,
): Observable<NostrEvent> {
  return new Observable((subscriber) => {
    const knownRelays = new Set<string>();
    /** The relays already asked, for each event of the tree. */
    const asked = new Map<string, Set<string>>([[rootId, new Set()]]);
    const running: Subscription[] = [];

    function ask(eventId: string) {
      const alreadyAsked = asked.get(eventId) ?? new Set();
      asked.set(eventId, alreadyAsked);
      const missing = [...knownRelays].filter((relay) => !alreadyAsked.has(relay));
      if (missing.length === 0 || subscriber.closed) return;
      for (const relay of missing) alreadyAsked.add(relay);
      running.push(
        load(eventId, missing).subscribe({
          next(event) {
            subscriber.next(event);
            if (!asked.has(event.id)) workInTurn(() => ask(event.id));
          },
          error: (error) => subscriber.error(error),
        }),
      );
    }

    subscriber.add(
      (isObservable(relays) ? relays : of(relays)).subscribe({
        next(urls) {
          for (const url of normalizeRelayUrlList(urls)) knownRelays.add(url);
          for (const eventId of [...asked.keys()]) workInTurn(() => ask(eventId));
        },
        error: (error) => subscriber.error(error),
      }),
    );
    return () => {
      for (const replies of running) workInTurn(() => replies.unsubscribe());
    };
  });
}
