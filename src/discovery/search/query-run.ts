import { combineLatest, map, Observable } from "rxjs";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { admitPrivateRelayEvent } from "@/git/access/private-relay-session";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { type AnnouncementPagesInput, readAnnouncementPages } from "./announcement-pages";
import { type PeopleSearchInput, searchPeople } from "./people-search";
import { type RelayStatuses, StatusesWhileSearching } from "./relay-statuses";

/** What relays have answered so far, to a query or when asked for the newest repositories. */
export interface RelayAnswer {
  /** Of the relays that hold announcements. */
  readonly relayStatuses: RelayStatuses;
  /** Of the relays that search for people. */
  readonly profileRelayStatuses: RelayStatuses;
  /** What comes next may change the answer as a whole. */
  readonly isLoading: boolean;
  readonly mayHaveMore: boolean;
  /** The addresses of the announcements that relays found. */
  readonly found: ReadonlySet<string>;
  /** Whose repositories belong to the answer. */
  readonly people: ReadonlySet<string>;
}

export interface QueryRunInput extends PeopleSearchInput {
  /** The relays that can search. */
  readonly searchRelays: readonly string[];
  /** Those that can't: what they hold is searched here. */
  readonly privateServices: readonly string[];
  readonly nextPage$: Observable<unknown>;
}

/** Searches for repositories by their texts, and by the names of their people, for as long as somebody listens. */
export function createQueryRun(input: QueryRunInput): Observable<RelayAnswer> {
  const { query, searchRelays, privateServices, privateRelays, nextPage$ } = input;
  return combineLatest([
    readAnnouncementPages({ relays: searchRelays, privateRelays, search: query, nextPage$ }),
    readPrivateServices(privateServices),
    searchPeople(input),
  ]).pipe(
    map(([pages, services, { relayStatuses: profileRelayStatuses, people, isDone }]) => ({
      relayStatuses: new Map([...pages.relayStatuses, ...services.relayStatuses]),
      profileRelayStatuses,
      isLoading: pages.isReading || !services.isDone || !(isDone || pages.received.size > 0),
      mayHaveMore: pages.mayHaveMore,
      found: pages.received,
      people,
    })),
  );
}

/** Lists the newest announcements of the relays, for as long as somebody listens. */
export function createListingRun(input: AnnouncementPagesInput): Observable<RelayAnswer> {
  return readAnnouncementPages(input).pipe(
    map(({ relayStatuses, isReading, mayHaveMore, received }) => ({
      relayStatuses,
      profileRelayStatuses: new Map(),
      isLoading: isReading,
      mayHaveMore,
      found: received,
      people: new Set(),
    })),
  );
}

/** Brings all announcements of the private services into the event store. */
function readPrivateServices(
  relays: readonly string[],
): Observable<{ relayStatuses: RelayStatuses; isDone: boolean }> {
  return new Observable((subscriber) => {
    const statuses = new StatusesWhileSearching(relays);
    let isDone = relays.length === 0;
    const tell = () => subscriber.next({ relayStatuses: statuses.snapshot(), isDone });
    const conclude = (relay: string, status: "success" | "error") => {
      statuses.conclude(relay, status);
      tell();
    };
    tell();
    const announcements = [{ kinds: [REPO_ANNOUNCEMENT_KIND] }];
    subscriber.add(
      resilientSubscription(relayPool, relays, announcements, {
        paginate: "all",
        onRelayEose: (relay) => conclude(relay, "success"),
        onRelayError: (relay) => conclude(relay, "error"),
      }).subscribe((event) => {
        if (event === "EOSE") {
          isDone = true;
          tell();
        } else if (admitPrivateRelayEvent(event, relays)) eventStore.add(event);
      }),
    );
  });
}
