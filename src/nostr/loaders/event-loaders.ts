import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { createAddressLoader, type LoadableAddressPointer } from "applesauce-loaders/loaders/address-loader";
import { createEventLoader, type LoadableEventPointer } from "applesauce-loaders/loaders/event-loader";
import { concat, defer, EMPTY, ignoreElements, merge, type Observable, switchMap, tap } from "rxjs";
import { extraRelaysSetting } from "@/device/settings";
import { deletionsOf } from "@/events/discussion/deletion-request";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { without } from "@/lib/sets";
import { eventStore } from "../event-store";
import { isPresumedPrivate, whenDecided } from "../where-to-ask";
import { addressLoader, cacheOptions, nobody, requestEvents } from "./address-loaders";
import { findLikelyRelays, inRounds, likelyRelays, type MissingEvent } from "./missing-event";
import { splitNamedRelays, visitRelays } from "./named-relays";

// Look-ups of single events, gathered for a moment and sent together. What they find goes into the event store.

const eventFromCache = createEventLoader(nobody, cacheOptions);
const eventFromRelays = createEventLoader(requestOrDeletions, {
  eventStore,
  extraRelays: extraRelaysSetting,
});
const eventFromNamedRelays = createEventLoader(requestOrDeletions, { eventStore });
const addressFromNamedRelays = createAddressLoader(requestEvents, { eventStore });

/** Relays that have deleted an event can still say so: then nobody is told any more of what was said about it. */
function requestOrDeletions(relays: string[], filters: Filter[]): Observable<NostrEvent> {
  const deletions = deletionsOf(filters.flatMap(({ ids = [] }) => ids));
  return requestEvents(relays, [...filters, ...deletions]).pipe(
    tap((event) => event.kind === DELETION_KIND && eventStore.add(event)),
  );
}

type LoadableEvent = MissingEvent & Pick<LoadableEventPointer, "cache">;

/** Loads an event by its id, or by its address, from where it may be asked for. */
export function eventLoader(pointer: LoadableEvent | LoadableAddressPointer): Observable<NostrEvent> {
  return whenDecided(pointer).pipe(
    switchMap((places) =>
      firstOf("id" in pointer ? eventSources(pointer, places) : addressSources(pointer, places)),
    ),
  );
}

type Places = "anywhere" | readonly string[];

function eventSources(event: LoadableEvent, places: Places): Observable<NostrEvent>[] {
  const { id } = event;
  const cache = event.cache === false ? EMPTY : eventFromCache({ id });
  const held = event.isPrivate ? (event.relays ?? []) : places;
  if (held !== "anywhere") return [cache, eventFromNamedRelays({ id, relays: [...held] })];
  const asked = splitNamedRelays(likelyRelays(event)).inUse;
  const elsewhere = inRounds(event).map((round) =>
    findLikelyRelays(round).pipe(
      switchMap((relays) => {
        const { inUse, toVisit } = splitNamedRelays(relays);
        const joining = without(inUse, asked);
        const fromJoining = joining.length > 0 ? eventFromNamedRelays({ id, relays: joining }) : EMPTY;
        return merge(fromJoining, visitRelays({ id }, toVisit));
      }),
    ),
  );
  return [cache, eventFromRelays({ id, relays: asked }), ...elsewhere];
}

function addressSources(pointer: LoadableAddressPointer, places: Places): Observable<NostrEvent>[] {
  if (places !== "anywhere") {
    const theirs = addressFromNamedRelays({ ...pointer, relays: [...places] });
    const { kind, pubkey, identifier = "" } = pointer;
    const mayBePublic = kind === REPO_ANNOUNCEMENT_KIND && isPresumedPrivate({ pubkey, identifier });
    return mayBePublic ? [theirs, addressLoader({ ...pointer, relays: [] })] : [theirs];
  }
  const { inUse, toVisit } = splitNamedRelays([uniqueWebSocketRelayUrls(pointer.relays ?? [])]);
  return [addressLoader({ ...pointer, relays: inUse }), visitRelays(pointer, toVisit)];
}

/** Goes on to the next source only when those before it had nothing. */
function firstOf(sources: Observable<NostrEvent>[]): Observable<NostrEvent> {
  return defer(() => {
    let found = false;
    const noteFound = tap<NostrEvent>(() => {
      found = true;
    });
    return concat(...sources.map((source) => defer(() => (found ? EMPTY : source.pipe(noteFound)))));
  });
}

/** Lets the event store load by itself what it is asked for and doesn't hold. */
export function startLoadingMissingEvents(): void {
  // The store hears of what was found by itself; passing it on as well would tell every reader twice.
  eventStore.eventLoader = (pointer) => eventLoader(pointer).pipe(ignoreElements());
}
