import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { defer, distinctUntilChanged, filter, Observable, Subject, startWith, switchMap, tap } from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { resilientSubscription } from "./many-relays-subscription";
import type { EventSink, SettlementOptions } from "./relay-settlement";
import { MAX_SETTLE_TIME_MS } from "./settle-tracker";

/** Only of what was "read" can be said that there is nothing: "unread" means that no relay has answered. */
export type ReadingState = "loading" | "read" | "unread";

/** Undefined while loading. */
export type ListReading<Item> = readonly Item[] | "unread" | undefined;

/** What is at hand shows in any case. That there is nothing is only known once it has been read. */
export function whatIsKnown<Item>(
  items: readonly Item[] | undefined,
  state: ReadingState,
): ListReading<Item> {
  if (items?.length || state === "read") return items;
  return state === "unread" ? "unread" : undefined;
}

/** One state for what is read in several places. */
export function combineReadings(states: readonly ReadingState[]): ReadingState {
  if (states.includes("loading")) return "loading";
  return states.includes("read") ? "read" : "unread";
}

const retries$ = new Subject<void>();

/** Asks again for all that no relay has answered yet. */
export function retryUnread(): void {
  retries$.next();
}

/**
 * Brings events into a store, and goes on listening. It is over when every relay has answered, failed, or had its time;
 * an answer that comes later still counts.
 */
export function readFromRelays(
  pool: RelayPool,
  relays: readonly string[],
  filters: Filter[],
  store: EventSink,
  options: SettlementOptions = {},
): Observable<ReadingState> {
  return defer(() => {
    let state: ReadingState = "loading";
    return retries$.pipe(
      filter(() => state === "unread"),
      startWith("first"),
      switchMap(() => ask(pool, uniqueWebSocketRelayUrls(relays), filters, store, options)),
      distinctUntilChanged(),
      tap((current) => {
        state = current;
      }),
    );
  });
}

function ask(
  pool: RelayPool,
  relays: readonly string[],
  filters: Filter[],
  store: EventSink,
  { paginate = false }: SettlementOptions,
): Observable<ReadingState> {
  return new Observable((subscriber) => {
    const awaited = new Set(relays);
    let hasAnswer = false;
    const tell = () => subscriber.next(awaited.size > 0 ? "loading" : hasAnswer ? "read" : "unread");
    const isDone = (relay: string) => {
      awaited.delete(relay);
      tell();
    };
    tell();
    const limit = setTimeout(() => {
      awaited.clear();
      tell();
    }, MAX_SETTLE_TIME_MS);
    subscriber.add(() => clearTimeout(limit));
    subscriber.add(
      resilientSubscription(pool, relays, filters, {
        settle: false,
        paginate: paginate && "all",
        onRelayEose: () => {
          hasAnswer = true;
          tell();
        },
        onRelaySettle: isDone,
        onRelayError: isDone,
      }).subscribe((event) => {
        if (event !== "EOSE") store.add(event);
      }),
    );
  });
}
