import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import { isPrivateEvent, isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, sharedList } from "@/device/settings";
import { deletionsOf } from "@/events/discussion/deletion-request";
import { filtersOfAddressed } from "@/events/items/addressed-events";
import { itemsOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import { isRecord } from "@/lib/is-record";
import { unixNow } from "@/lib/newest-first";
import { unique, without } from "@/lib/sets";
import { deletionTombstones, isValidEvent } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { resolveRelayGroup } from "@/nostr/outbox/resolve-relay-group";
import { askRelays, type RelayAnswers } from "@/nostr/read-before-write/ask-relays";

/** Relays give no more for one question. */
const MOST_BROUGHT = 500;
const LONGEST_READING_MS = 15_000;
/** People leave relays that are away for an hour, and others that are gone for good. */
const GIVEN_UP_AFTER_S = 7 * 86_400;

interface Move {
  readonly pubkey: string;
  /** The relays that haven't told yet what they hold. */
  readonly left: readonly string[];
  /** Unix seconds. */
  readonly since: number;
}

/** People close the page when they are done: the next one goes on with these. */
const unfinishedMoves = sharedList<Move>("brambleport:inbox-moves", [], parseMoves);

function parseMoves(text: string): Move[] {
  const moves: unknown = JSON.parse(text);
  if (!Array.isArray(moves)) throw new Error("The stored value is not a list of moves");
  return moves.flatMap((move) => {
    if (!isRecord(move) || typeof move.pubkey !== "string" || typeof move.since !== "number") return [];
    const left = Array.isArray(move.left) ? move.left.filter((entry) => typeof entry === "string") : [];
    return { pubkey: move.pubkey, left, since: move.since };
  });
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
  const move: Move = { pubkey, left, since: unixNow() };
  unfinishedMoves.next([...unfinishedMoves.value, move]);
  await finish(move);
}

/** Goes on with what the last page didn't come to. */
export async function bringRestOfInbox(pubkey: string): Promise<void> {
  await Promise.all(unfinishedMoves.value.filter((move) => move.pubkey === pubkey).map(finish));
}

async function finish(move: Move): Promise<void> {
  const { pubkey, since } = move;
  const places = await resolveRelayGroup(`inbox:${pubkey}`);
  const group = fixedRelayGroupId(places);
  if (!group) return;
  const left = without(move.left, places);
  const [there, here] = await Promise.all([
    readInbox(pubkey, left),
    readInbox(pubkey, [...places, ...extraRelaysSetting.value]),
  ]);
  const known = new Set(here.events.map(({ id }) => id));
  const missing = there.events
    .filter(({ id }) => !known.has(id))
    .filter((event) => isToBeBrought(event, pubkey));
  const deletions = await readDeletionsAround(missing, left);
  // One after the other: there may be thousands, and people go on with their work.
  for (const event of [...deletions, ...missing]) {
    await outboxStore
      .publish(event, [group], { hidden: true })
      .catch((error: unknown) => console.warn("[outbox] Could not bring an event to new relays:", error));
  }
  const silent = left.filter((relay) => !there.toldBy.has(relay));
  const isDone = silent.length === 0 || since + GIVEN_UP_AFTER_S < unixNow();
  const text = JSON.stringify(move);
  const others = unfinishedMoves.value.filter((other) => JSON.stringify(other) !== text);
  unfinishedMoves.next(isDone ? others : [...others, { pubkey, left: silent, since }]);
}

/** The relay that somebody leaves may say anything, and it would go on to others in their name. */
function isToBeBrought(event: NostrEvent, pubkey: string): boolean {
  const isAddressed = matchFilters(filtersOfAddressed(pubkey, MOST_BROUGHT), event);
  return isAddressed && isValidEvent(event) && !isPrivateEvent(event) && !deletionTombstones.check(event);
}

/** People would go on being told of what was said on an item that is gone. */
async function readDeletionsAround(
  events: readonly NostrEvent[],
  relays: readonly string[],
): Promise<readonly NostrEvent[]> {
  const filters = deletionsOf(unique(events.flatMap(itemsOf)));
  if (filters.length === 0) return [];
  // An item's author is among those whom its comments and statuses name.
  const named = new Set(events.flatMap((event) => [...tagValues(event, "P"), ...tagValues(event, "p")]));
  const { events: deletions } = await readAll(relays, filters);
  return deletions.filter(
    (event) => matchFilters(filters, event) && named.has(event.pubkey) && isValidEvent(event),
  );
}

function readInbox(pubkey: string, relays: readonly string[]): Promise<RelayAnswers> {
  return readAll(relays, filtersOfAddressed(pubkey, MOST_BROUGHT));
}

function readAll(relays: readonly string[], filters: Filter[]): Promise<RelayAnswers> {
  return askRelays(relays, filters, {
    deadline: Date.now() + LONGEST_READING_MS,
    retryCount: 1,
    isEnough: (toldBy) => toldBy.size === relays.length,
  });
}
