import type { NostrEvent } from "nostr-tools/pure";
import { filter, map, merge, type Observable, startWith } from "rxjs";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { isRepositoryStateEvent } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { eventStore } from "@/nostr/event-store";

/**
 * The state that each of the maintainers signed, as the event store holds them: at once, and again with each change.
 * Never makes the store look for any.
 */
export function watchStoredStates(
  identifier: string,
  maintainers: readonly string[],
): Observable<NostrEvent[]> {
  const people = new Set(maintainers);
  return merge(eventStore.insert$, eventStore.remove$).pipe(
    filter(
      (event) =>
        event.kind === REPO_STATE_KIND && people.has(event.pubkey) && tagValue(event, "d") === identifier,
    ),
    startWith(undefined),
    map(() =>
      [...people].flatMap((pubkey) => {
        const state = eventStore.getReplaceable(REPO_STATE_KIND, pubkey, identifier);
        return state && isRepositoryStateEvent(state) ? state : [];
      }),
    ),
  );
}
