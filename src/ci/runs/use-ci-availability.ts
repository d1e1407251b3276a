/*
 * Answers false until a watcher, imported only after the page is drawn, reports whether the
 * repository has CI.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { catchError, from, NEVER, switchMap } from "rxjs";
import { ciCoordinates } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { pageDrawn } from "@/lib/page-drawn";
import { sortedSetKey } from "@/lib/sets";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";

/** Whether a public repository has CI. That is looked into once its page stands, with code that comes only then. */
export function useCiAvailability(
  repo: RepositoryView | undefined,
  relays: LiveRelayGroup | undefined,
): boolean {
  const { confirmedMaintainers = [], selectedCoordinate } = repo ?? {};
  const coordinates = repo ? ciCoordinates(repo) : [];
  // The list at the end compares sets by their contents, so a new repo object with the same
  // coordinates and maintainers does not restart the watch.
  const isAvailable = use$(() => {
    if (!repo || !relays || coordinates.length === 0) return undefined;
    // If the import or the watcher fails, the stream falls silent instead of passing on an error,
    // and the last answer stands.
    return from(pageDrawn()).pipe(
      switchMap(() => import("./ci-availability")),
      switchMap(({ watchCiAvailability }) => watchCiAvailability(repo, relays)),
      catchError(() => NEVER),
    );
  }, [sortedSetKey(coordinates), sortedSetKey(confirmedMaintainers), selectedCoordinate, relays]);
  return isAvailable ?? false;
}
