import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { distinctUntilChanged, filter, map, startWith } from "rxjs";
import { calmly } from "@/lib/calmly";
import { compareEventsByTime } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { itemEventIndex } from "./item-event-index";

const NO_EVENTS: readonly NostrEvent[] = [];

/**
 * The reactions to an item or comment, or its zaps: those of the kind that the store holds, oldest first. A burst of
 * them is one change.
 */
export function useEventsAbout(eventId: string, kind: number): readonly NostrEvent[] {
  const events = use$(() => {
    const known = itemEventIndex(eventStore);
    return known.changed$.pipe(
      filter((id) => id === eventId),
      startWith(eventId),
      calmly(50),
      map((id) =>
        Array.from(known.of(id))
          .filter((event) => event.kind === kind)
          .sort(compareEventsByTime),
      ),
      distinctUntilChanged((a, b) => a.length === b.length && a.every((event, index) => event === b[index])),
    );
  }, [eventId, kind]);
  return events ?? NO_EVENTS;
}
