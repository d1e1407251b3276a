import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import {
  catchError,
  concat,
  concatMap,
  defer,
  EMPTY,
  filter,
  from,
  map,
  Observable,
  tap,
  timeout,
} from "rxjs";
import { without } from "@/lib/sets";
import { withoutPrivateFilters } from "../private-filter-guard";
import { type Crowd, SMALLEST_PAGE } from "./older-pages";
import { PATIENCE_MS } from "./relay-progress";
import { resilientSingleRelayRequest } from "./relay-query";

// Relays give some hundred events at a time, of one second the same ones again and again. Many can compare ids (NIP-77),
// and so tell of the others, whoever wrote them.

const IDS_AT_ONCE = 200;
const COMPARES_IDS = 77;
const COMPARISON_WAIT_MS = 2000;
/** An import may bring thousands. Whoever wants to keep people from what is older could send millions. */
const MOST_OF_CROWD = 5000;

/** What the relay holds of that second beside what is known; nothing when it can't tell. */
export function readRestOfCrowd(pool: RelayPool, url: string, crowd: Crowd): Observable<NostrEvent> {
  const known = new Set(crowd.known.map(({ id }) => id));
  return from(withoutPrivateFilters(url, [crowd.filter])).pipe(
    concatMap((asked) => heldIds(pool, url, asked).pipe(timeout(COMPARISON_WAIT_MS))),
    map((ids) => ids.slice(0, MOST_OF_CROWD).filter((id) => !known.has(id))),
    concatMap((ids) => readInTurn(pool, url, ids)),
    filter((event) => matchFilter(crowd.filter, event)),
    catchError(() => EMPTY), // what is older waits for it
  );
}

/**
 * Whoever names no ids is told all of them, or some ten thousand, in the first answer. With more answers a relay could go
 * on for ever.
 */
function heldIds(pool: RelayPool, url: string, asked: Filter): Observable<string[]> {
  return new Observable((subscriber) => {
    const leaving = new AbortController();
    const relay = pool.relay(url);
    const compare = async () => {
      const isAble = (await relay.getSupported())?.includes(COMPARES_IDS);
      const note = async (_: string[], ids: string[]) => {
        subscriber.next(ids);
        leaving.abort();
      };
      if (isAble) await relay.negentropy([], asked, note, { signal: leaving.signal });
      subscriber.complete();
    };
    compare().catch((error) => subscriber.error(error));
    return () => leaving.abort();
  });
}

/** Ids cost nothing: what a relay doesn't give of those that it says to hold, it is asked for only while it gives others. */
function readInTurn(pool: RelayPool, url: string, ids: readonly string[]): Observable<NostrEvent> {
  const asked = ids.slice(0, IDS_AT_ONCE);
  if (asked.length === 0) return EMPTY;
  const given: string[] = [];
  const page = resilientSingleRelayRequest(pool, url, [{ ids: asked }]).pipe(
    timeout(PATIENCE_MS),
    filter((message) => message !== "EOSE"),
    tap(({ id }) => given.push(id)),
  );
  return concat(
    page,
    defer(() => {
      const left = without(asked, given);
      const isCutShort = asked.length - left.length >= SMALLEST_PAGE; // relays may give fewer at a time
      return readInTurn(pool, url, [...ids.slice(IDS_AT_ONCE), ...(isCutShort ? left : [])]);
    }),
  );
}
