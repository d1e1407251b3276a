import { combineLatest, defer, ignoreElements, map, merge, type Observable, startWith, tap } from "rxjs";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { admitPrivateRelayEvent } from "@/git/access/private-relay-session";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { type ProgressByRelay, RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { type AnnouncementPagesInput, readAnnouncementPages } from "./announcement-pages";
import { type PeopleSearchInput, searchPeople } from "./people-search";

/** What relays have answered so far, to a query or when asked for the newest repositories. */
export interface QueryAnswer {
  /** Those that hold announcements. */
  readonly relays: ProgressByRelay;
  /** Those that search for people. */
  readonly profileRelays: ProgressByRelay;
  /** What comes next may change the answer as a whole. */
  readonly isLoading: boolean;
  readonly mayHaveMore: boolean;
  /** The addresses of the announcements that relays found. */
  readonly found: ReadonlySet<string>;
  /** Whose repositories belong to the answer. */
  readonly people: ReadonlySet<string>;
}

interface QueryRunInput extends PeopleSearchInput {
  /** The relays that can search. */
  readonly searchRelays: readonly string[];
  /** Those that can't: what they hold is searched here. */
  readonly privateServices: readonly string[];
  readonly nextPage$: Observable<unknown>;
}

/** Searches for repositories by their texts, and by the names of their people, for as long as somebody listens. */
export function createQueryRun(input: QueryRunInput): Observable<QueryAnswer> {
  const { query, searchRelays, privateServices, privateRelays, nextPage$ } = input;
  return combineLatest([
    readAnnouncementPages({ relays: searchRelays, privateRelays, search: query, nextPage$ }),
    readPrivateServices(privateServices),
    searchPeople(input),
  ]).pipe(
    map(([pages, services, { relays: profileRelays, people, isDone }]) => ({
      relays: new Map([...pages.relays, ...services]),
      profileRelays,
      isLoading:
        pages.isReading ||
        [...services.values()].some(({ isAwaited }) => isAwaited) ||
        !(isDone || pages.received.size > 0),
      mayHaveMore: pages.mayHaveMore,
      found: pages.received,
      people,
    })),
  );
}

/** Lists the newest announcements of the relays, for as long as somebody listens. */
export function createListingRun(input: AnnouncementPagesInput): Observable<QueryAnswer> {
  return readAnnouncementPages(input).pipe(
    map(({ relays, isReading, mayHaveMore, received }) => ({
      relays,
      profileRelays: new Map(),
      isLoading: isReading,
      mayHaveMore,
      found: received,
      people: new Set(),
    })),
  );
}

/** Brings all announcements of the private services into the event store. */
function readPrivateServices(relays: readonly string[]): Observable<ProgressByRelay> {
  return defer(() => {
    const progress = new RelayProgress();
    const announcements = [{ kinds: [REPO_ANNOUNCEMENT_KIND] }];
    const storing = resilientSubscription(relayPool, relays, announcements, {
      paginate: "all",
      progress,
    }).pipe(
      tap((event) => admitPrivateRelayEvent(event, relays) && eventStore.add(event)),
      ignoreElements(),
    );
    const told = progress.changes$.pipe(
      startWith(undefined),
      map(() => new Map(progress.relays)),
    );
    return merge(storing, told);
  });
}
