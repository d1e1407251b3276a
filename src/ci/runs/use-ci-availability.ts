import { use$ } from "applesauce-react/hooks/use-$";
import { catchError, from, NEVER, switchMap } from "rxjs";
import { pageDrawn } from "@/lib/page-drawn";
import { sortedSetKey } from "@/lib/sets";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import type { CiSubject } from "./ci-availability";

/** Whether a public repository has CI. That is looked into once its page stands, with code that comes only then. */
export function useCiAvailability(repo: CiSubject | undefined, relays: LiveRelayGroup | undefined): boolean {
  const { confirmedMaintainerCoordinates = [], confirmedMaintainers = [], selectedCoordinate } = repo ?? {};
  const isAvailable = use$(() => {
    if (!repo || !relays || confirmedMaintainerCoordinates.length === 0) return undefined;
    return from(pageDrawn()).pipe(
      switchMap(() => import("./ci-availability")),
      switchMap(({ watchCiAvailability }) => watchCiAvailability(repo, relays)),
      catchError(() => NEVER),
    );
  }, [
    sortedSetKey(confirmedMaintainerCoordinates),
    sortedSetKey(confirmedMaintainers),
    selectedCoordinate,
    relays,
  ]);
  return isAvailable ?? false;
}
