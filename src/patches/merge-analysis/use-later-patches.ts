import { use$ } from "applesauce-react/hooks/use-$";
import { map, type Observable, of, switchMap, timer } from "rxjs";
import { PATCH_KIND } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { readInto } from "@/nostr/subscriptions/read-from-relays";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";

/** Pages gather what arrives for a moment before they show it. */
const SHOWN_AFTER_MS = 200;

/**
 * Whether relays are still being asked for patches that follow those at hand. Each may name only the one before it, so
 * that the next can't be asked for earlier: until then, nobody can tell a part of a series from the whole.
 */
export function useAreLaterPatchesAwaited(
  patchIds: readonly string[],
  relays$: Observable<readonly string[]>,
): boolean {
  const ids = patchIds.join();
  const readOf = use$(() => (ids ? readLaterPatches(ids, relays$) : undefined), [ids, relays$]);
  return ids !== "" && readOf !== ids;
}

/** Gives the ids back once all relays have told, or had their time. */
function readLaterPatches(
  ids: string,
  relays$: Observable<readonly string[]>,
): Observable<string | undefined> {
  const progress = new RelayProgress();
  const filters = [{ kinds: [PATCH_KIND], "#e": ids.split(",") }];
  const patches$ = resilientRequest(relayPool, relays$, filters, { paginate: "all", progress });
  return readInto(eventStore, patches$, progress).pipe(
    switchMap((reading) =>
      reading === "loading" ? of(undefined) : timer(SHOWN_AFTER_MS).pipe(map(() => ids)),
    ),
  );
}
