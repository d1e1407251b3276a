import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  asapScheduler,
  concat,
  defer,
  EMPTY,
  exhaustMap,
  filter,
  merge,
  mergeMap,
  NEVER,
  type Observable,
  observeOn,
  retry,
  Subject,
  startWith,
  switchMap,
  takeUntil,
  takeWhile,
  tap,
  throwError,
} from "rxjs";
import { unixNow } from "@/lib/newest-first";
import { appResumeSignal } from "./app-resume-signal";
import { type Crowd, OlderPages, SMALLEST_PAGE } from "./older-pages";
import type { RelayProgress } from "./relay-progress";
import { queryRelay, resilientSingleRelayRequest } from "./relay-query";
import { readRestOfCrowd } from "./rest-of-crowd";
import {
  ClosedByRelayError,
  cooledDown,
  finalRefusal,
  type RetryDelay,
  rateLimitCooldownRemaining,
  stateAfter,
  timeToRetry,
} from "./when-to-ask-again";

export interface OneRelayOptions {
  /** End at the end of stored events. */
  autoClose: boolean;
  /** After a gap, ask only for what is new since; otherwise for everything again. */
  reconnect: boolean;
  /** Catch up when the app returns to the foreground. */
  gapFill: boolean;
  /** How many seconds before the newest event seen a gap may have begun. */
  gapFillBuffer: number;
  /** Load older pages until there are no more ("all"), or until two pages' worth of events has come. */
  paginate: boolean | "all";
  /** The part of the query that older pages are wanted of, when it isn't the whole. */
  pagedFilters?: () => Filter[];
  /** What must not get lost among more events of one second than a relay gives out. */
  besideCrowd?: ((crowd: readonly NostrEvent[], filter: Filter) => Filter[]) | undefined;
  /** Load an older page at each of these triggers. */
  manualPaginate$?: Observable<unknown>;
  /** The size of a page. */
  limit: number;
  /** How many retries the relay gets before its first answer; after that there is no limit. */
  retryCount: number;
  retryDelay: RetryDelay;
  /** Is told how the relay stands to the question. */
  progress?: RelayProgress | undefined;
  /** All that was published before this time has been read already. */
  readUntil?: number;
  /** Sends the query again, with whatever has joined it. */
  restart$?: Observable<unknown>;
}

/**
 * A subscription on one relay that outlives lost connections, refusals and absences of the app. It never fails; when
 * the relay has to be given up, it ends. The filters are asked for anew with every request.
 */
export function subscribeOneRelay(
  pool: RelayPool,
  url: string,
  filters: () => Filter[],
  options: OneRelayOptions,
): Observable<NostrEvent> {
  return defer(() => new OneRelaySubscription(pool, url, filters, options).run());
}

/** A relay that ends a request sooner than this after its answer will do so again. */
const STEADY_AFTER_MS = 3000;

/**
 * What people sign without a network reaches relays late, also while this page is cut off from them. Few write more in a
 * day than the newest events that a relay is asked for anyway.
 */
const SIGNED_EARLIER_S = 86_400;

/** A request for an older page has ended without one. */
const NO_PAGE = { state: "refused", refusal: "permanent" } as const;

/** One request follows the other, each of them a cycle. Older pages are read beside them. */
class OneRelaySubscription {
  #pool: RelayPool;
  #url: string;
  #filters: () => Filter[];
  #options: OneRelayOptions;

  /** Failures in a row. */
  #attempts = 0;
  #hasAnswered = false;
  /** When the request that is open came to the end of its stored events. */
  #answeredAt: number | undefined;
  #newestSeen: number | undefined;
  /** Of what was published before, nothing is missing. */
  #readUntil: number | undefined;
  /** The relay may have got events that it couldn't send on. */
  #wasCutOff = false;
  #firstPages: OlderPages | undefined;
  #latestPages: OlderPages | undefined;

  #answers$ = new Subject<OlderPages>();
  #end$ = new Subject<void>();

  constructor(pool: RelayPool, url: string, filters: () => Filter[], options: OneRelayOptions) {
    this.#pool = pool;
    this.#url = url;
    this.#filters = filters;
    this.#options = options;
    this.#readUntil = options.readUntil;
  }

  run(): Observable<NostrEvent> {
    const { gapFill, restart$ = EMPTY, manualPaginate$ = EMPTY } = this.#options;
    const cycles = defer(() => this.#runCycle()).pipe(
      retry({ delay: (error) => this.#afterFailure(error) }),
      tap({ complete: () => this.#end$.next() }),
    );
    const resumes = appResumeSignal.pipe(
      filter(() => gapFill && this.#answeredAt !== undefined), // the connection may have died unnoticed
      tap(() => {
        this.#wasCutOff = true;
      }),
    );
    return merge(
      this.#answers$.pipe(
        observeOn(asapScheduler), // the request that was answered is closed first
        mergeMap((pages) => this.#readOn(pages)),
      ),
      manualPaginate$.pipe(exhaustMap(() => this.#loadOlderPage())),
      merge(restart$, resumes).pipe(
        startWith("first"),
        switchMap(() => cycles),
      ),
    ).pipe(takeUntil(this.#end$));
  }

  #runCycle(): Observable<NostrEvent> {
    const { autoClose, progress } = this.#options;
    this.#answeredAt = undefined;
    if (rateLimitCooldownRemaining(this.#url) > 0)
      progress?.fails(this.#url, { state: "refused", refusal: "rate-limited" });
    const { filters, pages } = this.#nextQuery();
    this.#latestPages = pages;
    this.#firstPages ??= pages;
    const query = defer(() => {
      progress?.asks(this.#url);
      return queryRelay(this.#pool, this.#url, filters);
    });
    const afterQuery = defer(() => {
      const failure = new ClosedByRelayError(this.#url);
      if (!autoClose) return throwError(() => failure);
      if (this.#answeredAt !== undefined) return NEVER; // it ends with the last of its pages
      progress?.fails(this.#url, stateAfter(failure));
      return EMPTY;
    });
    const answer = cooledDown(this.#url).pipe(
      switchMap(() => query),
      takeWhile((message) => !autoClose || message !== "EOSE", true),
    );
    return concat(answer, afterQuery).pipe(
      filter((message): message is NostrEvent => {
        const isEvent = message !== "EOSE";
        // An event dated in the future must not hide what others publish until then.
        if (isEvent)
          this.#newestSeen = Math.max(this.#newestSeen ?? 0, Math.min(message.created_at, unixNow()));
        if (this.#answeredAt === undefined) {
          pages.see(message);
          if (!isEvent) this.#onAnswer(pages);
        }
        return isEvent;
      }),
    );
  }

  /**
   * Asks for everything, or for the gap and what comes from now on. Relays apply `since` to new events too, and would
   * keep back those that arrive long after they were signed. So the newest are asked for, whatever their date, and
   * older pages lead from there to where the gap began.
   */
  #nextQuery(): { filters: Filter[]; pages: OlderPages } {
    const { reconnect, gapFillBuffer, paginate, pagedFilters, besideCrowd, limit: pageSize } = this.#options;
    const common = { pageSize, ...(besideCrowd && { besideCrowd }) };
    const filters = this.#filters();
    // Relays send the newest first: after half an answer the gap still begins where it did.
    if (this.#latestPages?.state === "read") this.#readUntil = this.#newestSeen ?? this.#readUntil;
    if (reconnect && this.#readUntil !== undefined) {
      const since = this.#readUntil - (this.#wasCutOff ? SIGNED_EARLIER_S : gapFillBuffer);
      return {
        filters: filters.map((filter) => ({ ...filter, limit: SMALLEST_PAGE })),
        pages: new OlderPages(filters, { ...common, enough: Number.POSITIVE_INFINITY, since }),
      };
    }
    const enough = paginate === "all" ? Number.POSITIVE_INFINITY : paginate ? 2 * pageSize : 0;
    return { filters, pages: new OlderPages(pagedFilters?.() ?? filters, { ...common, enough }) };
  }

  #onAnswer(pages: OlderPages): void {
    this.#hasAnswered = true;
    this.#answeredAt = Date.now();
    this.#answers$.next(pages);
  }

  #readOn(pages: OlderPages): Observable<NostrEvent> {
    const { progress } = this.#options;
    if (pages.state === "more") {
      progress?.tellsPart(this.#url);
      return concat(
        pages.load(this.#requestPage),
        defer(() => this.#readOn(pages)),
      );
    }
    const isRead = pages.state === "read"; // otherwise a page didn't come
    if (isRead) this.#wasCutOff = false;
    // The relay may have been lost meanwhile: then the next answer tells.
    if (pages === this.#latestPages && this.#answeredAt !== undefined) {
      if (isRead) progress?.tellsAll(this.#url);
      else progress?.fails(this.#url, NO_PAGE);
    }
    if (this.#options.autoClose) this.#end$.next();
    return EMPTY;
  }

  #loadOlderPage(): Observable<NostrEvent> {
    const { progress } = this.#options;
    const pages = this.#firstPages;
    if (!pages || !this.#hasAnswered) return EMPTY;
    progress?.tellsPart(this.#url);
    return pages.load(this.#requestPage).pipe(
      tap({
        complete: () => {
          if (pages.state === "unfinished") progress?.fails(this.#url, NO_PAGE);
          else progress?.tellsAll(this.#url);
        },
      }),
    );
  }

  #requestPage = (filters: Filter[], crowds: readonly Crowd[]): Observable<NostrEvent | "EOSE"> => {
    const { retryCount, retryDelay } = this.#options;
    return concat(
      ...crowds.map((crowd) => readRestOfCrowd(this.#pool, this.#url, crowd)),
      resilientSingleRelayRequest(this.#pool, this.#url, filters, { retryCount, retryDelay }),
    );
  };

  /** Emits when the next cycle is due; ends without a word when there is none. */
  #afterFailure(error: unknown): Observable<unknown> {
    const { retryCount, retryDelay, progress } = this.#options;
    const state = stateAfter(error);
    this.#wasCutOff = true;
    const refusal = finalRefusal(error, this.#url);
    if (refusal) console.debug(`[resilientSubscription] ${refusal} — settling`);
    if (Date.now() - (this.#answeredAt ?? Number.POSITIVE_INFINITY) > STEADY_AFTER_MS) this.#attempts = 0;
    this.#answeredAt = undefined;
    const givesUp = refusal !== undefined || (++this.#attempts > retryCount && !this.#hasAnswered);
    const isAskedSoon = !givesUp && state.state === "refused" && state.refusal !== "rate-limited";
    if (isAskedSoon) progress?.stumbles(this.#url, state);
    else progress?.fails(this.#url, state);
    return givesUp ? EMPTY : timeToRetry(this.#pool, this.#url, error, this.#attempts, retryDelay);
  }
}
