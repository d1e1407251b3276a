import { defer, type Observable, ReplaySubject, Subject, share, timer } from "rxjs";
import { relayPool } from "../relay-pool";
import type { AdditiveFilterChunk } from "./filter-chunks";
import { readGrowingQuery } from "./growing-subscription";
import type { EventSink } from "./read-from-relays";
import type { Reading } from "./relay-progress";

/** A query outlives its last reader by this long, so that going from page to page doesn't start it again. */
const SHARED_QUERY_RESET_MS = 60_000;

function shareWithReaders<T>(run: () => Observable<T>, keptMs = SHARED_QUERY_RESET_MS): Observable<T> {
  return defer(run).pipe(
    share({
      connector: () => new ReplaySubject<T>(1),
      resetOnRefCountZero: () => timer(keptMs),
    }),
  );
}

/** The one query of this key, shared by all who ask for it. */
export function getSharedQuery<T>(
  cache: Map<string, Observable<T>>,
  key: string,
  factory: () => Observable<T>,
  /** How long it outlives its last reader. */
  keptMs?: number,
): Observable<T> {
  const known = cache.get(key);
  if (known) return known;
  const query = shareWithReaders(factory, keptMs);
  cache.set(key, query);
  return query;
}

export interface ChunkedQuery {
  chunks: Map<string, AdditiveFilterChunk>;
  additions$: Subject<AdditiveFilterChunk>;
  reading$: Observable<Reading>;
}

/** The same for a query that grows with what each reader needs of it. Its relays are those of the first reader. */
export function getChunkedQuery(
  cache: Map<string, ChunkedQuery>,
  key: string,
  relaysFactory: () => Observable<readonly string[]>,
  chunks: readonly AdditiveFilterChunk[],
  store: EventSink,
): Observable<Reading> {
  const query = cache.get(key) ?? createChunkedQuery(relaysFactory, store);
  cache.set(key, query);
  for (const chunk of chunks) {
    if (query.chunks.has(chunk.key)) continue;
    query.chunks.set(chunk.key, chunk);
    query.additions$.next(chunk);
  }
  return query.reading$;
}

function createChunkedQuery(
  relaysFactory: () => Observable<readonly string[]>,
  store: EventSink,
): ChunkedQuery {
  const chunks = new Map<string, AdditiveFilterChunk>();
  const additions$ = new Subject<AdditiveFilterChunk>();
  const reading$ = shareWithReaders(() =>
    readGrowingQuery(relayPool, relaysFactory(), { initial: [...chunks.values()], additions$ }, store),
  );
  return { chunks, additions$, reading$ };
}
