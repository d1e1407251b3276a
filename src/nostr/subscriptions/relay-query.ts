import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { AuthRequiredError, type Relay, RelayClosedError, type RelayPool } from "applesauce-relay";
import {
  catchError,
  defer,
  EMPTY,
  filter,
  first,
  map,
  mergeMap,
  type Observable,
  retry,
  skip,
  switchMap,
  takeUntil,
  takeWhile,
  tap,
  throwError,
} from "rxjs";
import { withoutPrivateFilters } from "../private-filter-guard";
import { watchAuthentication } from "../relay-authentication";
import {
  cooledDown,
  DEFAULT_RETRY_COUNT,
  defaultRetryDelay,
  finalRefusal,
  isPermanentClose,
  type RetryDelay,
  TransportError,
  timeToRetry,
} from "./when-to-ask-again";

/**
 * One REQ on one relay: its events, and "EOSE" only where the relay said so. Ends when the relay closes it without
 * a reason; fails with a `RelayClosedError` for a refusal and a `TransportError` for a lost connection.
 *
 * Every request of the client goes through here, so this is where private names are kept from public relays. Where
 * nothing is left to ask, the query fails: such a relay must not count as one that has been read.
 */
export function queryRelay(pool: RelayPool, url: string, filters: Filter[]): Observable<NostrEvent | "EOSE"> {
  return defer(() => {
    const allowed = withoutPrivateFilters(url, filters);
    if (allowed.length === 0)
      return throwError(() => new RelayClosedError("restricted: nothing but private names was asked for"));
    const relay = pool.relay(url);
    const ask = (asked: Filter[]) =>
      relay.req(asked, { waitForAuth: false, reconnect: false }).pipe(
        filter((message) => message.type === "EVENT" || message.type === "EOSE"),
        map((message) => (message.type === "EVENT" ? message.event : "EOSE")),
        // A socket fails with a bare DOM event, not with an error.
        catchError((error) => throwError(() => (error instanceof Error ? error : new TransportError(url)))),
        // A relay refuses what it gets before it has our answer to its challenge.
        retry({ count: 1, delay: (error) => authenticated(relay, error) }),
      );
    const answers = ask(allowed).pipe(
      catchError((error) => {
        // Some relays refuse limits that are not to their liking, and set their own where none is given.
        const mayBeTheLimit = isPermanentClose(error) && allowed.some(({ limit }) => limit !== undefined);
        return mayBeTheLimit ? ask(allowed.map(({ limit, ...rest }) => rest)) : throwError(() => error);
      }),
    );
    // The pool keeps a relay's last error until it opens again. It only counts while the relay is waiting to
    // reconnect: otherwise this very query makes it try.
    const connectionLost = relay.error$.pipe(
      skip(relay.ready ? 1 : 0),
      filter((error) => error !== null),
      mergeMap(() => throwError(() => new TransportError(url))),
    );
    return answers.pipe(takeUntil(connectionLost)); // it never emits, it only fails
  });
}

/** Emits when the relay has accepted our answer; fails with the refusal when there is none. */
function authenticated(relay: Relay, refusal: unknown): Observable<unknown> {
  if (!(refusal instanceof AuthRequiredError)) return throwError(() => refusal);
  return watchAuthentication(relay).pipe(
    first((state) => state !== "pending"),
    map((state) => {
      if (state !== "accepted") throw refusal;
    }),
  );
}

interface SingleRequestOptions {
  /** Retries allowed while the relay hasn't sent anything. */
  retryCount?: number;
  retryDelay?: RetryDelay;
}

/**
 * The stored events of one relay, and "EOSE" when it said that these were all. Ends after them, or when the relay can't
 * be brought to answer. While it is unreachable the request waits, so callers set a time limit of their own.
 */
export function resilientSingleRelayRequest(
  pool: RelayPool,
  url: string,
  filters: Filter[],
  { retryCount = DEFAULT_RETRY_COUNT, retryDelay = defaultRetryDelay }: SingleRequestOptions = {},
): Observable<NostrEvent | "EOSE"> {
  return defer(() => {
    let attempts = 0;
    let answered = false;
    return cooledDown(url).pipe(
      switchMap(() => queryRelay(pool, url, filters)),
      tap(() => {
        answered = true;
      }),
      takeWhile((message) => message !== "EOSE", true),
      retry({
        delay: (error) => {
          attempts++;
          const refusal = finalRefusal(error, url);
          if (refusal) console.debug(`[resilientSingleRelayRequest] ${refusal} — giving up`);
          if (refusal || (!answered && attempts > retryCount)) return EMPTY;
          return timeToRetry(pool, url, error, attempts, retryDelay);
        },
      }),
    );
  });
}
