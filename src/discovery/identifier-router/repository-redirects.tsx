import { use$ } from "applesauce-react/hooks/use-$";
import { Navigate, useLocation } from "react-router";
import {
  combineLatest,
  concat,
  ignoreElements,
  map,
  type Observable,
  of,
  startWith,
  takeUntil,
  tap,
} from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { repositoryAnnouncementFilters } from "@/events/items/item-readers";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "@/nostr/subscriptions/relay-progress";
import { RepositoryModel } from "@/repo/finding/repository-model";
import { LoadingMessage } from "@/ui/loading-message";
import { NotFoundPage } from "@/ui/not-found-page";

interface Destination {
  /** The page within the repository: empty, or beginning with a slash; it may end with an anchor. */
  subPath: string;
  /** Points this person out among those who starred the repository. */
  stargazerPubkey?: string | undefined;
}

interface RepositoryRedirectProps extends Destination {
  pubkey: string;
  identifier: string;
  relays: readonly string[];
}

/** Goes on to a page of a repository. What the address says about unread entries and places goes along. */
export function RepositoryRedirect({
  pubkey,
  identifier,
  relays,
  subPath,
  stargazerPubkey,
}: RepositoryRedirectProps) {
  const path = useRepositoryPath(pubkey, identifier, relays);
  const { search, hash } = useLocation();
  const anchorAt = subPath.indexOf("#");
  const page = anchorAt < 0 ? subPath : subPath.slice(0, anchorAt);
  const anchor = anchorAt < 0 ? hash : subPath.slice(anchorAt);
  const query = stargazerPubkey ? `?stargazer=${stargazerPubkey}` : search;
  return <Navigate replace to={path + page + query + anchor} />;
}

interface CoordinateRedirectProps extends Destination {
  coord: RepoCoordinate;
  hintRelays: readonly string[];
}

export function CoordinateRedirect({ coord, hintRelays, ...destination }: CoordinateRedirectProps) {
  const repository = decodeRepoCoordinate(coord);
  if (!repository) return <NotFoundPage />;
  return (
    <RepositoryRedirect
      pubkey={repository.pubkey}
      identifier={repository.identifier}
      relays={hintRelays}
      {...destination}
    />
  );
}

interface RepositoryCoordinateRedirectProps extends Destination {
  coords: readonly RepoCoordinate[];
  hintRelays: readonly string[];
}

/**
 * Something may name the copies of several maintainers. Once relays have told what belongs together, it leads to their
 * repository; nowhere when there is none, or when they belong to different ones.
 */
export function RepositoryCoordinateRedirect({
  coords,
  hintRelays,
  ...destination
}: RepositoryCoordinateRedirectProps) {
  const resolution = use$(
    () => resolveRepository(coords, hintRelays),
    [coords.join(" "), hintRelays.join(" ")],
  );
  if (!resolution?.settled) return <LoadingMessage message="Resolving repository…" />;
  if (!resolution.coordinate) return <NotFoundPage />;
  return <CoordinateRedirect coord={resolution.coordinate} hintRelays={hintRelays} {...destination} />;
}

interface Resolution {
  settled: boolean;
  coordinate: RepoCoordinate | undefined;
}

function resolveRepository(
  coordinates: readonly RepoCoordinate[],
  hintRelays: readonly string[],
): Observable<Resolution> {
  const copies = unique(coordinates).flatMap((coordinate) => {
    const repository = decodeRepoCoordinate(coordinate);
    return repository ? { coordinate, ...repository } : [];
  });
  if (copies.length === 0) return of({ settled: true, coordinate: undefined });
  const views = copies.map(({ pubkey, identifier }) =>
    eventStore.model(RepositoryModel, pubkey, identifier, deletionEvidenceStream),
  );
  const filters =
    copies.length === 1
      ? repositoryAnnouncementFilters(copies.map(({ coordinate }) => coordinate))
      : [{ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": unique(copies.map(({ identifier }) => identifier)) }];
  const relays = normalizeRelayUrlList([
    ...hintRelays,
    ...gitIndexRelaysSetting.value,
    ...extraRelaysSetting.value,
  ]);
  const progress = new RelayProgress();
  const storing = resilientRequest(relayPool, relays, filters, { progress }).pipe(
    tap((event) => eventStore.add(event)),
    takeUntil(whenAnswered(progress)),
    ignoreElements(),
  );
  return combineLatest([concat(storing, of(true)).pipe(startWith(false)), combineLatest(views)]).pipe(
    map(([settled, found]) => ({
      settled,
      coordinate: commonCoordinate(
        copies.map(({ coordinate }) => coordinate),
        found,
      ),
    })),
  );
}

/** The copy that stands for the repository to which all known ones belong. */
function commonCoordinate(
  coordinates: readonly RepoCoordinate[],
  views: readonly (RepositoryView | undefined)[],
): RepoCoordinate | undefined {
  const known = coordinates.flatMap((coordinate, place) => {
    const view = views[place];
    return view ? { coordinate, view } : [];
  });
  if (new Set(known.map(({ view }) => view.componentId)).size !== 1) return undefined;
  const selected = known.find(({ coordinate, view }) => view.selectedCoordinate === coordinate);
  return (selected ?? known[0])?.coordinate;
}
