import type { Filter } from "applesauce-core/helpers/filter";
import { concat, defer, filter, map, mergeMap, Observable, of, Subject, takeWhile } from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { announcementCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { gather } from "@/lib/gather";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedUnique, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { storedAnnouncements } from "../finding/stored-announcements";

interface Wanted {
  readonly pubkey: string;
  readonly identifier: string;
  /** Those that the repository declares, as far as it is known. */
  readonly relays: readonly string[];
}

interface Search {
  readonly wanted: readonly Wanted[];
  readonly reading: Reading;
}

// A list may hold hundreds of repositories. One search for each would open thousands of requests, so those that are
// wanted at about the same time travel together.
const SEARCHED_TOGETHER = 100;
const SEARCHES_AT_ONCE = 2;
/** Browsers open some 250 sockets in all, and index relays have nearly all announcements anyway. */
const MAX_DECLARED_RELAYS = 30;

const wanted$ = new Subject<Wanted>();
const searches$ = new Subject<Search>();
let isRunning = false;

/** Asks relays for all announcements of a repository. Ends when they have answered, failed, or had their time. */
export function searchAnnouncements(wanted: Wanted): Observable<Reading> {
  return new Observable((subscriber) => {
    if (!isRunning) {
      isRunning = true;
      wanted$
        .pipe(gather(100, SEARCHED_TOGETHER), mergeMap(searchTogether, SEARCHES_AT_ONCE))
        .subscribe(searches$);
    }
    subscriber.add(
      searches$
        .pipe(
          filter((search) => search.wanted.includes(wanted)),
          map(({ reading }) => reading),
          takeWhile((reading) => reading === "loading", true),
        )
        .subscribe(subscriber),
    );
    wanted$.next(wanted);
  });
}

function searchTogether(wanted: readonly Wanted[]): Observable<Search> {
  const isConnected = (url: string) => relayPool.relays.get(url)?.connected ?? false;
  const declared = uniqueWebSocketRelayUrls(wanted.flatMap(({ relays }) => relays))
    .sort((a, b) => Number(isConnected(b)) - Number(isConnected(a)))
    .slice(0, MAX_DECLARED_RELAYS);
  const relays = unique([...gitIndexRelaysSetting.value, ...extraRelaysSetting.value, ...declared]);
  const identifiers = sortedUnique(wanted.map(({ identifier }) => identifier));
  const ask = (filters: Filter[]) =>
    readFromRelays(relayPool, relays, filters, eventStore).pipe(
      takeWhile((reading) => reading === "loading", true),
    );

  const announcements = ask([{ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": identifiers }]);
  const deletions = defer(() => {
    const found = wanted.flatMap(({ pubkey, identifier }) =>
      storedAnnouncements(eventStore, pubkey, identifier),
    );
    const authors = unique(found.map(({ pubkey }) => pubkey));
    const addresses = found.map(announcementCoordinate);
    if (found.length === 0) return of<Reading>("read");
    return ask([
      { kinds: [DELETION_KIND], authors, "#a": unique(addresses) },
      { kinds: [DELETION_KIND], authors, "#e": unique(found.map(({ id }) => id)) },
    ]);
  });
  return concat(announcements.pipe(filter((reading) => reading === "loading")), deletions).pipe(
    map((reading) => ({ wanted, reading })),
  );
}
