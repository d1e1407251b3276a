import type { NostrEvent } from "applesauce-core/helpers/event";
import { matchFilters } from "applesauce-core/helpers/filter";
import { type RepoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import { eventStore } from "@/nostr/event-store";
import {
  isNotificationFor,
  notificationFilters,
  notificationThreadKey,
  repoStarFilter,
  repoZapFilter,
} from "../model/notification-events";
import { STAR_KEY_PREFIX, ZAP_KEY_PREFIX } from "../model/notification-items";

// What others did and a person is told of, as far as it is known here.

export function eventsOfOthers(pubkey: string, coordinates: readonly RepoCoordinate[]): NostrEvent[] {
  const wanted = notificationFilters(pubkey, coordinates);
  // By its tags, the store would first sort all that it holds: with thousands of events that holds the page up.
  const candidates = eventStore.getByFilters({ kinds: wanted.flatMap(({ kinds = [] }) => kinds) });
  return candidates.filter((event) => matchFilters(wanted, event) && isNotificationFor(event, pubkey));
}

/** Those that make an item of the inbox. */
export function eventsOfThread(
  pubkey: string,
  coordinates: readonly RepoCoordinate[],
  key: string,
): NostrEvent[] {
  const prefix = [STAR_KEY_PREFIX, ZAP_KEY_PREFIX].find((each) => key.startsWith(each));
  if (prefix === undefined) {
    const lookUp = (id: string) => eventStore.getEvent(id);
    return eventsOfOthers(pubkey, coordinates).filter(
      (event) => notificationThreadKey(event, lookUp) === key,
    );
  }
  const coordinate = toRepoCoordinate(key.slice(prefix.length));
  if (!coordinate) return [];
  const activity = (prefix === STAR_KEY_PREFIX ? repoStarFilter : repoZapFilter)([coordinate]);
  return eventStore.getByFilters(activity).filter((event) => isNotificationFor(event, pubkey));
}

export function eventsWithIds(pubkey: string, ids: readonly string[]): NostrEvent[] {
  return ids
    .flatMap((id) => eventStore.getEvent(id) ?? [])
    .filter((event) => isNotificationFor(event, pubkey));
}
