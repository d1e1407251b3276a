import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  getPrivateCoordinateRelays,
  getPrivateRelayEntry,
  markEventPrivate,
} from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { ITEM_EVENT_KINDS } from "@/events/items/item-events";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { publishToEachRelay } from "./publish-to-each-relay";

function mayBePrivate(kind: number): boolean {
  const isOfRepository = kind === REPO_ANNOUNCEMENT_KIND || kind === REPO_STATE_KIND;
  return isOfRepository || ITEM_EVENT_KINDS.get(kind)?.mayBePrivate === true;
}

/** Some relays of the repository have the event, and others don't. */
export class PartlyPublishedError extends Error {
  override readonly name = "PartlyPublishedError";
}

/**
 * Brings an event to the private relays of its repositories, and nowhere else: nothing is queued or stored, and
 * every one of those relays must confirm, or this fails.
 */
export async function publishPrivateRepositoryEvent(
  event: NostrEvent,
  coordinates: readonly RepoCoordinate[],
): Promise<void> {
  if (!mayBePrivate(event.kind)) {
    throw new Error(`Event kind ${event.kind} is not enabled for private repositories`);
  }
  const destinations = privateDestinations(event, coordinates);
  markEventPrivate(event);
  const answers = await publishToEachRelay(event, destinations);
  privateDestinations(event, coordinates); // fails when another account has taken over: it must not see the event
  const unconfirmed = answers.flatMap(({ from, ok, message }) => {
    if (ok) return [];
    return message ? `${from} (${message})` : from;
  });
  if (unconfirmed.length === 0) return;
  const message = `The private event may have reached some repository relays, but these relays did not confirm it: ${unconfirmed.join(", ")}`;
  throw unconfirmed.length < answers.length ? new PartlyPublishedError(message) : new Error(message);
}

/** The relays that the author's own current session was admitted to. */
function privateDestinations(event: NostrEvent, coordinates: readonly RepoCoordinate[]): string[] {
  const destinations = new Set<string>();
  let generation: number | undefined;
  for (const coordinate of coordinates) {
    const relays = getPrivateCoordinateRelays(coordinate) ?? [];
    if (relays.length === 0) throw new Error(`No admitted private relay is available for ${coordinate}`);
    for (const url of relays) {
      const entry = getPrivateRelayEntry(url);
      if (entry?.pubkey !== event.pubkey) {
        throw new Error("The active account no longer owns this private relay session");
      }
      generation ??= entry.generation;
      if (entry.generation !== generation) {
        throw new Error("Private relay destinations cross account sessions");
      }
      destinations.add(normalizeRelayUrl(url));
    }
  }
  if (destinations.size === 0) throw new Error("Private repository publication has no destination");
  return [...destinations];
}
