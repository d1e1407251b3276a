import type { Filter } from "applesauce-core/helpers/filter";
import { combineLatest, concat, defer, filter, map, mergeMap, Observable, Subject, takeWhile } from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { gather } from "@/lib/gather";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedUnique, unique } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { storedPeople } from "../finding/stored-announcements";

interface Wanted {
  readonly pubkey: string;
  readonly identifier: string;
  /** Those that the repository declares, as far as it is known. */
  readonly relays: readonly string[];
}

/** Somebody who matters for a repository. */
interface Person {
  readonly author: string;
  readonly identifier: string;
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
/** Relays refuse long requests, and one announcement may name dozens of people. */
const MOST_PEOPLE_ASKED = 500;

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
  const askAbout = (people: readonly Person[]) => {
    const authors = unique(people.map(({ author }) => author));
    const addresses = people.map(({ author, identifier }) => repoCoordinate(author, identifier));
    const found = people.flatMap(
      ({ author, identifier }) =>
        eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, author, identifier)?.id ?? [],
    );
    return ask([
      { kinds: [REPO_ANNOUNCEMENT_KIND], authors, "#d": identifiers },
      { kinds: [DELETION_KIND], authors, "#a": unique(addresses) },
      ...(found.length > 0 ? [{ kinds: [DELETION_KIND], authors, "#e": unique(found) }] : []),
    ]);
  };
  // Relays give some hundred events for one question, and strangers may announce more of the same name.
  const ofPeople = defer(() => {
    const people = wanted.flatMap(({ pubkey, identifier }) =>
      Array.from(storedPeople(eventStore, pubkey, identifier), (author) => ({ author, identifier })),
    );
    return combineLatest(slicesOf(people, MOST_PEOPLE_ASKED).map(askAbout)).pipe(map(combineReadings));
  });
  return concat(announcements.pipe(filter((reading) => reading === "loading")), ofPeople).pipe(
    map((reading) => ({ wanted, reading })),
  );
}
