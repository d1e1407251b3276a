import type { Filter } from "applesauce-core/helpers/filter";
import { use$ } from "applesauce-react/hooks/use-$";
import { useCallback, useMemo, useState } from "react";
import {
  BehaviorSubject,
  combineLatest,
  delay,
  distinctUntilChanged,
  map,
  type Observable,
  of,
  Subject,
  shareReplay,
  startWith,
  switchMap,
  timer,
} from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { SOFTWARE_APPLICATION_KIND, SOFTWARE_ASSET_KIND, SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import {
  releasedFiles,
  releaseFiltersForApplications,
  toSoftwareAssets,
  toSoftwareReleases,
} from "@/events/software/release-selection";
import type { SoftwareApplication, SoftwareAsset, SoftwareRelease } from "@/events/software/software-records";
import { tagValue } from "@/events/tag-values";
import { calmly } from "@/lib/calmly";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList, sortedSetKey, without } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { eventStore } from "@/nostr/event-store";
import { alsoWherePublished, mailboxesAreSearched } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { type EventSink, readFromRelays, withDevice } from "@/nostr/subscriptions/read-from-relays";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import {
  applicationFilter,
  CALM_MS,
  type SoftwareOwners,
  watchApplications,
  watchReleaseRelays,
} from "@/repo/software-sources";

/** The software of a repository, as far as it is known. What has not settled may still grow from nothing. */
export interface RepositoryReleases {
  readonly applications: readonly SoftwareApplication[];
  /** The newest first. */
  readonly releases: readonly SoftwareRelease[];
  readonly assetsById: ReadonlyMap<string, SoftwareAsset>;
  readonly applicationsSettled: boolean;
  readonly releasesSettled: boolean;
  readonly assetsSettled: boolean;
  /** Only what was read doesn't exist when it isn't known. */
  readonly reading: Reading;
  /** The applications of which there may be more releases than were asked for, by coordinate. */
  readonly withOlder: ReadonlySet<string>;
  /** Looks for one release or application, however old it is. Tells how far the relays have been asked for it. */
  readonly readRecord: (id: string) => Observable<Reading>;
}

interface ReleasesSource extends SoftwareOwners {
  readonly relays: LiveRelayGroup;
  /** Nobody but the repository's own relays may hear of its software. */
  readonly isPrivate: boolean;
}

const isSettled = map((reading: Reading) => reading !== "loading");

interface RelayQuery {
  readonly relays: readonly string[];
  readonly filters: Filter[];
}

/** How many releases of each application are asked for at first, and how many more at a time. */
const RELEASE_QUERY_LIMIT = 30;
const ASSET_ID_BATCH_SIZE = 100;

const UNKNOWN: RepositoryReleases = {
  applications: [],
  releases: [],
  assetsById: new Map(),
  applicationsSettled: false,
  releasesSettled: false,
  assetsSettled: false,
  reading: "loading",
  withOlder: new Set(),
  readRecord: () => of("loading"),
};
const NONE: RepositoryReleases = {
  ...UNKNOWN,
  applicationsSettled: true,
  releasesSettled: true,
  assetsSettled: true,
  reading: "read",
  readRecord: () => of("read"),
};

export function assetFilters(ids: readonly string[]): Filter[] {
  return slicesOf(ids, ASSET_ID_BATCH_SIZE).map((batch) => ({ kinds: [SOFTWARE_ASSET_KIND], ids: batch }));
}

export function watchRepositoryReleases(
  source: ReleasesSource,
  retries$: Observable<void>,
  /** How many releases of each application are wanted. */
  limit$: Observable<number>,
): Observable<RepositoryReleases> {
  const { coordinates, maintainers, relays, isPrivate } = source;
  if (coordinates.length === 0 || maintainers.length === 0) return of(NONE);

  /** The releases that were sent of each application: also those that are withdrawn, or that no page can show. */
  const sentOf = new Map<string, Set<string>>();
  const sink: EventSink = {
    add(event, relay) {
      if (event.kind === SOFTWARE_RELEASE_KIND) {
        const application = `${SOFTWARE_APPLICATION_KIND}:${event.pubkey}:${tagValue(event, "i")}`;
        sentOf.set(application, (sentOf.get(application) ?? new Set()).add(event.id));
      }
      return eventStore.add(event, relay);
    },
  };

  /**
   * How far the newest of the queries has been read, told once the lists show it. Queries that change in quick succession are
   * asked once.
   */
  const readingOf = (queries$: Observable<RelayQuery>) =>
    combineLatest([queries$, retries$.pipe(startWith(undefined))]).pipe(
      switchMap(([query]) =>
        timer(CALM_MS / 2).pipe(
          switchMap(() =>
            withDevice(readFromRelays(relayPool, query.relays, query.filters, sink), query.filters, sink),
          ),
          switchMap((reading) => (reading === "loading" ? of(reading) : of(reading).pipe(delay(CALM_MS)))),
          startWith<Reading>("loading"),
        ),
      ),
      distinctUntilChanged(),
    );
  const shared = <T>() => shareReplay<T>({ bufferSize: 1, refCount: true });

  const applications$ = watchApplications(source).pipe(shared());
  /** Where maintainers publish, their software stays when the repository moves to other relays. */
  const places$ = (isPrivate ? relays : watchReleaseRelays(relays, maintainers)).pipe(shared());
  const areAllPlacesKnown$ = isPrivate ? of(true) : mailboxesAreSearched(maintainers).pipe(shared());
  const filters = [applicationFilter(source)];
  const here$ = readingOf(relays.pipe(map((urls) => ({ relays: urls, filters }))));
  const elsewhere$ = readingOf(
    places$.pipe(map((urls) => ({ relays: without(urls, relays.value), filters }))),
  );
  const applicationsReading$ = (isPrivate ? here$ : alsoWherePublished(here$, elsewhere$, maintainers)).pipe(
    shared(),
  );

  const releases$ = applications$.pipe(
    switchMap((applications) =>
      applications.length === 0
        ? of([])
        : eventStore.timeline(releaseFiltersForApplications(applications)).pipe(
            calmly(CALM_MS),
            map((events) => toSoftwareReleases(events, applications)),
          ),
    ),
    shared(),
  );
  const releasesReading$ = combineLatest([applications$, limit$]).pipe(
    switchMap(([applications, limit]) => {
      if (applications.length === 0) return applicationsReading$;
      const filters = releaseFiltersForApplications(applications, limit);
      const reading$ = readingOf(places$.pipe(map((urls) => ({ relays: urls, filters }))));
      return combineLatest([reading$, areAllPlacesKnown$]).pipe(
        map(([reading, areAllKnown]) => (areAllKnown ? reading : "loading")),
      );
    }),
    shared(),
  );

  const files$ = releases$.pipe(
    map((releases) => ({
      releasedBy: releasedFiles(releases),
      hintedRelays: releases.flatMap(({ assets }) => assets.flatMap(({ relayHint }) => relayHint ?? [])),
    })),
    distinctUntilChanged((a, b) => sortedSetKey(a.releasedBy.keys()) === sortedSetKey(b.releasedBy.keys())),
    shared(),
  );
  const assetsById$ = files$.pipe(
    switchMap(({ releasedBy }) =>
      releasedBy.size === 0
        ? of([])
        : eventStore.timeline(assetFilters([...releasedBy.keys()])).pipe(
            calmly(CALM_MS),
            map((events) => toSoftwareAssets(events, releasedBy)),
          ),
    ),
    map((assets) => new Map(assets.map((asset) => [asset.event.id, asset]))),
  );
  const assetsReading$ = files$.pipe(
    switchMap(({ releasedBy, hintedRelays }) => {
      const missing = [...releasedBy.keys()].filter((id) => !eventStore.hasEvent(id));
      if (missing.length === 0) return releasesReading$;
      const filters = assetFilters(missing);
      const assetRelays$ = places$.pipe(
        map((urls) => (isPrivate ? urls : uniqueWebSocketRelayUrls([...urls, ...hintedRelays]))),
        distinctUntilChanged(sameStringList),
      );
      return readingOf(assetRelays$.pipe(map((urls) => ({ relays: urls, filters }))));
    }),
  );

  const readRecord = (id: string) =>
    readingOf(
      places$.pipe(
        map((urls) => ({
          relays: urls,
          filters: [{ kinds: [SOFTWARE_RELEASE_KIND, SOFTWARE_APPLICATION_KIND], ids: [id] }],
        })),
      ),
    );

  // First how a list came about, then the list: not even for a moment may it pass for what it isn't.
  return combineLatest({
    withOlder: combineLatest([limit$, releasesReading$]).pipe(
      map(
        ([limit]) =>
          new Set([...sentOf].flatMap(([coordinate, { size }]) => (size < limit ? [] : coordinate))),
      ),
    ),
    reading: releasesReading$,
    assetsSettled: assetsReading$.pipe(isSettled),
    releasesSettled: releasesReading$.pipe(isSettled),
    applicationsSettled: applicationsReading$.pipe(isSettled),
    assetsById: assetsById$,
    releases: releases$,
    applications: applications$,
    readRecord: of(readRecord),
  });
}

/** The same with the offer to ask the relays again, and for more. */
export interface LoadedReleases extends RepositoryReleases {
  readonly retry: () => void;
  readonly loadOlder: () => void;
  readonly isLoadingOlder: boolean;
}

/** The applications, releases and release files that the maintainers of a repository publish for it. */
export function useRepositoryReleases(
  repo: Pick<RepositoryView, "confirmedMaintainers" | "confirmedMaintainerCoordinates"> | undefined,
  relays: LiveRelayGroup | undefined,
  isPrivate: boolean,
): LoadedReleases {
  const maintainers = repo?.confirmedMaintainers ?? [];
  const coordinates = repo?.confirmedMaintainerCoordinates ?? [];
  const [retries$] = useState(() => new Subject<void>());
  const [limit$] = useState(() => new BehaviorSubject(RELEASE_QUERY_LIMIT));
  const found = use$(
    () =>
      relays && watchRepositoryReleases({ coordinates, maintainers, relays, isPrivate }, retries$, limit$),
    [sortedSetKey(coordinates), sortedSetKey(maintainers), relays, isPrivate, retries$, limit$],
  );
  const retry = useCallback(() => {
    relayPool.connectNow(relays?.value ?? []);
    retries$.next();
  }, [relays, retries$]);
  const loadOlder = useCallback(() => limit$.next(limit$.value + RELEASE_QUERY_LIMIT), [limit$]);
  const isLoadingOlder = use$(limit$) > RELEASE_QUERY_LIMIT && found?.releasesSettled === false;
  return useMemo(
    () => ({ ...(found ?? UNKNOWN), retry, loadOlder, isLoadingOlder }),
    [found, retry, loadOlder, isLoadingOlder],
  );
}
