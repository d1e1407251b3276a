import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import {
  combineLatest,
  delay,
  distinctUntilChanged,
  EMPTY,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
} from "rxjs";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { gitIndexRelaysSetting } from "@/device/settings";
import { GIT_ROOT_KINDS, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { isStatusEvent } from "@/events/items/status-event";
import { getRepoRelays } from "@/events/repository/announcement";
import { compareEventsByTime } from "@/lib/newest-first";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { watchOutboxRelays } from "@/nostr/loaders/find-mailboxes";
import { outboxesToAsk } from "@/nostr/loaders/outboxes-to-ask";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays, withDevice } from "@/nostr/subscriptions/read-from-relays";
import {
  combineReadings,
  type ListReading,
  type Reading,
  whatIsKnown,
} from "@/nostr/subscriptions/relay-progress";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { ValidStatusEventIdsModel } from "@/repo/items/item-models";
import { useUserDataLoader } from "../profile/use-user-data-loader";
import { GIT_ACTIVITY_KINDS, isActivityRoot, isGitActivityEvent } from "./activity-events";

const ACTIVITY_FEED_LIMIT = 50;
/** Announcements may name any number of relays, and browsers open some 250 sockets in all. */
const MOST_REPOSITORY_RELAYS = 30;

/** The person's events of these kinds that the store holds. */
const storedEvents = (kinds: readonly number[], pubkey: string) =>
  watchStoredEvents(eventStore, [{ kinds: [...kinds], authors: [pubkey] }]);

/** Brings what the person did into the store, and what it was about. */
function readActivity(pubkey: string): Observable<Reading> {
  const activityRelays$ = combineLatest([gitIndexRelaysSetting, watchOutboxRelays(eventStore, pubkey)]).pipe(
    map(([index, outboxes = []]) => uniqueWebSocketRelayUrls([...index, ...outboxesToAsk(outboxes)])),
    distinctUntilChanged(sameStringList),
  );
  const repositoryRelays$ = storedEvents([REPO_ANNOUNCEMENT_KIND], pubkey).pipe(
    map((announcements) =>
      uniqueWebSocketRelayUrls(announcements.flatMap(getRepoRelays)).slice(0, MOST_REPOSITORY_RELAYS),
    ),
    distinctUntilChanged(sameStringList),
  );
  const missingRoots$ = storedEvents(GIT_ACTIVITY_KINDS, pubkey).pipe(
    map((events) =>
      sortedUnique(
        events
          // These relays are public: what something private is about must not be asked of them.
          .filter((event) => !isActivityRoot(event) && isGitActivityEvent(event) && !isPrivateEvent(event))
          .flatMap(itemsOf),
      ).filter((id) => !eventStore.hasEvent(id)),
    ),
    distinctUntilChanged(sameStringList),
  );
  const theirs = [{ kinds: [...GIT_ACTIVITY_KINDS], authors: [pubkey], limit: ACTIVITY_FEED_LIMIT }];
  const relays$ = combineLatest([activityRelays$, repositoryRelays$]).pipe(map((lists) => lists.flat()));
  const readRoots = missingRoots$.pipe(
    switchMap((ids) => {
      const roots = [{ kinds: [...GIT_ROOT_KINDS], ids: [...ids] }];
      return ids.length === 0 ? EMPTY : readFromRelays(relayPool, activityRelays$, roots, eventStore);
    }),
    ignoreElements(),
  );
  const reading$ = withDevice(readFromRelays(relayPool, relays$, theirs, eventStore), theirs, eventStore);
  return merge(reading$.pipe(startWith<Reading>("loading")), readRoots);
}

/** The newest first. A status counts only when its author was allowed to set it. */
function activityOf(pubkey: string): Observable<NostrEvent[]> {
  return storedEvents(GIT_ACTIVITY_KINDS, pubkey).pipe(
    switchMap((events) => {
      const itemIds = sortedUnique(events.filter(isStatusEvent).flatMap(itemsOf));
      return eventStore.model(ValidStatusEventIdsModel, itemIds, deletionEvidenceStream).pipe(
        map((validIds) =>
          events
            .filter((event) => isGitActivityEvent(event) && (!isStatusEvent(event) || validIds.has(event.id)))
            .sort((a, b) => compareEventsByTime(b, a))
            .slice(0, ACTIVITY_FEED_LIMIT),
        ),
      );
    }),
  );
}

/** What arrived before the relays' answer ended still takes a moment to be listed. */
const LISTED_WITHIN_MS = 300;

/** What somebody did lately about issues, patches and pull requests. */
export function useUserGitActivity(pubkey: string): ListReading<NostrEvent> {
  const data = useUserDataLoader(pubkey); // tells where they publish
  const found = use$(
    () =>
      combineLatest({
        pubkey: of(pubkey),
        reading: readActivity(pubkey).pipe(delay(LISTED_WITHIN_MS)),
        events: activityOf(pubkey),
      }),
    [pubkey],
  );
  if (found?.pubkey !== pubkey) return "loading";
  return whatIsKnown(found.events, combineReadings([data, found.reading]));
}
