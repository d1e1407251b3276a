import { getEventUID } from "applesauce-core/helpers/event";
import { asapScheduler, map, merge, Observable, observeOn, Subject, startWith } from "rxjs";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { admitPrivateRelayEvent } from "@/git/access/private-relay-session";
import { calmly } from "@/lib/calmly";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { type ProgressByRelay, RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { isLikelyAnswer, searchTerms } from "./search-matching";

/** How many announcements a relay is asked for at a time, and how many repositories show at first. */
export const PAGE_SIZE = 20;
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
  readonly relays: ProgressByRelay;
  readonly isReading: boolean;
  readonly mayHaveMore: boolean;
  /** The addresses of all announcements that came and belong to the answer. */
  readonly received: ReadonlySet<string>;
}

/** Brings announcements from relays into the event store, one page of each relay at a time. */
export function readAnnouncementPages(input: AnnouncementPagesInput): Observable<AnnouncementPages> {
  return new Observable((subscriber) => {
    const progress = new RelayProgress();
    const received = new Set<string>();
    const changed$ = new Subject<void>();
    const askForPage$ = new Subject<void>();
    let isReading = true;
    let isPageAsked = true;
    let mayHaveMore = true;
    let countOfPage = 0;
    let receivedBefore = 0;
    let pagesInVain = 0;

    const isPageAwaited = () =>
      [...progress.relays.values()].some(({ state, isAwaited }) => isAwaited || state === "asking");
    function endPage() {
      isReading = false;
      mayHaveMore = countOfPage >= PAGE_SIZE;
      if (received.size > receivedBefore) pagesInVain = 0;
      else if (mayHaveMore && ++pagesInVain < MOST_PAGES_IN_VAIN) startNextPage();
    }
    function startNextPage() {
      countOfPage = 0;
      receivedBefore = received.size;
      isReading = true;
      isPageAsked = false;
      changed$.next();
      // The page before may be about to end.
      queueMicrotask(() => {
        isPageAsked = true;
        askForPage$.next();
      });
    }

    subscriber.add(
      changed$
        .pipe(
          startWith(undefined),
          calmly(CHANGES_GATHERED_MS),
          map(() => ({
            relays: new Map(progress.relays),
            isReading,
            mayHaveMore,
            received: new Set(received),
          })),
        )
        .subscribe(subscriber),
    );
    subscriber.add(
      merge(progress.changes$, askForPage$)
        .pipe(observeOn(asapScheduler)) // once all relays have heard that a page is wanted
        .subscribe(() => {
          if (isReading && isPageAsked && !isPageAwaited()) endPage();
          changed$.next();
        }),
    );
    const { search = "", privateRelays } = input;
    const terms = searchTerms(search);
    const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], limit: PAGE_SIZE, ...(search && { search }) };
    subscriber.add(
      resilientSubscription(relayPool, input.relays, [filter], {
        limit: PAGE_SIZE,
        manualPaginate$: askForPage$,
        retryCount: Number.POSITIVE_INFINITY,
        progress,
      }).subscribe((event) => {
        if (!admitPrivateRelayEvent(event, privateRelays)) return;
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
  });
}
