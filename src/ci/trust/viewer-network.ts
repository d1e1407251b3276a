/*
 * Watches what given CI identities did, and what was asked of them, around the repositories that a
 * circle of people maintains. The viewer's graph has to be read first, then the stored
 * repositories of the circle are looked up, and from their maintainers and coordinates the
 * activity is loaded. A change in an earlier step replaces the streams of the later ones. The
 * reading given out joins those of all steps, so it can't look more complete than its parts.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  CI_REQUEST_KIND,
  CI_RESULT_KINDS,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
} from "@/events/event-kinds";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { watchAnswers } from "@/nostr/watch-stored-events";
import { watchStoredRepositories } from "@/repo/finding/stored-repositories";
import { loadIdentityNetwork } from "../ci-relay-queries";
import { mostNamedRelays } from "../most-named-relays";
import { loadViewerRepositoryGraph } from "./viewer-repository-graph";

/** What CI services have had to do with the repositories of some people. */
interface NetworkActivity {
  readonly people: readonly string[];
  /** The public ones that somebody of them maintains. */
  readonly repositories: readonly RepositoryView[];
  /** What the services did, and what anybody asked of them. */
  readonly events: readonly NostrEvent[];
  readonly reading: Reading;
}

/** Undefined while it isn't known yet whose repositories there are. */
export function watchNetworkActivity(
  viewer: string,
  people$: Observable<readonly string[]>,
  identities: readonly string[],
): Observable<NetworkActivity | undefined> {
  const graph$ = loadViewerRepositoryGraph(viewer);
  // Only the change between loading and known passes on. Without distinctUntilChanged, each later
  // step of the graph's reading would drop the running activity query and start it again.
  const found$ = graph$.pipe(
    map((graph) => combineReadings(Object.values(graph)) !== "loading"),
    distinctUntilChanged(),
    switchMap((isKnown) =>
      isKnown ? people$.pipe(switchMap((people) => watchRepositoriesOf(people))) : of(undefined),
    ),
    switchMap((circle) => (circle ? watchActivity(circle, identities) : of(undefined))),
  );
  return combineLatest([graph$, found$]).pipe(
    map(([graph, found]) => {
      // Clears the result while the graph is loading, so no counts are shown for a circle that may
      // still grow.
      if (!found) return undefined;
      // Who follows nobody misses nothing where there is no relay to ask for repositories.
      const readings = found.people.length > 0 ? Object.values(graph) : [graph.contacts];
      return { ...found, reading: combineReadings([...readings, found.reading]) };
    }),
  );
}

type Circle = Pick<NetworkActivity, "people" | "repositories">;

function watchRepositoriesOf(people: readonly string[]): Observable<Circle> {
  // Being listed isn't enough: at least one confirmed maintainer has to be in the circle. Private
  // repositories are left out before any relay is asked about them.
  const circle = new Set(people);
  return watchStoredRepositories(eventStore, people).pipe(
    map((found) => ({
      people,
      repositories: found.filter(
        ({ isPrivate, confirmedMaintainers }) =>
          !isPrivate && confirmedMaintainers.some((maintainer) => circle.has(maintainer)),
      ),
    })),
  );
}

function watchActivity(circle: Circle, identities: readonly string[]): Observable<NetworkActivity> {
  const { repositories } = circle;
  // Takes in co-maintainers outside the circle too, since the activity is loaded for the
  // repositories as a whole.
  const maintainers = unique(repositories.flatMap((repository) => repository.confirmedMaintainers));
  const coordinates = repositories.flatMap((repository) => repository.confirmedMaintainerCoordinates);
  // Without repositories there is nothing to ask relays for, and "read" lets the caller settle
  // instead of waiting.
  if (coordinates.length === 0) return of({ ...circle, events: [], reading: "read" });
  const relays = unique([...gitIndexRelaysSetting.value, ...mostNamedRelays(repositories)]);
  // Not by coordinate: the store would make an index for each of thousands.
  const filters = [
    { kinds: CI_RESULT_KINDS, authors: [...identities] },
    {
      kinds: [CI_REQUEST_KIND, CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND],
      "#p": [...identities],
    },
  ];
  const reading$ = loadIdentityNetwork(identities, maintainers, coordinates, relays);
  // The answers bring events and reading, and the circle adds the people and repositories they
  // were loaded for, so a value doesn't mix two circles.
  return watchAnswers(eventStore, filters, reading$).pipe(map((answers) => ({ ...circle, ...answers })));
}
