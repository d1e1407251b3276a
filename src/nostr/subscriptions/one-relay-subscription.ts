import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  concat,
  defer,
  EMPTY,
  exhaustMap,
  filter,
  finalize,
  map,
  merge,
  NEVER,
  type Observable,
  of,
  repeat,
  retry,
  Subject,
  startWith,
  switchMap,
  takeUntil,
  tap,
  throwError,
} from "rxjs";
import { unixNow } from "@/lib/newest-first";
import { appResumeSignal } from "./app-resume-signal";
import { OlderPages } from "./older-pages";
import { cooledDown, queryRelay, resilientSingleRelayRequest, timeToRetry } from "./relay-query";
import { NO_SETTLE_TRACKER, type SettleTracker } from "./settle-tracker";
import {
  ClosedByRelayError,
  finalRefusal,
  type RetryDelay,
  rateLimitCooldownRemaining,
  type UnavailableReason,
  unavailableReason,
} from "./when-to-ask-again";

/** How a subscription fares on one relay. Of two reports the one with the higher generation is the later. */
export interface RelayLifecycleEvent {
  relay: string;
  /** "covered" carries the generation of the "initial" or "catching-up" that it concludes. */
  generation: number;
  phase: "initial" | "covered" | "catching-up" | "unavailable" | "stopped";
  /** Only with "unavailable". */
  reason?: UnavailableReason;
}

export interface OneRelayOptions {
  /** End at the end of stored events. */
  autoClose: boolean;
  /** After a gap, ask only for what is new since; otherwise for everything again. */
  reconnect: boolean;
  /** Catch up when the app returns to the foreground. */
  gapFill: boolean;
  /** How many seconds before the newest event seen a gap may have begun. */
  gapFillBuffer: number;
  /** When the first answer was a full page: load one older page, or "all" until one isn't full. */
  paginate: boolean | "all";
  /** Load an older page at each of these triggers. */
  manualPaginate$?: Observable<unknown>;
  /** The size of a page. */
  limit: number;
  /** How many retries the relay gets before its first answer; after that there is no limit. */
  retryCount: number;
  retryDelay: RetryDelay;
  tracker: SettleTracker;
  onRelaySettle?: (relay: string) => void;
  onRelayEose?: (relay: string) => void;
  onRelayError?: (relay: string) => void;
  onRelayLifecycle?: (event: RelayLifecycleEvent) => void;
  nextLifecycleGeneration: () => number;
  /** Called whenever the whole query is sent again. */
  onCycleRestart?: (relay: string) => void;
  /** Makes the whole query be sent again; all that was published before the given time has been seen. */
  restart$?: Observable<number>;
}

export interface RelayQuery {
  filters: Filter[];
  /** Called at the end of stored events. */
  onAnswered?: () => void;
}

/** Makes a new query. With a time given, whatever was answered before need only be asked for what came since. */
export type NextQuery = (since: number | undefined) => RelayQuery;

/**
 * A subscription on one relay that outlives lost connections, refusals and absences of the app. It never fails; when
 * the relay has to be given up, it ends.
 */
export function subscribeOneRelay(
  pool: RelayPool,
  url: string,
  nextQuery: NextQuery,
  options: OneRelayOptions,
): Observable<NostrEvent> {
  return defer(() => new OneRelaySubscription(pool, url, nextQuery, options).run());
}

/** One query follows the other, each of them a cycle. Pages of older events and gap fills run beside them. */
class OneRelaySubscription {
  #pool: RelayPool;
  #url: string;
  #nextQuery: NextQuery;
  #options: OneRelayOptions;

  #cycles = 0;
  /** Failures in a row. */
  #attempts = 0;
  /** Whether the relay ever came to the end of stored events. */
  #covered = false;
  #newestSeen: number | undefined;
  #olderPages: OlderPages | undefined;
  #queryIsOpen = false;
  #gaveUp = false;
  #latestReport: { generation: number; reason?: UnavailableReason } = { generation: 0 };

  #end$ = new Subject<void>();
  #startPaging$ = new Subject<void>();
  #gapRemains$ = new Subject<void>();

  constructor(pool: RelayPool, url: string, nextQuery: NextQuery, options: OneRelayOptions) {
    this.#pool = pool;
    this.#url = url;
    this.#nextQuery = nextQuery;
    this.#options = options;
  }

  run(): Observable<NostrEvent> {
    const { gapFill, onRelayLifecycle, restart$ = EMPTY } = this.#options;
    const pages = this.#startPaging$.pipe(switchMap(() => this.#loadOlderPages()));
    const gapFills = appResumeSignal.pipe(
      filter(() => this.#newestSeen !== undefined || onRelayLifecycle !== undefined),
      switchMap(() => this.#fillGap()),
    );
    const cycles = defer(() => this.#runCycle()).pipe(
      retry({ delay: (error) => this.#afterFailure(error) }),
      tap({ complete: () => this.#end$.next() }),
    );
    const restartedCycles = restart$.pipe(
      tap((seenUntil) => {
        this.#newestSeen = seenUntil;
      }),
      startWith("first"),
      switchMap(() => cycles),
    );
    return merge(pages, gapFill ? gapFills : EMPTY, restartedCycles).pipe(
      takeUntil(this.#end$),
      finalize(() => {
        if (this.#gaveUp) this.#report("unavailable", this.#latestReport.reason ?? "error");
        else this.#report("stopped");
      }),
    );
  }

  #runCycle(): Observable<NostrEvent> {
    const { paginate, manualPaginate$, autoClose, onCycleRestart } = this.#options;
    const url = this.#url;
    if (this.#cycles++ > 0) onCycleRestart?.(url);
    const { filters, onAnswered } = this.#nextQuery(this.#gapStart());
    if (paginate || manualPaginate$) this.#olderPages ??= new OlderPages(filters);
    if (rateLimitCooldownRemaining(url) > 0) {
      this.#report("unavailable", "rate-limited");
      this.#settle();
    }

    let generation = 0;
    let received = 0;
    let newest = 0;
    let answered = false;
    const query = defer(() => {
      generation = this.#report("initial");
      this.#queryIsOpen = true;
      return queryRelay(this.#pool, url, filters);
    }).pipe(
      finalize(() => {
        this.#queryIsOpen = false;
      }),
    );
    const afterQuery = defer(() => {
      if (!autoClose) return throwError(() => new ClosedByRelayError(url));
      return answered ? NEVER : this.#giveUp(); // once it answered, an older page is still loading
    });
    const gapRemains = this.#gapRemains$.pipe(
      map(() => {
        throw new Error(`foreground gap-fill exhausted for ${url}`);
      }),
    );

    return concat(cooledDown(url).pipe(switchMap(() => query)), afterQuery).pipe(
      takeUntil(gapRemains),
      filter((message): message is NostrEvent => {
        if (message === "EOSE") {
          const isFirst = !answered;
          answered = true;
          if (isFirst) {
            if (received > 0) this.#noteTime(newest);
            onAnswered?.();
            this.#onEose(generation, received);
          }
          return false;
        }
        if (answered) {
          this.#noteTime(message.created_at);
        } else {
          received++;
          newest = Math.max(newest, message.created_at);
          this.#olderPages?.see(message);
        }
        return true;
      }),
    );
  }

  #onEose(generation: number, received: number): void {
    const { paginate, manualPaginate$, limit, onRelayEose } = this.#options;
    this.#covered = true;
    this.#attempts = 0;
    this.#reportCovered(generation);
    onRelayEose?.(this.#url);
    if (manualPaginate$) {
      this.#settle();
      this.#startPaging$.next();
    } else if (paginate && received >= limit) this.#startPaging$.next();
    else this.#finishAnswer();
  }

  #finishAnswer(): void {
    this.#settle();
    if (this.#options.autoClose) this.#end$.next();
  }

  /** Emits when the next cycle is due; ends without a word when there is none. */
  #afterFailure(error: unknown): Observable<unknown> {
    const { retryCount, retryDelay } = this.#options;
    const reason = unavailableReason(error);
    this.#report("unavailable", reason);
    const refusal = finalRefusal(error, this.#url);
    if (refusal) console.debug(`[resilientSubscription] ${refusal} — settling`);
    if (refusal || (++this.#attempts > retryCount && !this.#covered)) return this.#giveUp();
    if (reason === "transport") this.#fail();
    if (reason === "rate-limited") this.#settle(); // it takes a minute or more: nobody should wait for it
    return timeToRetry(this.#pool, this.#url, error, this.#attempts, retryDelay);
  }

  #loadOlderPages(): Observable<NostrEvent> {
    const { limit, manualPaginate$, paginate, retryCount, retryDelay, tracker } = this.#options;
    let received = 0;
    const page = defer(() => {
      received = 0;
      tracker.extend(this.#url);
      const request = (filters: Filter[]) =>
        resilientSingleRelayRequest(this.#pool, this.#url, filters, { retryCount, retryDelay });
      return this.#olderPages?.load(limit, request) ?? EMPTY;
    });
    if (manualPaginate$) return manualPaginate$.pipe(exhaustMap(() => page));
    return page.pipe(
      tap(() => received++),
      repeat({ delay: () => (paginate === "all" && received >= limit ? of("next page") : EMPTY) }),
      tap({ complete: () => this.#finishAnswer() }),
    );
  }

  /** Asks for what came while the app was away, beside a main query that may not know its connection is dead. */
  #fillGap(): Observable<NostrEvent> {
    const reportsWanted = this.#options.onRelayLifecycle !== undefined;
    const query = this.#nextQuery(this.#gapStart());
    let generation = this.#report("catching-up");
    let newest = 0;
    let filled = false;
    const isLatest = () => generation === this.#latestReport.generation;

    return subscribeOneRelay(this.#pool, this.#url, () => query, {
      autoClose: true,
      reconnect: false,
      gapFill: false,
      gapFillBuffer: 0,
      paginate: false,
      limit: this.#options.limit,
      retryCount: reportsWanted ? Math.min(Math.max(0, this.#options.retryCount), 3) : 0,
      retryDelay: this.#options.retryDelay,
      tracker: NO_SETTLE_TRACKER,
      nextLifecycleGeneration: () => 0,
      onRelayEose: () => {
        filled = true;
        if (newest > 0) this.#noteTime(newest);
        if (this.#queryIsOpen && isLatest()) this.#reportCovered(generation);
      },
      onRelayLifecycle: ({ phase, reason }) => {
        if (!isLatest()) return;
        if (phase === "unavailable") generation = this.#report("unavailable", reason);
        if (phase === "initial") generation = this.#report("catching-up");
      },
    }).pipe(
      tap({
        next: ({ created_at }) => {
          newest = Math.max(newest, created_at);
        },
        complete: () => {
          if (filled || !reportsWanted || !isLatest()) return;
          if (this.#queryIsOpen) this.#gapRemains$.next();
          else this.#report("unavailable", "error");
        },
      }),
    );
  }

  /**
   * Notes that nothing older is missing. Relays send the newest first, so the events of an answer count only once it
   * is whole: else a second break would leave the rest of the gap open for good. An event dated in the future must not
   * hide what others publish until then.
   */
  #noteTime(time: number): void {
    this.#newestSeen = Math.max(this.#newestSeen ?? 0, Math.min(time, unixNow()));
  }

  #gapStart(): number | undefined {
    if (!this.#options.reconnect || !this.#covered || this.#newestSeen === undefined) return undefined;
    return this.#newestSeen - this.#options.gapFillBuffer;
  }

  #settle(): void {
    this.#options.tracker.settle(this.#url);
    this.#options.onRelaySettle?.(this.#url);
  }

  #fail(): void {
    // In this order: the tracker may conclude at once, and whoever hears of it has to know of the failure by then.
    this.#options.onRelayError?.(this.#url);
    this.#options.tracker.error(this.#url);
  }

  #giveUp(): Observable<never> {
    this.#gaveUp = true;
    this.#fail();
    return EMPTY;
  }

  #report(phase: RelayLifecycleEvent["phase"], reason?: UnavailableReason): number {
    const generation = this.#options.nextLifecycleGeneration();
    this.#latestReport = { generation, ...(reason && { reason }) };
    this.#options.onRelayLifecycle?.({ relay: this.#url, phase, ...this.#latestReport });
    return generation;
  }

  #reportCovered(generation: number): void {
    this.#options.onRelayLifecycle?.({ relay: this.#url, phase: "covered", generation });
  }
}
