import type { NostrEvent } from "applesauce-core/helpers/event";
import { isPrivateEvent, isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting } from "@/device/settings";
import { filtersOfAddressed } from "@/events/items/addressed-events";
import { without } from "@/lib/sets";
import { outboxStore } from "@/nostr/outbox/outbox";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { askRelays } from "@/nostr/read-before-write/ask-relays";

/** Relays give no more for one question. */
const MOST_BROUGHT = 500;
const LONGEST_READING_MS = 15_000;

/**
 * What others sent somebody lies on the relays where they read, and a new device asks those of today. Whoever leaves a
 * relay takes along what only that one has.
 */
export async function bringInbox(
  pubkey: string,
  before: readonly string[],
  now: readonly string[],
): Promise<void> {
  const left = without(before, now).filter((relay) => !isPrivateRelay(relay));
  const places = now.length > 0 ? now : extraRelaysSetting.value; // as for everybody who names none
  const group = fixedRelayGroupId(places);
  if (left.length === 0 || !group) return;
  const [there, here] = await Promise.all([
    eventsFor(pubkey, left),
    eventsFor(pubkey, [...places, ...extraRelaysSetting.value]),
  ]);
  const known = new Set(here.map(({ id }) => id));
  for (const event of there) {
    if (known.has(event.id) || isPrivateEvent(event)) continue;
    outboxStore
      .publish(event, [group], { hidden: true })
      .catch((error: unknown) => console.warn("[outbox] Could not bring an event to new relays:", error));
  }
}

async function eventsFor(pubkey: string, relays: readonly string[]): Promise<readonly NostrEvent[]> {
  const { events } = await askRelays(relays, filtersOfAddressed(pubkey, MOST_BROUGHT), {
    deadline: Date.now() + LONGEST_READING_MS,
    retryCount: 1,
    isEnough: (toldBy) => toldBy.size === relays.length,
  });
  return events;
}
