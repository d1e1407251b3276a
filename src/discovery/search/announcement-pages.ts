import { getEventUID } from "applesauce-core/helpers/event";
import { map, Observable, Subject, startWith } from "rxjs";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { admitPrivateRelayEvent } from "@/git/access/private-relay-session";
import { calmly } from "@/lib/calmly";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { type RelayStatuses, StatusesWhileSearching } from "./relay-statuses";
import { isLikelyAnswer, searchTerms } from "./search-matching";

/** How many announcements a relay is asked for at a time, and how many repositories show at first. */
export const PAGE_SIZE = 20;
/** Nobody waits longer for the slower relays. */
export const PAGE_WITHIN_MS = 5_000;
export const CHANGES_GATHERED_MS = 50;
/** So many pages without anything that was searched for are read before somebody is told that there is nothing. */
const MOST_PAGES_IN_VAIN = 10;

export interface AnnouncementPagesInput {
  readonly relays: readonly string[];
  /** Those among them whose answers must not be taken for public. */
  readonly privateRelays: readonly string[];
  /** What the relays shall search for; they list the newest announcements without it. */
  readonly search?: string;
  readonly nextPage$: Observable<unknown>;
}

export interface AnnouncementPages {
  readonly relayStatuses: RelayStatuses;
  readonly isReading: boolean;
  readonly mayHaveMore: boolean;
  /** The addresses of all announcements that came and belong to the answer. */
  readonly received: ReadonlySet<string>;
}

/** Brings announcements from relays into the event store, one page of each relay at a time. */
export function readAnnouncementPages(input: AnnouncementPagesInput): Observable<AnnouncementPages> {
  return new Observable((subscriber) => {
    const relays = uniqueWebSocketRelayUrls(input.relays);
    const statuses = new StatusesWhileSearching(relays);
    const received = new Set<string>();
    const changed$ = new Subject<void>();
    const askForPage$ = new Subject<void>();
    /** Relays whose current page is still to come. */
    let awaited = new Set(relays);
    let isReading = true;
    let mayHaveMore = true;
    let countOfPage = 0;
    let receivedBefore = 0;
    let pagesInVain = 0;
    let limit: ReturnType<typeof setTimeout> | undefined;

    function startPage(from: readonly string[]) {
      awaited = new Set(from);
      countOfPage = 0;
      receivedBefore = received.size;
      isReading = true;
      limit = setTimeout(endPage, PAGE_WITHIN_MS);
      if (awaited.size === 0) endPage();
      changed$.next();
    }
    function endPage() {
      clearTimeout(limit);
      isReading = false;
      mayHaveMore = countOfPage >= PAGE_SIZE;
      if (received.size > receivedBefore) pagesInVain = 0;
      else if (mayHaveMore && ++pagesInVain < MOST_PAGES_IN_VAIN) startNextPage();
      changed$.next();
    }
    function startNextPage() {
      const answering = statuses.snapshot();
      startPage(relays.filter((relay) => answering.get(relay) === "success"));
      queueMicrotask(() => askForPage$.next()); // the page before may be about to end
    }
    function pageCameFrom(relay: string) {
      if (awaited.delete(relay) && awaited.size === 0) endPage();
    }
    function conclude(relay: string, status: "success" | "error") {
      const isFirstPage = statuses.snapshot().get(relay) === "searching";
      statuses.conclude(relay, status);
      if (isFirstPage) pageCameFrom(relay);
      changed$.next();
    }

    subscriber.add(
      changed$
        .pipe(
          startWith(undefined),
          calmly(CHANGES_GATHERED_MS),
          map(() => ({
            relayStatuses: statuses.snapshot(),
            isReading,
            mayHaveMore,
            received: new Set(received),
          })),
        )
        .subscribe(subscriber),
    );
    startPage(relays);
    const { search = "", privateRelays } = input;
    const terms = searchTerms(search);
    const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], limit: PAGE_SIZE, ...(search && { search }) };
    subscriber.add(
      resilientSubscription(relayPool, relays, [filter], {
        limit: PAGE_SIZE,
        manualPaginate$: askForPage$,
        onRelayEose: (relay) => conclude(relay, "success"),
        onRelayError: (relay) => conclude(relay, "error"),
        onRelaySettle: (relay) => conclude(relay, "error"), // unless it has answered before: it refuses for now
        onOlderPage: pageCameFrom,
      }).subscribe((event) => {
        if (event === "EOSE" || !admitPrivateRelayEvent(event, privateRelays)) return;
        countOfPage++; // also what was deleted: the relay may have more
        if (eventStore.add(event) && isLikelyAnswer(event, terms)) received.add(getEventUID(event));
        changed$.next();
      }),
    );
    subscriber.add(
      input.nextPage$.subscribe(() => {
        if (!isReading && mayHaveMore) startNextPage();
      }),
    );
    subscriber.add(() => clearTimeout(limit));
  });
}
