import type { Filter } from "applesauce-core/helpers/filter";
import {
  combineLatest,
  debounceTime,
  distinctUntilChanged,
  filter,
  from,
  isObservable,
  map,
  merge,
  type Observable,
  of,
  startWith,
  timeout,
} from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { PREFERENCES_D_TAG } from "@/events/app-data/preferences-event";
import {
  DELETABLE_PERSONAL_LIST_KINDS,
  DELETION_KIND,
  PERSONAL_REPLACEABLE_KINDS,
  PREFERENCES_KIND,
} from "@/events/event-kinds";
import { normalizeRelayUrlList, sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "../event-store";
import { RelayProgress } from "../subscriptions/relay-progress";
import { followIntoStore } from "./follow-into-store";
import { ownDeletionsProgress, ownListsProgress } from "./own-lists-read-progress";

const CACHE_READ_MS = 1000;

/** Keeps the person's own profile, lists and preferences current. Returns what stops it. */
export function startUserIdentitySubscription(
  pubkey: string,
  outboxRelays: readonly string[] | Observable<readonly string[]>,
): () => void {
  const ownLists: Filter[] = [
    { kinds: PERSONAL_REPLACEABLE_KINDS, authors: [pubkey] },
    { kinds: [PREFERENCES_KIND], authors: [pubkey], "#d": [PREFERENCES_D_TAG] },
  ];
  const baseRelays = combineLatest([
    isObservable(outboxRelays) ? outboxRelays : of(outboxRelays),
    lookupRelaysSetting,
  ]).pipe(
    map((lists) => normalizeRelayUrlList(lists.flat())),
    distinctUntilChanged(sameStringList),
  );
  const allRelays = combineLatest([baseRelays, extraRelaysSetting]).pipe(
    map((lists) => sortedRelayUrlSet(lists.flat())),
    distinctUntilChanged(sameStringList),
  );

  const progress = new RelayProgress();
  const release = ownListsProgress.activate(pubkey, progress);
  const lists = followIntoStore(allRelays, ownLists, progress, (error) => {
    release();
    console.error("[userIdentitySubscription] subscription error:", error);
  });
  const stopDeletions = startPersonalDeletionSubscription(pubkey, baseRelays);
  const savedLists = from(localCacheRequest(ownLists))
    .pipe(timeout(CACHE_READ_MS))
    .subscribe({
      next: (events) => {
        for (const event of events) eventStore.add(event);
      },
      error: (error) => console.warn("[userIdentitySubscription] cache hydration failed:", error),
    });

  return () => {
    savedLists.unsubscribe();
    stopDeletions();
    release();
    lists.unsubscribe();
  };
}

const PERSONAL_DELETION_DEBOUNCE_MS = 1000;

/** Looks for deletions of the person's own lists, by the ids of the versions at hand. Returns what stops it. */
function startPersonalDeletionSubscription(
  pubkey: string,
  relays: Observable<readonly string[]>,
): () => void {
  const currentLists = merge(eventStore.insert$, eventStore.remove$).pipe(
    filter((event) => event.pubkey === pubkey && DELETABLE_PERSONAL_LIST_KINDS.includes(event.kind)),
    startWith("those already held"),
    map(() => currentListIds(pubkey)),
    distinctUntilChanged((a, b) => sameStringList([...a].flat().map(String), [...b].flat().map(String))),
    debounceTime(PERSONAL_DELETION_DEBOUNCE_MS),
  );
  let stopCurrent = () => {};
  const following = currentLists.subscribe({
    next: (candidateIds) => {
      const progress = new RelayProgress();
      const deletions = followIntoStore(
        relays,
        personalDeletionFilters(pubkey, candidateIds),
        progress,
        (error) => {
          progress.end();
          console.error("[userPersonalDeletionSubscription] subscription error:", error);
        },
      );
      if (deletions.closed) return progress.end(); // what runs is better than nothing
      const release = ownDeletionsProgress.activate(pubkey, candidateIds, progress);
      stopCurrent();
      stopCurrent = () => {
        release();
        deletions.unsubscribe();
      };
    },
    error: (error) => console.error("[userPersonalDeletionSubscription] candidate stream error:", error),
  });
  return () => {
    following.unsubscribe();
    stopCurrent();
  };
}

function currentListIds(pubkey: string): Map<number, string> {
  return new Map(
    DELETABLE_PERSONAL_LIST_KINDS.flatMap((kind) => {
      const event = eventStore.getReplaceable(kind, pubkey);
      return event ? [[kind, event.id]] : [];
    }),
  );
}

function personalDeletionFilters(pubkey: string, candidateIds: ReadonlyMap<number, string>): Filter[] {
  const deletions: Filter = { kinds: [DELETION_KIND], authors: [pubkey] };
  const byAddress = {
    ...deletions,
    "#a": DELETABLE_PERSONAL_LIST_KINDS.map((kind) => `${kind}:${pubkey}:`),
  };
  return candidateIds.size === 0
    ? [byAddress]
    : [byAddress, { ...deletions, "#e": [...candidateIds.values()] }];
}
