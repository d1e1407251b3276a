import type { Filter } from "applesauce-core/helpers/filter";
import { use$ } from "applesauce-react/hooks/use-$";
import {
  asyncScheduler,
  combineLatest,
  distinctUntilChanged,
  EMPTY,
  from,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
  tap,
  throttleTime,
} from "rxjs";
import { ZAPSTORE_RELAY } from "@/device/built-in-services";
import type { RepositoryView } from "@/events/authority/repository-view";
import { SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import {
  releaseFiltersForApplications,
  toSoftwareApplications,
  toSoftwareReleases,
} from "@/events/software/release-selection";
import type { SoftwareApplication } from "@/events/software/software-records";
import { pageDrawn } from "@/lib/page-drawn";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { findMailboxes } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { loadCachedEvents } from "@/nostr/subscriptions/relay-settlement";
import type { ReleaseSummary } from "./repo-context";

interface ReleaseSource {
  readonly coordinates: readonly string[];
  readonly maintainers: readonly string[];
  readonly relays: LiveRelayGroup;
  /** Otherwise only what the device already has is read. */
  readonly asksRelays: boolean;
}

const NO_RELEASES: ReleaseSummary = { hasReleases: false };

const calmly = <T>() => throttleTime<T>(100, asyncScheduler, { leading: true, trailing: true });

/** The repository's relays, those of the publishers as they become known, and the one where software is looked for. */
function releaseRelays(relays: LiveRelayGroup, publishers: readonly string[]): Observable<readonly string[]> {
  const outboxes = publishers.map((publisher) =>
    findMailboxes(publisher).pipe(
      map((mailboxes) => mailboxes.outboxes),
      startWith([]),
    ),
  );
  return combineLatest([relays, ...outboxes]).pipe(
    map((lists) => uniqueWebSocketRelayUrls([...lists.flat(), ZAPSTORE_RELAY])),
    distinctUntilChanged(sameStringList),
  );
}

function watchReleases(
  applications: readonly SoftwareApplication[],
  { relays, asksRelays }: ReleaseSource,
): Observable<ReleaseSummary> {
  if (applications.length === 0) return of(NO_RELEASES);
  const newest = releaseFiltersForApplications(applications, 1);
  const filters: Filter[] = [...newest, ...newest.map((filter) => ({ ...filter, "#c": ["main"] }))];
  const publishers = unique(applications.map(({ pubkey }) => pubkey));
  const fromRelays = asksRelays
    ? resilientSubscription(relayPool, releaseRelays(relays, publishers), filters, { settle: false }).pipe(
        tap((event) => event !== "EOSE" && eventStore.add(event)),
        ignoreElements(),
      )
    : EMPTY;
  const summary = eventStore.timeline(releaseFiltersForApplications(applications)).pipe(
    calmly(),
    map((events): ReleaseSummary => {
      const releases = toSoftwareReleases(events, applications);
      const latestRelease = releases.find(({ channel }) => channel === "main") ?? releases[0];
      const coordinate = latestRelease?.applicationCoordinate;
      return {
        hasReleases: latestRelease !== undefined,
        latestRelease,
        latestApplication: applications.find((application) => application.coordinate === coordinate),
      };
    }),
  );
  return merge(summary, loadCachedEvents(filters, eventStore), fromRelays);
}

export function watchLatestRelease(source: ReleaseSource): Observable<ReleaseSummary> {
  const { coordinates, maintainers } = source;
  if (coordinates.length === 0 || maintainers.length === 0) return of(NO_RELEASES);
  const filter: Filter = {
    kinds: [SOFTWARE_APPLICATION_KIND],
    authors: [...maintainers],
    "#a": [...coordinates],
  };
  const applications = eventStore.timeline(filter).pipe(
    calmly(),
    map(toSoftwareApplications),
    distinctUntilChanged((a, b) =>
      sameStringList(
        a.map(({ event }) => event.id),
        b.map(({ event }) => event.id),
      ),
    ),
    switchMap((found) => watchReleases(found, source)),
  );
  return merge(applications, loadCachedEvents([filter], eventStore));
}

/** The newest release of the software that the maintainers of a public repository publish for it. */
export function useLatestRelease(
  repo: Pick<RepositoryView, "confirmedMaintainers" | "confirmedMaintainerCoordinates"> | undefined,
  relays: LiveRelayGroup | undefined,
  asksRelays: boolean,
): ReleaseSummary {
  const maintainers = repo?.confirmedMaintainers ?? [];
  const coordinates = repo?.confirmedMaintainerCoordinates ?? [];
  const summary = use$(
    () =>
      relays &&
      from(pageDrawn()).pipe(
        switchMap(() => watchLatestRelease({ coordinates, maintainers, relays, asksRelays })),
      ),
    [coordinates.toSorted().join(), maintainers.toSorted().join(), relays, asksRelays],
  );
  return summary ?? NO_RELEASES;
}
