import { use$ } from "applesauce-react/hooks/use-$";
import { map } from "rxjs";
import type { EventSearch, EventSearchTarget } from "./event-search-state";
import { type RelaySearchGroup, searchForEvent } from "./find-event";

function keyOf(target: EventSearchTarget): string {
  if (target.type === "event") return `event:${target.id}:${target.authorPubkey ?? ""}`;
  if (target.type === "profile") return `profile:${target.pubkey}`;
  return `address:${target.kind}:${target.pubkey}:${target.identifier}`;
}

/**
 * Searches as long as there is a target. Another target, other group labels or another restart key begin a new search;
 * new objects that say the same don't.
 */
export function useEventSearch(
  target: EventSearchTarget | undefined,
  groups: readonly RelaySearchGroup[],
  restartKey?: string | number,
): EventSearch | undefined {
  const labels = groups.map(({ label }) => label).join("|");
  const key = target && [keyOf(target), labels, restartKey].join("|");
  const found = use$(
    () => target && searchForEvent(target, groups).pipe(map((search) => ({ key, search }))),
    [key],
  );
  return found?.key === key ? found?.search : undefined; // what was last heard may belong to another search
}
