import { use$ } from "applesauce-react/hooks/use-$";
import { useCallback, useEffect, useMemo } from "react";
import { BehaviorSubject } from "rxjs";
import { relayCurationModeSetting } from "@/device/settings";
import { isHex64 } from "@/lib/identifier-patterns";
import { useEventById } from "@/nostr/use-event";
import type { EventSearch } from "../event-search/event-search-state";
import { useEventSearch } from "../event-search/use-event-search";
import { useRepoContext } from "../repo-context";
import { followItemThread } from "./follow-item-thread";
import { itemSearchGroups } from "./thread-relays";

export interface ItemThreadSearch {
  /** Runs while the event store doesn't hold the item. */
  readonly search: EventSearch | undefined;
  /** Asks relays too that the repository's maintainers didn't choose; undefined when none are left to ask. */
  readonly searchMore: (() => void) | undefined;
}

/**
 * Looks for an item of the repository that is open, and keeps all that is said about it arriving. An address may hold
 * any text in place of an id: nobody is asked for that.
 */
export function useItemThreadSearch(itemId: string): ItemThreadSearch {
  const { itemRelays } = useRepoContext();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each item is first looked for in the usual places
  const searchesFurther$ = useMemo(() => new BehaviorSubject(false), [itemId]);
  const searchesFurther = use$(searchesFurther$);
  const mode = use$(relayCurationModeSetting);

  const isId = isHex64(itemId);
  useEffect(() => {
    if (!isId) return;
    const thread = followItemThread(itemId, itemRelays, searchesFurther$).subscribe({ error: () => {} });
    return () => thread.unsubscribe();
  }, [itemId, isId, itemRelays, searchesFurther$]);

  const isHeld = useEventById(itemId) !== undefined;
  const search = useEventSearch(
    isId && !isHeld ? { type: "event", id: itemId } : undefined,
    itemSearchGroups(itemRelays, searchesFurther),
  );
  const searchMore = useCallback(() => searchesFurther$.next(true), [searchesFurther$]);
  const isMoreLeft = !itemRelays.isPrivate && mode === "repo" && !searchesFurther;
  return { search, searchMore: isMoreLeft ? searchMore : undefined };
}
