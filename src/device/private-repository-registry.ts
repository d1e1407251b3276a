import { type NostrEvent, verifyEvent } from "applesauce-core/helpers/event";
import { BehaviorSubject } from "rxjs";
import {
  announcementCoordinate,
  type RepoCoordinate,
  repoCoordinate,
  toRepoCoordinate,
} from "@/events/coordinates";
import { PERSONAL_REPLACEABLE_KINDS, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { tagValue } from "@/events/tag-values";
import { normalizeRelayUrl, normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringSet } from "@/lib/sets";

// Which events, repositories and relays are private, and whose session admitted each relay. Everything that
// stores, publishes, asks or authenticates looks here first. Nothing of it is ever kept on the device.

interface PrivateRelayAccountContext {
  accountId: string;
  pubkey: string;
  /** Number of the account's session: a new one each time an account becomes active or logs out. */
  generation: number;
}

interface PrivateRelayEntry extends PrivateRelayAccountContext {
  /** "list": on the account's private relay list; "hint": a private repository was found there. */
  sources: ReadonlySet<"list" | "hint">;
}

/**
 * Each with whether this session holds it. Those of earlier ones stay: questions that name them may still be under way, or
 * be asked again.
 */
const eventIds = new Map<string, boolean>();
const coordinates = new Set<RepoCoordinate>();
const coordinateRelays = new Map<RepoCoordinate, Set<string>>();
/** What may be private: see `presumePrivate`. */
const presumedRelays = new Map<RepoCoordinate, Set<string>>();
const relays = new Map<string, PrivateRelayEntry>();
/** Those of earlier sessions as well: public events that a private relay sent, too, stay at hand for the next account. */
const everAdmitted = new Set<string>();
const services = new Set<string>();
let context: PrivateRelayAccountContext | undefined;

/** Rises with every change that may alter an answer given here. */
export const privateRegistryVersion = new BehaviorSubject(0);

function changed(): void {
  clearTimeout(changeSoon);
  changeSoon = undefined;
  privateRegistryVersion.next(privateRegistryVersion.value + 1);
}

// Events arrive by the hundred, and each change makes every reader look again: one change tells of many.
const EVENT_CHANGES_GATHERED_MS = 50;
let changeSoon: ReturnType<typeof setTimeout> | undefined;

// Account and relays

function admit(url: string, entry: PrivateRelayEntry): void {
  relays.set(url, entry);
  everAdmitted.add(url);
}

export function setPrivateRelayAccountContext(accountId: string, pubkey: string, generation: number): void {
  context = { accountId, pubkey, generation };
  let dropped = false;
  for (const [url, entry] of relays) {
    if (entry.accountId === accountId && entry.generation === generation) continue;
    relays.delete(url);
    dropped = true;
  }
  if (dropped) changed();
}

/** Takes the relays of the account's private list; returns those that are private no longer. */
export function setPrivateListRelays(
  accountId: string,
  pubkey: string,
  generation: number,
  relayUrls: Iterable<string>,
): string[] {
  const listed = new Set(normalizeRelayUrlList(relayUrls));
  setPrivateRelayAccountContext(accountId, pubkey, generation);

  const dropped: string[] = [];
  for (const [url, entry] of relays) {
    if (listed.has(url) || !entry.sources.has("list")) continue;
    if (entry.sources.has("hint")) relays.set(url, { ...entry, sources: new Set(["hint"]) });
    else {
      relays.delete(url);
      dropped.push(url);
    }
  }

  let added = false;
  for (const url of listed) {
    const entry = relays.get(url);
    if (!entry) added = true;
    admit(url, { accountId, pubkey, generation, sources: new Set([...(entry?.sources ?? []), "list"]) });
  }
  if (added || dropped.length > 0) changed();
  return dropped;
}

/** Admits a relay on which a private repository was found; false when the account has changed meanwhile. */
export function addPrivateHintRelay(
  accountId: string,
  pubkey: string,
  generation: number,
  relayUrl: string,
): boolean {
  if (context?.accountId !== accountId || context.pubkey !== pubkey || context.generation !== generation) {
    return false;
  }
  const url = normalizeRelayUrl(relayUrl);
  const entry = relays.get(url);
  if (entry && (entry.accountId !== accountId || entry.generation !== generation)) return false;
  admit(url, { accountId, pubkey, generation, sources: new Set([...(entry?.sources ?? []), "hint"]) });
  if (!entry) changed();
  return true;
}

export function getPrivateRelayEntry(relayUrl: string): PrivateRelayEntry | undefined {
  return relays.size === 0 ? undefined : relays.get(normalizeRelayUrl(relayUrl));
}

export function isPrivateRelay(relayUrl: string): boolean {
  return getPrivateRelayEntry(relayUrl) !== undefined;
}

/** Whether nobody may be told of the relay who isn't told of private events, whoever is signed in by now. */
export function wasEverPrivateRelay(relayUrl: string): boolean {
  return everAdmitted.size > 0 && everAdmitted.has(normalizeRelayUrl(relayUrl));
}

export function getPrivateRelayUrls(): string[] {
  return [...relays.keys()];
}

/** Notes that a relay said it belongs to a private git service. It stays one, whoever is signed in. */
export function markPrivateService(relayUrl: string): void {
  services.add(normalizeRelayUrl(relayUrl));
}

export function isPrivateService(relayUrl: string): boolean {
  return services.size > 0 && services.has(normalizeRelayUrl(relayUrl));
}

// Repositories, by coordinate

export function isPrivateCoordinate(coordinate: RepoCoordinate): boolean {
  return coordinates.has(coordinate);
}

/** Of all repositories that are private, or may be. */
export function privateCoordinates(): RepoCoordinate[] {
  return [...coordinates, ...presumedRelays.keys()];
}

export function markPrivateCoordinate(coordinate: RepoCoordinate): void {
  if (coordinates.has(coordinate)) return;
  coordinates.add(coordinate);
  changed();
}

export function setPrivateCoordinateRelays(
  repositories: Iterable<RepoCoordinate>,
  relayUrls: Iterable<string>,
): void {
  const urls = normalizeRelayUrlList(relayUrls);
  let stored = false;
  for (const coordinate of repositories) {
    markPrivateCoordinate(coordinate);
    const known = coordinateRelays.get(coordinate);
    if (known && sameStringSet(known, urls)) continue;
    coordinateRelays.set(coordinate, new Set(urls));
    stored = true;
  }
  if (stored) changed();
}

/** The relays on which the private repository lives, as far as this session found them. */
export function getPrivateCoordinateRelays(coordinate: RepoCoordinate): string[] | undefined {
  const urls = coordinateRelays.get(coordinate);
  return urls && [...urls];
}

/**
 * A private announcement names people: they may have copies of the repository, or public ones of their own that merely have
 * the same name. Other private events name repositories that may be as private. Until it is known which, only the relay that
 * sent them may hear of these.
 */
export function presumePrivate(repositories: Iterable<RepoCoordinate>, relayUrl: string): void {
  for (const coordinate of repositories) {
    const relays = presumedRelays.get(coordinate) ?? new Set();
    presumedRelays.set(coordinate, relays.add(normalizeRelayUrl(relayUrl)));
  }
}

/** Who may know whether it is private; undefined when nothing speaks for that, or it is known to be. */
export function getPresumedPrivateRelays(coordinate: RepoCoordinate): string[] | undefined {
  const relays = coordinates.has(coordinate) ? undefined : presumedRelays.get(coordinate);
  return relays && [...relays];
}

// Events

export function markEventPrivate(event: { id: string }): void {
  if (isPrivateEventId(event.id)) return;
  eventIds.set(event.id, true);
  changeSoon ??= setTimeout(changed, EVENT_CHANGES_GATHERED_MS);
}

/** What a private event is about is private too, though nobody may have sent it, and it may be on no relay any more. */
export function markSubjectPrivate(eventId: string): void {
  if (!eventIds.has(eventId)) eventIds.set(eventId, false);
}

/** It turned out to be known in public. As long as it points at something private it still counts as that. */
export function unmarkPrivateEvent(event: { id: string }): void {
  if (eventIds.delete(event.id)) changeSoon ??= setTimeout(changed, EVENT_CHANGES_GATHERED_MS);
}

export function isPrivateEventId(id: string): boolean {
  return eventIds.get(id) === true;
}

/** Whether no public relay may hear of the event, whoever is signed in by now. */
export function wasEverPrivate(eventId: string): boolean {
  return eventIds.has(eventId);
}

export function getPrivateEventIds(): string[] {
  return [...eventIds.keys()].filter(isPrivateEventId);
}

/** Takes in an announcement that an admitted private relay sent; false when it is no valid one. */
export function registerPrivateAnnouncement(announcement: NostrEvent, relayUrls: readonly string[]): boolean {
  const identifier = tagValue(announcement, "d");
  if (announcement.kind !== REPO_ANNOUNCEMENT_KIND || !identifier || relayUrls.length === 0) return false;
  if (!verifyEvent(announcement)) return false;
  markEventPrivate(announcement);
  const coordinate = repoCoordinate(announcement.pubkey, identifier);
  setPrivateCoordinateRelays([coordinate], [...(coordinateRelays.get(coordinate) ?? []), ...relayUrls]);
  return true;
}

/**
 * Whether the event belongs to a private repository: it was marked, it is that repository's announcement or
 * state, or it points at the repository or at a private event.
 */
export function isPrivateEvent(event: NostrEvent): boolean {
  if (event.kind === REPO_ANNOUNCEMENT_KIND && isPrivateRepoAnnouncement(event)) return true;
  if (eventIds.size === 0 && coordinates.size === 0) return false;
  if (isPrivateEventId(event.id)) return true;
  if (event.kind === REPO_ANNOUNCEMENT_KIND || event.kind === REPO_STATE_KIND) {
    if (coordinates.has(announcementCoordinate(event))) return true;
  }
  // People's own lists are public, and may name a repository since before it became private.
  if (PERSONAL_REPLACEABLE_KINDS.includes(event.kind)) return false;
  return event.tags.some(([name, value = ""]) => {
    if (name === "a" || name === "A") {
      const coordinate = toRepoCoordinate(value);
      return coordinate !== undefined && coordinates.has(coordinate);
    }
    return (name === "e" || name === "E" || name === "q") && isPrivateEventId(value);
  });
}

/**
 * Forgets the session's events and relays. They have to be out of the event store and the relay pool by then: whoever misses
 * one asks for it, and would ask public relays. A repository once known as private stays private, whoever signs in next.
 */
export function clearPrivateRegistry(): void {
  for (const id of eventIds.keys()) eventIds.set(id, false);
  coordinateRelays.clear();
  for (const relaysOfOne of presumedRelays.values()) relaysOfOne.clear();
  relays.clear();
  context = undefined;
  changed();
}
