import type { NostrEvent } from "applesauce-core/helpers/event";
import type { CacheRequest, NostrRequest } from "applesauce-loaders";
import { createAddressLoader, type LoadableAddressPointer } from "applesauce-loaders/loaders/address-loader";
import { combineLatest, defer, EMPTY, map, merge, type Observable, takeUntil } from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { unique } from "@/lib/sets";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { resilientRequest } from "../subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "../subscriptions/relay-progress";

// Look-ups of profiles, lists and announcements, gathered for a moment and sent together. What they find goes into the
// event store.

/** Once a relay has answered, how long the others have. */
const SLOWER_RELAYS_MS = 3000;

export const requestEvents: NostrRequest = (relays, filters) =>
  defer(() => {
    const progress = new RelayProgress();
    return resilientRequest(relayPool, relays, filters, { progress }).pipe(
      takeUntil(whenAnswered(progress, SLOWER_RELAYS_MS)),
    );
  });

/** Reading the device takes no second of gathering, so it has loaders of its own, which ask nobody else. */
export const nobody: NostrRequest = () => EMPTY;
export const cacheOptions = {
  cacheRequest: localCacheRequest satisfies CacheRequest,
  eventStore,
  bufferTime: 10,
  followRelayHints: false,
};

const addressFromCache = createAddressLoader(nobody, cacheOptions);
const addressOptions = { eventStore, lookupRelays: lookupRelaysSetting.value };
const addressFromRelays = createAddressLoader(requestEvents, {
  ...addressOptions,
  extraRelays: extraRelaysSetting,
});
/** Repositories are announced on the index relays, by some programs only there and on their own relays, which may be away. */
const announcementFromRelays = createAddressLoader(requestEvents, {
  ...addressOptions,
  extraRelays: combineLatest([extraRelaysSetting, gitIndexRelaysSetting]).pipe(
    map((lists) => unique(lists.flat())),
  ),
});
const addressFromRelaysQuickly = createAddressLoader(requestEvents, { ...addressOptions, bufferTime: 200 });

/** Whoever asks for their profile before others have read them is their author. */
export const anonymousAuthors = new Set<string>();

/** Loads the current version of a replaceable event. The device may hold an outdated one, so relays are always asked. */
export function addressLoader(pointer: LoadableAddressPointer): Observable<NostrEvent> {
  if (anonymousAuthors.has(pointer.pubkey)) return EMPTY;
  const fromRelays = pointer.kind === REPO_ANNOUNCEMENT_KIND ? announcementFromRelays : addressFromRelays;
  return merge(pointer.cache === false ? EMPTY : addressFromCache(pointer), fromRelays(pointer));
}

/** The same for what someone is looking at: sent sooner, to fewer relays. */
export function quickAddressLoader(pointer: LoadableAddressPointer): Observable<NostrEvent> {
  if (anonymousAuthors.has(pointer.pubkey)) return EMPTY;
  return merge(
    pointer.cache === false ? EMPTY : addressFromCache(pointer),
    addressFromRelaysQuickly(pointer),
  );
}
