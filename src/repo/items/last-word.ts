import { servedTime } from "@/device/served-time";
import { ITEM_EVENT_KINDS, itemsOf } from "@/events/items/item-events";
import { isDatedAhead, unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { askRelays } from "@/nostr/read-before-write/ask-relays";

const NEWEST = 50;
const LONGEST_READING_MS = 3000;

/**
 * When the roles of these people can end: now, but not before the last thing that they did. Their clocks may run ahead of
 * this one, and what they did would count no more.
 */
export async function timeAfterLastWordOf(
  people: readonly string[],
  relays: readonly string[],
): Promise<number> {
  if (people.length === 0) return unixNow();
  const filter = { kinds: [...ITEM_EVENT_KINDS.keys()], authors: [...people] };
  const reading = askRelays(relays, [{ ...filter, limit: NEWEST }], {
    deadline: Date.now() + LONGEST_READING_MS,
    retryCount: 0,
    isEnough: (toldBy) => toldBy.size === relays.length,
  });
  const [{ events }, served = 0] = await Promise.all([reading, servedTime()]);
  const now = Math.max(unixNow(), served); // to a slow clock, all that others did lately lies ahead
  return [...events, ...eventStore.getByFilters(filter)]
    .flatMap((event) => [event, ...itemsOf(event).flatMap((id) => eventStore.getEvent(id) ?? [])]) // none counts before its item
    .filter((event) => !isDatedAhead(event, now))
    .reduce((latest, { created_at }) => Math.max(latest, created_at + 1), unixNow());
}
