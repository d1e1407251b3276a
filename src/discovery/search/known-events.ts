import { getEventUID, type NostrEvent } from "applesauce-core/helpers/event";
import { filter, map, Observable, ReplaySubject, Subject, share, startWith, timer } from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { announcementCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { PROFILE_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { namesOf } from "@/identity/people/name-matching";
import { calmly } from "@/lib/calmly";
import { handBackThread } from "@/lib/hand-back-thread";
import { isDatedAhead, isNewerEvent } from "@/lib/newest-first";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { describingText } from "./search-matching";

/** By their addresses. */
export type KnownEvents<Address = string> = ReadonlyMap<Address, NostrEvent>;
export type KnownAnnouncements = KnownEvents<RepoCoordinate>;

const READ_AT_ONCE = 250;
const CHANGES_GATHERED_MS = 100;
const KEPT_FOR_MS = 60_000;

/** Reads the events of earlier visits, the newest first, in pieces that hold nobody up. */
async function readDevice(kind: number, signal: AbortSignal, keep: (event: NostrEvent) => void) {
  let until: number | undefined;
  while (!signal.aborted) {
    const events = await localCacheRequest([
      { kinds: [kind], limit: READ_AT_ONCE, ...(until !== undefined && { until }) },
    ]);
    const oldest = events.at(-1)?.created_at;
    if (oldest === undefined || signal.aborted) return;
    for (const event of events) if (!deletionTombstones.check(event)) keep(event);
    until = oldest === until ? oldest - 1 : oldest; // a piece may end in the middle of a second
    await handBackThread();
  }
}

/**
 * The newest versions of all replaceable events of a kind that this device knows: those of earlier visits, and what
 * arrives meanwhile. The event store holds only those that some page has needed. `prepare` makes ready what a search
 * reads of an event: for thousands of them the first letter typed would wait.
 */
function watchKnownEvents<Address>(
  kind: number,
  addressOf: (event: NostrEvent) => Address,
  prepare: (event: NostrEvent) => void,
): Observable<KnownEvents<Address>> {
  return new Observable<KnownEvents<Address>>((subscriber) => {
    const events = new Map<Address, NostrEvent>();
    const changed$ = new Subject<void>();
    const keep = (event: NostrEvent) => {
      const address = addressOf(event);
      const known = events.get(address);
      if (known === event || (known && isNewerEvent(known, event)) || isDatedAhead(event)) return;
      events.set(address, event);
      changed$.next();
    };
    for (const event of eventStore.getByFilters({ kinds: [kind] })) keep(event);
    subscriber.add(
      changed$
        .pipe(
          startWith(undefined),
          calmly(CHANGES_GATHERED_MS),
          map(() => new Map(events)),
        )
        .subscribe(subscriber),
    );
    const isOfKind = (event: NostrEvent) => event.kind === kind;
    subscriber.add(eventStore.insert$.pipe(filter(isOfKind)).subscribe(keep));
    subscriber.add(
      eventStore.remove$.pipe(filter(isOfKind)).subscribe((event) => {
        const address = addressOf(event);
        if (events.get(address)?.id === event.id && events.delete(address)) changed$.next();
      }),
    );
    const reading = new AbortController();
    subscriber.add(() => reading.abort());
    const keepOlder = (event: NostrEvent) => {
      // The store's own copy also tells which relays have it.
      const address = addressOf(event);
      if (events.get(address)?.id !== event.id) keep(event);
      prepare(events.get(address) ?? event);
    };
    readDevice(kind, reading.signal, keepOlder).catch(() => {}); // the relays have them too
  }).pipe(share({ connector: () => new ReplaySubject(1), resetOnRefCountZero: () => timer(KEPT_FOR_MS) }));
}

export const knownAnnouncements$: Observable<KnownAnnouncements> = watchKnownEvents(
  REPO_ANNOUNCEMENT_KIND,
  announcementCoordinate,
  describingText,
);
export const knownProfiles$: Observable<KnownEvents> = watchKnownEvents(
  PROFILE_KIND,
  getEventUID,
  (event) => {
    const profile = readProfile(event);
    if (profile) namesOf(event.pubkey, profile);
  },
);
