/*
 * Ends the way to a repository by navigating to its path. RepositoryCoordinateRedirect takes
 * several coordinates, asks relays for their announcements and waits until these have answered
 * before it hands one on. CoordinateRedirect decodes that one into a pubkey and an identifier, and
 * RepositoryRedirect builds the final address. The subPath and stargazerPubkey are passed through
 * all of them unchanged.
 */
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
import type { RepoCoordinate } from "@/events/coordinates";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { repositoryAnnouncementFilters } from "@/events/items/item-readers";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "@/nostr/subscriptions/relay-progress";
import { firstKnownRepository, MOST_LOOKED_UP } from "@/repo/finding/repository-model";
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
  // The anchor has to be cut off because a query must stand before it. With subPath
  // "/issues/x#abc" and search "?a=1" the parts join as path + "/issues/x" + "?a=1" + "#abc". An
  // anchor in subPath wins over the hash of the current address.
  const anchorAt = subPath.indexOf("#");
  const page = anchorAt < 0 ? subPath : subPath.slice(0, anchorAt);
  const anchor = anchorAt < 0 ? hash : subPath.slice(anchorAt);
  // A stargazer replaces the current query rather than being added to it.
  const query = stargazerPubkey ? `?stargazer=${stargazerPubkey}` : search;
  // With replace, the address that led here leaves the history, so going back doesn't run into the
  // same redirect again.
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

/** For what may name several repositories, or copies of one: once relays have told, it leads to the first that is known. */
export function RepositoryCoordinateRedirect({
  coords,
  hintRelays,
  ...destination
}: RepositoryCoordinateRedirectProps) {
  // The lists are joined into strings because dependencies are compared by identity: a caller that
  // builds a new array on each render would otherwise start the lookup over and over.
  const resolution = use$(
    () => resolveRepository(coords, hintRelays),
    [coords.join(" "), hintRelays.join(" ")],
  );
  // A coordinate that is known before the relays have answered is not used yet. Otherwise the
  // visitor could be sent to one that is merely stored already, although an answer would change
  // the choice.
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
  // The settings are read once through .value, so a change made during the lookup doesn't reach
  // it.
  const relays = normalizeRelayUrlList([
    ...hintRelays,
    ...gitIndexRelaysSetting.value,
    ...extraRelaysSetting.value,
  ]);
  // The cap bounds the size of the request. The choice below still gets the full list, so a
  // coordinate beyond the cap can be found if its announcement is already in the store.
  const filters = repositoryAnnouncementFilters(coordinates.slice(0, MOST_LOOKED_UP));
  const progress = new RelayProgress();
  // Works by its side effect: events go into the store and ignoreElements drops them from the
  // stream. What remains is the completion, which comes when the request ends or when whenAnswered
  // emits, whichever is first.
  const storing = resilientRequest(relayPool, relays, filters, { progress }).pipe(
    tap((event) => eventStore.add(event)),
    takeUntil(whenAnswered(progress)),
    ignoreElements(),
  );
  const repository$ = firstKnownRepository(eventStore, coordinates, deletionEvidenceStream);
  // The first stream gives false at once and true after storing completes. Since combineLatest
  // repeats the latest value of the other stream, a repository found early as { settled: false }
  // comes again as { settled: true }.
  return combineLatest([concat(storing, of(true)).pipe(startWith(false)), repository$]).pipe(
    map(([settled, repository]) => ({ settled, coordinate: repository?.selectedCoordinate })),
  );
}
