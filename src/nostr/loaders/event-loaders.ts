import type { NostrEvent } from "applesauce-core/helpers/event";
import { isEventPointer } from "applesauce-core/helpers/pointers";
import type { CacheRequest, NostrRequest } from "applesauce-loaders";
import { createAddressLoader, type LoadableAddressPointer } from "applesauce-loaders/loaders/address-loader";
import { createEventLoader, type LoadableEventPointer } from "applesauce-loaders/loaders/event-loader";
import {
  BehaviorSubject,
  concat,
  defer,
  EMPTY,
  first,
  ignoreElements,
  merge,
  type Observable,
  switchMap,
  takeWhile,
  tap,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";

// Look-ups of single events, gathered for a moment and sent together. What they find goes into the event store.

/** Once a relay has answered, how long the others have. */
const SLOWER_RELAYS_MS = 3000;

const askRelays: NostrRequest = (relays, filters) =>
  resilientRequest(relayPool, relays, filters, { settleTime: SLOWER_RELAYS_MS }).pipe(
    takeWhile((item): item is NostrEvent => item !== "EOSE"),
  );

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

const eventFromRelays = createEventLoader(askRelays, { eventStore, extraRelays: extraRelaysSetting });
const eventFromHintedRelays = createEventLoader(askRelays, { eventStore });
const addressOptions = { eventStore, lookupRelays: lookupRelaysSetting.value };
const addressFromRelays = createAddressLoader(askRelays, {
  ...addressOptions,
  extraRelays: extraRelaysSetting,
});
const addressFromRelaysQuickly = createAddressLoader(askRelays, { ...addressOptions, bufferTime: 200 });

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

/** Loads an event by its id, or by its address. */
export function eventLoader(pointer: LoadableEventPointer | LoadableAddressPointer): Observable<NostrEvent> {
  if (!isEventPointer(pointer)) return whenDecided(pointer, addressLoader(pointer));
  return defer(() => {
    let found = false;
    const cached = eventFromCache(pointer).pipe(
      tap(() => {
        found = true;
      }),
    );
    return concat(
      pointer.cache === false ? EMPTY : cached,
      defer(() => (found ? EMPTY : eventFromItsRelays(pointer))),
    );
  });
}

/** An event said to be on a private relay is asked for nowhere else: others must not learn its id. */
function eventFromItsRelays(pointer: LoadableEventPointer): Observable<NostrEvent> {
  const relays = pointer.relays?.filter(isPrivateRelay) ?? [];
  return relays.length > 0 ? eventFromHintedRelays({ ...pointer, relays }) : eventFromRelays(pointer);
}

/** Lets the event store load by itself what it is asked for and doesn't hold. */
export function startLoadingMissingEvents(): void {
  // The store hears of what was found by itself; passing it on as well would tell every reader twice.
  eventStore.eventLoader = (pointer) => eventLoader(pointer).pipe(ignoreElements());
}

/** Repositories of which it isn't known yet whether they are private, once for each who is finding out. */
const undecided$ = new BehaviorSubject<readonly { coordinate: string }[]>([]);

/** Holds back the loading of an announcement, which would tell public relays its name. Returns what releases it. */
export function holdBackLoading(coordinate: string): () => void {
  const hold = { coordinate };
  undecided$.next([...undecided$.value, hold]);
  return () => undecided$.next(undecided$.value.filter((other) => other !== hold));
}

function whenDecided<T>(pointer: LoadableAddressPointer, load: Observable<T>): Observable<T> {
  if (pointer.kind !== REPO_ANNOUNCEMENT_KIND) return load;
  const coordinate = repoCoordinate(pointer.pubkey, pointer.identifier ?? "");
  return undecided$.pipe(
    first((holds) => holds.every((hold) => hold.coordinate !== coordinate)),
    switchMap(() => load),
  );
}
