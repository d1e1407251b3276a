import { useMemo } from "react";
import {
  catchError,
  combineLatest,
  EMPTY,
  firstValueFrom,
  from,
  map,
  type Observable,
  startWith,
  takeUntil,
  timer,
} from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import type { CiEventReference } from "@/events/ci/workflow-records";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedSetKey } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { eventLoader } from "@/nostr/loaders/event-loaders";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { useLastKnown } from "@/ui/use-last-known";
import { useStreamOf } from "../use-stream-of";
import {
  type Authority,
  findMaintainerRequests,
  type MaintainerRequests,
  maintainersEverNamed,
  NO_REQUESTS,
  requestsNamedByRuns,
} from "./maintainer-requests";

interface FoundRequests {
  readonly requests: MaintainerRequests;
  /** What isn't there by now won't be found, or was named later than the rest. */
  readonly settled: boolean;
}

type Repository = Authority & Pick<RepositoryView, "relays">;

/** Looks up what a repository's maintainers asked for, as far as the runs rest on it. */
export function useMaintainerRequests(
  repo: Repository | undefined,
  runs: readonly CiRunGroup[] | undefined,
): FoundRequests {
  const named = useMemo(
    () => (repo && runs ? requestsNamedByRuns(runs, maintainersEverNamed(repo)) : []),
    [repo, runs],
  );
  const key = useMemo(
    () =>
      repo && named.length > 0
        ? `${sortedSetKey(repo.confirmedMaintainerCoordinates)} ${sortedSetKey(named.map(({ eventId }) => eventId))}`
        : undefined,
    [repo, named],
  );
  const found = useStreamOf(key, () => watchRequests(named, repo));
  // A stranger's runs may name another request every second: nobody waits for longer than one search takes, and what has
  // been found stays meanwhile.
  const place = key === undefined ? undefined : repo?.selectedCoordinate;
  const isTimeUp = useStreamOf(place, () => timer(LONGEST_SEARCH_MS)) !== undefined;
  const requests = useLastKnown(found?.requests, found === undefined, [place]) ?? NO_REQUESTS;
  const settled = key === undefined || found?.settled === true || isTimeUp;
  return useMemo(() => ({ requests, settled }), [requests, settled]);
}

function watchRequests(
  named: readonly CiEventReference[],
  repo: Repository | undefined,
): Observable<FoundRequests> {
  const missing = named.filter(({ eventId }) => !eventStore.hasEvent(eventId));
  const searched$ = from(Promise.all(missing.map((reference) => search(reference, repo?.relays ?? [])))).pipe(
    map(() => true),
    startWith(missing.length === 0),
  );
  const stored$ = watchStoredEvents(eventStore, [{ ids: named.map(({ eventId }) => eventId) }]);
  return combineLatest([searched$, stored$]).pipe(
    map(([settled]) => ({
      requests: repo ? findMaintainerRequests(named, repo, (id) => eventStore.getEvent(id)) : NO_REQUESTS,
      settled,
    })),
  );
}

const LONGEST_SEARCH_MS = 8_000;
const ASK_AGAIN_AFTER_MS = 60_000;
const searches = new Map<string, Promise<unknown>>();

/**
 * Over when the request is found, or isn't. That a relay named by the run doesn't answer leaves nothing open: whoever
 * signed the run chose it. Whether the repository's own relays answer is known from their other queries.
 */
function search({ eventId, relay }: CiEventReference, relays: readonly string[]): Promise<unknown> {
  const running = searches.get(eventId);
  if (running) return running;
  if (!LOWER_HEX64_PATTERN.test(eventId)) return Promise.resolve();
  const places = uniqueWebSocketRelayUrls([...(relay ? [relay] : []), ...relays]);
  const found = eventLoader({ id: eventId, relays: places }).pipe(
    takeUntil(timer(LONGEST_SEARCH_MS)),
    catchError(() => EMPTY),
  );
  const search = firstValueFrom(found, { defaultValue: undefined });
  searches.set(eventId, search);
  void search.then(() => setTimeout(() => searches.delete(eventId), ASK_AGAIN_AFTER_MS));
  return search;
}
