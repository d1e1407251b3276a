/*
 * Finds the latest release in two stages: first the applications that the maintainers published
 * for the repository, then the releases of those applications. The event store is where everything
 * meets: cached events and relay answers go into it, and summaries are drawn from its timeline.
 * The hook starts all this after the page is drawn and returns an empty summary until then.
 */
import type { Filter } from "applesauce-core/helpers/filter";
import { use$ } from "applesauce-react/hooks/use-$";
import { EMPTY, from, ignoreElements, map, merge, type Observable, of, switchMap, tap } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  latestReleaseOf,
  releaseFiltersForApplications,
  toSoftwareReleases,
} from "@/events/software/release-selection";
import type { SoftwareApplication } from "@/events/software/software-records";
import { calmly } from "@/lib/calmly";
import { pageDrawn } from "@/lib/page-drawn";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { loadCachedEvents } from "@/nostr/subscriptions/read-from-relays";
import type { ReleaseSummary } from "./repo-context";
import {
  applicationFilter,
  CALM_MS,
  type SoftwareOwners,
  watchApplications,
  watchReleaseRelays,
} from "./software-sources";

interface ReleaseSource extends SoftwareOwners {
  readonly relays: LiveRelayGroup;
  /** Otherwise only what the device already has is read. */
  readonly asksRelays: boolean;
}

const NO_RELEASES: ReleaseSummary = { hasReleases: false };

function watchReleases(
  applications: readonly SoftwareApplication[],
  { relays, asksRelays }: ReleaseSource,
): Observable<ReleaseSummary> {
  // Says so explicitly, since a summary from applications that are gone would otherwise remain.
  if (applications.length === 0) return of(NO_RELEASES);
  // Asked without regard to channel, as a fallback for software that has no main release.
  const newest = releaseFiltersForApplications(applications, 1);
  // The newest may be dated ahead, and then the next one counts.
  const forEverybody = releaseFiltersForApplications(applications, 2).map((filter) => ({
    ...filter,
    "#c": ["main"],
  }));
  const filters: Filter[] = [...newest, ...forEverybody];
  const publishers = unique(applications.map(({ pubkey }) => pubkey));
  // Relay events are put into the store and then dropped from this stream; the timeline below
  // reports them, so they can't come out twice or in the wrong form.
  const fromRelays = asksRelays
    ? resilientSubscription(relayPool, watchReleaseRelays(relays, publishers), filters).pipe(
        tap((event) => eventStore.add(event)),
        ignoreElements(),
      )
    : EMPTY;
  const summary = eventStore.timeline(releaseFiltersForApplications(applications)).pipe(
    calmly(CALM_MS),
    map((events): ReleaseSummary => {
      const releases = toSoftwareReleases(events, applications);
      // If no release qualifies as the latest, the first in the list stands in, for example a lone
      // beta.
      const latestRelease = latestReleaseOf(releases) ?? releases[0];
      const coordinate = latestRelease?.applicationCoordinate;
      return {
        hasReleases: latestRelease !== undefined,
        latestRelease,
        latestApplication: applications.find((application) => application.coordinate === coordinate),
      };
    }),
  );
  // The summary is subscribed to first, so it is already listening when cache and relays begin to
  // fill the store. Unsubscribing ends all three.
  return merge(summary, loadCachedEvents(filters, eventStore), fromRelays);
}

export function watchLatestRelease(source: ReleaseSource): Observable<ReleaseSummary> {
  if (source.coordinates.length === 0 || source.maintainers.length === 0) return of(NO_RELEASES);
  // When the applications change, switchMap drops the watch on the former ones, along with its
  // relay subscription, before it starts the next.
  const applications = watchApplications(source).pipe(switchMap((found) => watchReleases(found, source)));
  return merge(applications, loadCachedEvents([applicationFilter(source)], eventStore));
}

/** The newest release of the software that the maintainers of a public repository publish for it. */
export function useLatestRelease(
  repo: Pick<RepositoryView, "confirmedMaintainers" | "confirmedMaintainerCoordinates"> | undefined,
  relays: LiveRelayGroup | undefined,
  asksRelays: boolean,
): ReleaseSummary {
  const maintainers = repo?.confirmedMaintainers ?? [];
  const coordinates = repo?.confirmedMaintainerCoordinates ?? [];
  // The lists are compared as sorted text, so new arrays with the same members, in whatever order,
  // don't start the search over. Without relays there is nothing to watch yet.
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
