import type { NostrEvent } from "applesauce-core/helpers/event";
import { isPrivateEvent, isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, sharedList } from "@/device/settings";
import { filtersOfAddressed } from "@/events/items/addressed-events";
import { isRecord } from "@/lib/is-record";
import { without } from "@/lib/sets";
import { outboxStore } from "@/nostr/outbox/outbox";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { askRelays } from "@/nostr/read-before-write/ask-relays";

/** Relays give no more for one question. */
const MOST_BROUGHT = 500;
const LONGEST_READING_MS = 15_000;

interface Move {
  readonly pubkey: string;
  readonly left: readonly string[];
  readonly now: readonly string[];
}

/** People close the page when they are done: the next one goes on with these. */
const unfinishedMoves = sharedList<Move>("brambleport:inbox-moves", [], parseMoves);

function parseMoves(text: string): Move[] {
  const moves: unknown = JSON.parse(text);
  if (!Array.isArray(moves)) throw new Error("The stored value is not a list of moves");
  return moves.flatMap((move) => {
    if (!isRecord(move) || typeof move.pubkey !== "string") return [];
    return { pubkey: move.pubkey, left: textsIn(move.left), now: textsIn(move.now) };
  });
}

function textsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [];
}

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
  if (left.length === 0) return;
  const move: Move = { pubkey, left, now };
  unfinishedMoves.next([...unfinishedMoves.value, move]);
  await finish(move);
}

/** Goes on with what the last page didn't come to. */
export async function bringRestOfInbox(pubkey: string): Promise<void> {
  await Promise.all(unfinishedMoves.value.filter((move) => move.pubkey === pubkey).map(finish));
}

async function finish(move: Move): Promise<void> {
  const { pubkey, left, now } = move;
  const places = now.length > 0 ? now : extraRelaysSetting.value; // as for everybody who names none
  const group = fixedRelayGroupId(places);
  if (!group) return;
  const [there, here] = await Promise.all([
    eventsFor(pubkey, left),
    eventsFor(pubkey, [...places, ...extraRelaysSetting.value]),
  ]);
  const known = new Set(here.map(({ id }) => id));
  const brought = there.filter((event) => !known.has(event.id) && !isPrivateEvent(event));
  await Promise.all(
    brought.map((event) =>
      outboxStore
        .publish(event, [group], { hidden: true })
        .catch((error: unknown) => console.warn("[outbox] Could not bring an event to new relays:", error)),
    ),
  );
  const text = JSON.stringify(move);
  unfinishedMoves.next(unfinishedMoves.value.filter((other) => JSON.stringify(other) !== text));
}

async function eventsFor(pubkey: string, relays: readonly string[]): Promise<readonly NostrEvent[]> {
  const { events } = await askRelays(relays, filtersOfAddressed(pubkey, MOST_BROUGHT), {
    deadline: Date.now() + LONGEST_READING_MS,
    retryCount: 1,
    isEnough: (toldBy) => toldBy.size === relays.length,
  });
  return events;
}
