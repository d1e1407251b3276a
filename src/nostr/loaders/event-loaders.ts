import type { NostrEvent } from "applesauce-core/helpers/event";
import { isEventPointer } from "applesauce-core/helpers/pointers";
import type { CacheRequest, NostrRequest } from "applesauce-loaders";
import { createAddressLoader, type LoadableAddressPointer } from "applesauce-loaders/loaders/address-loader";
import { createEventLoader, type LoadableEventPointer } from "applesauce-loaders/loaders/event-loader";
import {
  concat,
  defer,
  EMPTY,
  ignoreElements,
  merge,
  type Observable,
  switchMap,
  takeUntil,
  tap,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "../subscriptions/relay-progress";
import { isPresumedPrivate, whenDecided } from "../where-to-ask";
import { splitNamedRelays, visitRelays } from "./named-relays";

// Look-ups of single events, gathered for a moment and sent together. What they find goes into the event store.

/** Once a relay has answered, how long the others have. */
const SLOWER_RELAYS_MS = 3000;

const requestEvents: NostrRequest = (relays, filters) =>
  defer(() => {
    const progress = new RelayProgress();
    return resilientRequest(relayPool, relays, filters, { progress }).pipe(
      takeUntil(whenAnswered(progress, SLOWER_RELAYS_MS)),
    );
  });

// Reading the device takes no second of gathering, so it has loaders of its own.
const nobody: NostrRequest = () => EMPTY;
const cacheOptions = {
  cacheRequest: localCacheRequest satisfies CacheRequest,
  eventStore,
  bufferTime: 10,
  followRelayHints: false,
};
const eventFromCache = createEventLoader(nobody, cacheOptions);
const addressFromCache = createAddressLoader(nobody, cacheOptions);

const eventFromRelays = createEventLoader(requestEvents, { eventStore, extraRelays: extraRelaysSetting });
const eventFromNamedRelays = createEventLoader(requestEvents, { eventStore });
const addressFromNamedRelays = createAddressLoader(requestEvents, { eventStore });
const addressOptions = { eventStore, lookupRelays: lookupRelaysSetting.value };
const addressFromRelays = createAddressLoader(requestEvents, {
  ...addressOptions,
  extraRelays: extraRelaysSetting,
});
const addressFromRelaysQuickly = createAddressLoader(requestEvents, { ...addressOptions, bufferTime: 200 });

/** Loads the current version of a replaceable event. The device may hold an outdated one, so relays are always asked. */
export function addressLoader(pointer: LoadableAddressPointer): Observable<NostrEvent> {
  return merge(pointer.cache === false ? EMPTY : addressFromCache(pointer), addressFromRelays(pointer));
}

/** The same for what someone is looking at: sent sooner, to fewer relays. */
export function quickAddressLoader(pointer: LoadableAddressPointer): Observable<NostrEvent> {
  return merge(
    pointer.cache === false ? EMPTY : addressFromCache(pointer),
    addressFromRelaysQuickly(pointer),
  );
}

/** Loads an event by its id, or by its address, from where it may be asked for. */
export function eventLoader(pointer: LoadableEventPointer | LoadableAddressPointer): Observable<NostrEvent> {
  return whenDecided(pointer).pipe(
    switchMap((places) =>
      firstOf(isEventPointer(pointer) ? eventSources(pointer, places) : addressSources(pointer, places)),
    ),
  );
}

type Places = "anywhere" | readonly string[];

function eventSources(pointer: LoadableEventPointer, places: Places): Observable<NostrEvent>[] {
  const cache = pointer.cache === false ? EMPTY : eventFromCache(pointer);
  if (places !== "anywhere") return [cache, eventFromNamedRelays({ ...pointer, relays: [...places] })];
  const { inUse, toVisit } = splitNamedRelays(pointer.relays);
  return [cache, eventFromRelays({ ...pointer, relays: inUse }), visitRelays(pointer, toVisit)];
}

function addressSources(pointer: LoadableAddressPointer, places: Places): Observable<NostrEvent>[] {
  if (places !== "anywhere") {
    const theirs = addressFromNamedRelays({ ...pointer, relays: [...places] });
    const { kind, pubkey, identifier = "" } = pointer;
    const mayBePublic = kind === REPO_ANNOUNCEMENT_KIND && isPresumedPrivate({ pubkey, identifier });
    return mayBePublic ? [theirs, addressLoader({ ...pointer, relays: [] })] : [theirs];
  }
  const { inUse, toVisit } = splitNamedRelays(pointer.relays);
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
