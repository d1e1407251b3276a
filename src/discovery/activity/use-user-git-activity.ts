import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import {
  combineLatest,
  delay,
  distinctUntilChanged,
  map,
  type Observable,
  of,
  startWith,
  switchMap,
} from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { isStatusEvent } from "@/events/items/status-event";
import { getRepoRelays } from "@/events/repository/announcement";
import { compareEventsByTime } from "@/lib/newest-first";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { watchOutboxes } from "@/nostr/loaders/find-mailboxes";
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
import { GIT_ACTIVITY_KINDS, isGitActivityEvent } from "./activity-events";

const ACTIVITY_FEED_LIMIT = 50;
/** Announcements may name any number of relays, and browsers open some 250 sockets in all. */
const MOST_REPOSITORY_RELAYS = 30;

/** The person's events of these kinds that the store holds. */
const storedEvents = (kinds: readonly number[], pubkey: string) =>
  watchStoredEvents(eventStore, [{ kinds: [...kinds], authors: [pubkey] }]);

/** Brings what the person did into the store. */
function readActivity(pubkey: string): Observable<Reading> {
  const activityRelays$ = combineLatest([gitIndexRelaysSetting, watchOutboxes([pubkey])]).pipe(
    map(([index, outboxes]) => uniqueWebSocketRelayUrls([...index, ...outboxes])),
    distinctUntilChanged(sameStringList),
  );
  const repositoryRelays$ = storedEvents([REPO_ANNOUNCEMENT_KIND], pubkey).pipe(
    map((announcements) =>
      uniqueWebSocketRelayUrls(announcements.flatMap(getRepoRelays)).slice(0, MOST_REPOSITORY_RELAYS),
    ),
    distinctUntilChanged(sameStringList),
  );
  const theirs = [{ kinds: [...GIT_ACTIVITY_KINDS], authors: [pubkey], limit: ACTIVITY_FEED_LIMIT }];
  const relays$ = combineLatest([activityRelays$, repositoryRelays$]).pipe(map((lists) => lists.flat()));
  const reading$ = withDevice(readFromRelays(relayPool, relays$, theirs, eventStore), theirs, eventStore);
  return reading$.pipe(startWith<Reading>("loading"));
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
