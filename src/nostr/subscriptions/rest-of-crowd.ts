import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { catchError, concat, concatMap, defer, EMPTY, filter, from, Observable, tap, timeout } from "rxjs";
import { without } from "@/lib/sets";
import { withoutPrivateFilters } from "../private-filter-guard";
import type { Crowd } from "./older-pages";
import { PATIENCE_MS } from "./relay-progress";
import { resilientSingleRelayRequest } from "./relay-query";

// Relays give some hundred events at a time, of one second the same ones again and again. Many can compare ids (NIP-77),
// and so tell of the others, whoever wrote them.

const IDS_AT_ONCE = 200;
const COMPARES_IDS = 77;

/** What the relay holds of that second beside what is known; nothing when it can't tell. */
export function readRestOfCrowd(pool: RelayPool, url: string, crowd: Crowd): Observable<NostrEvent> {
  return from(withoutPrivateFilters(url, [crowd.filter])).pipe(
    concatMap((asked) =>
      missingIds(pool, url, asked, crowd.known).pipe(
        timeout(PATIENCE_MS),
        catchError(() => EMPTY),
      ),
    ),
    concatMap((ids) => readInTurn(pool, url, ids)),
    filter((event) => matchFilter(crowd.filter, event)),
  );
}

function missingIds(
  pool: RelayPool,
  url: string,
  asked: Filter,
  known: readonly NostrEvent[],
): Observable<string[]> {
  const eachOnce = new Map(known.map((event) => [event.id, event]));
  return new Observable((subscriber) => {
    const leaving = new AbortController();
    const relay = pool.relay(url);
    const compare = async () => {
      const missing: string[] = [];
      const isAble = (await relay.getSupported())?.includes(COMPARES_IDS);
      const note = async (_: string[], ids: string[]) => void missing.push(...ids);
      if (isAble) await relay.negentropy([...eachOnce.values()], asked, note, { signal: leaving.signal });
      subscriber.next(missing);
      subscriber.complete();
    };
    compare().catch((error) => subscriber.error(error));
    return () => leaving.abort();
  });
}

/** Ids cost nothing: a relay that gives nothing of what it says to hold is asked for no more. */
function readInTurn(pool: RelayPool, url: string, ids: readonly string[]): Observable<NostrEvent> {
  const asked = ids.slice(0, IDS_AT_ONCE);
  if (asked.length === 0) return EMPTY;
  const given: string[] = [];
  const page = resilientSingleRelayRequest(pool, url, [{ ids: asked }]).pipe(
    filter((message) => message !== "EOSE"),
    tap(({ id }) => given.push(id)),
  );
  return concat(
    page,
    defer(() => {
      const held = without(asked, given); // relays may give fewer at a time
      return held.length < asked.length ? readInTurn(pool, url, [...ids.slice(IDS_AT_ONCE), ...held]) : EMPTY;
    }),
  );
}
