import { secp256k1 } from "@noble/curves/secp256k1";
import { EventStore } from "applesauce-core/event-store";
import {
  isFromCache,
  isReplaceable,
  type NostrEvent,
  verifiedSymbol,
  verifyEvent,
} from "applesauce-core/helpers/event";
import { addSeenRelay } from "applesauce-core/helpers/relays";
import { validateEvent } from "nostr-tools/pure";
import { type Observable, Subject } from "rxjs";
import { DeletionTombstoneManager } from "@/device/deletion-tombstones";
import {
  addEventsToLocalCache,
  loadStoredDeletions,
  pruneLocalCache,
  saveDeletionTombstone,
} from "@/device/local-event-cache";
import { isPrivateEvent, wasEverPrivateRelay } from "@/device/private-repository-registry";
import { DELETION_KIND, PERSONAL_REPLACEABLE_KINDS, REPO_STATE_KIND } from "@/events/event-kinds";
import { setRelayHintEventStore } from "@/events/relay-hints";
import { tagValue } from "@/events/tag-values";
import { calmly } from "@/lib/calmly";
import { isDoneWithin } from "@/lib/done-within";
import { isNewerEvent } from "@/lib/newest-first";
import { pageDrawn } from "@/lib/page-drawn";
import { sameTagLists } from "@/lib/sets";
import { hasProvenSignature } from "./compiled-signature-check";

/** Id and signature are right. The verdict is kept on the object, so that asking again costs nothing. */
export function isValidEvent(event: NostrEvent): boolean {
  const known = event?.[verifiedSymbol];
  if (known !== undefined) return known;
  if (!validateEvent(event)) return false;
  // Most events come from several relays and from the device: a copy of one that was checked needs no check.
  const held = eventStore.getEvent(event.id);
  if (!(held && isExactCopy(event, held)) && !hasProvenSignature(event)) return verifyEvent(event);
  event[verifiedSymbol] = true;
  return true;
}

/**
 * The first check works out tables for all others. Smaller ones than usual are done in a fifth of the time, and make each
 * check hardly slower; where many events arrive, compiled code takes over anyway.
 */
const SIGNATURE_TABLE_BITS = 4;

export const deletionTombstones: DeletionTombstoneManager = new DeletionTombstoneManager({
  load: loadStoredDeletions,
  save: saveDeletionTombstone,
  verify: isValidEvent,
  authorOf: (eventId) => eventStore.getEvent(eventId)?.pubkey,
  statesOf: (author) => eventStore.getByFilters({ kinds: [REPO_STATE_KIND], authors: [author] }),
  onError: (operation, error) => console.warn(`[cache] Failed to ${operation} deletion tombstones:`, error),
});

/** Every deletion known, as the whole list; a burst of them is told as one change. */
export const deletionEvidenceStream: Observable<NostrEvent[]> = deletionTombstones.evidence$.pipe(calmly(50));

/** Compares all that is signed: much cheaper than the hash, and most events come from several relays. */
function isExactCopy(a: NostrEvent, b: NostrEvent): boolean {
  return (
    a.sig === b.sig &&
    a.created_at === b.created_at &&
    a.kind === b.kind &&
    a.pubkey === b.pubkey &&
    a.content === b.content &&
    sameTagLists(a.tags, b.tags)
  );
}

/** Ten times what relays take as a rule: no patch is as long. */
const MOST_CHARACTERS = 5_000_000;
/** So many are common as the most that a relay takes. An issue with 100,000 labels would hold up every page that lists it. */
const MOST_TAGS = 2_000;
/** Whom somebody follows, all branches of a repository, or all that somebody deletes at once: these may be more. */
const LONG_LISTS: ReadonlySet<number> = new Set([
  ...PERSONAL_REPLACEABLE_KINDS,
  REPO_STATE_KIND,
  DELETION_KIND,
]);

function isBeyondMeasure({ kind, content, tags }: NostrEvent): boolean {
  if (tags.length > MOST_TAGS && !LONG_LISTS.has(kind)) return true;
  let characters = content.length;
  for (const tag of tags) for (const value of tag) characters += value.length;
  return characters > MOST_CHARACTERS;
}

/** Refuses forged events and enormous ones, and takes the copies that several relays send for one event. */
export class ClientEventStore extends EventStore {
  /** What arrives when a newer version is at hand, unchecked: a relay that was away may tell late what was saved there. */
  readonly outdated$ = new Subject<NostrEvent>();

  /** The version at hand of the same profile, list or announcement; none for events that replace nothing. */
  versionToReplace({ kind, pubkey, tags }: Pick<NostrEvent, "kind" | "pubkey" | "tags">) {
    return isReplaceable(kind) ? this.getReplaceable(kind, pubkey, tagValue({ tags }, "d")) : undefined;
  }

  override add(event: NostrEvent, fromRelay?: string): NostrEvent | null {
    if (!validateEvent(event)) return null; // the toolkit reads tags before it verifies
    // The toolkit would note the relays of an outdated version on the current one.
    const current = this.versionToReplace(event);
    if (current && isNewerEvent(current, event)) {
      this.outdated$.next(event);
      return current;
    }
    const held = this.getEvent(event.id);
    if (held && isExactCopy(event, held)) {
      event[verifiedSymbol] = true;
      if (fromRelay) addSeenRelay(held, fromRelay);
      if (EventStore.copySymbolsToDuplicateEvent(event, held)) this.update(held);
      return held;
    }
    if (isBeyondMeasure(event)) return null;
    return super.add(event, fromRelay);
  }
}

/** The one store of events: every page reads here, and everything received or published comes here. */
export const eventStore = new ClientEventStore({
  keepDeleted: false,
  keepExpired: false,
  keepOldVersions: false,
  deleteManager: deletionTombstones,
  verifyEvent: isValidEvent,
});

/** In some browsers the databases never answer: then deleted events may show, but something does. */
const DELETIONS_WAIT_MS = 3_000;

let readingDeletions: Promise<unknown> | undefined;

/**
 * While the deletions of earlier visits are being read, what ends with that. No relay is asked before: what was deleted
 * must not show again.
 */
export function storedDeletionsAwaited(): Promise<unknown> | undefined {
  return readingDeletions;
}

/**
 * Writing takes as long as checking, so the page goes first. What several relays send meanwhile is one write. Until then
 * an account may have signed out, and nobody knows any more which events were private to it.
 */
function keepArrivingEvents(): void {
  const arrived: NostrEvent[] = [];
  eventStore.insert$.subscribe((event) => {
    if (isFromCache(event) || isPrivateEvent(event)) return;
    arrived.push(event);
    if (arrived.length === 1) void pageDrawn().then(() => addEventsToLocalCache(arrived.splice(0)));
  });
}

/** Starts writing what arrives to the device, and reading what was deleted. */
export function startEventStore(): void {
  secp256k1.ProjectivePoint.BASE._setWindowSize(SIGNATURE_TABLE_BITS);
  // A private service may hold copies of public events, and links to these go to people who don't know of it.
  setRelayHintEventStore(eventStore, (relay, event) => !wasEverPrivateRelay(relay) || isPrivateEvent(event));
  keepArrivingEvents();
  setTimeout(() => pruneLocalCache().catch(() => {}), 60_000);
  readingDeletions = isDoneWithin(DELETIONS_WAIT_MS, deletionTombstones.hydrate()).then((isDone) => {
    if (!isDone) console.warn("The stored deletions are still not read.");
    readingDeletions = undefined;
  });
}
