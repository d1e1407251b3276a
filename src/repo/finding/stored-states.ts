import type { NostrEvent } from "nostr-tools/pure";
import { filter, lastValueFrom, map, merge, type Observable, startWith } from "rxjs";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { isRepositoryStateEvent } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { isDoneWithin } from "@/lib/done-within";
import { PAGE_GOES_FIRST_MS, pageDrawn } from "@/lib/page-drawn";
import { eventStore } from "@/nostr/event-store";
import { loadCachedEvents } from "@/nostr/subscriptions/read-from-relays";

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

/**
 * Brings the device's states into the store, and is done when it is time to ask relays for newer ones. Each of them sends
 * the whole state, a hundred kilobytes for a large repository: where there is one to show, the page is drawn before.
 */
export async function storedStatesShown(identifier: string, maintainers: readonly string[]): Promise<void> {
  if (maintainers.length === 0) return;
  const states = { kinds: [REPO_STATE_KIND], authors: [...maintainers], "#d": [identifier] };
  const show = async () => {
    await lastValueFrom(loadCachedEvents([states], eventStore), { defaultValue: undefined });
    const isKnown = maintainers.some((pubkey) =>
      eventStore.hasReplaceable(REPO_STATE_KIND, pubkey, identifier),
    );
    if (isKnown) await pageDrawn();
  };
  await isDoneWithin(PAGE_GOES_FIRST_MS, show());
}
