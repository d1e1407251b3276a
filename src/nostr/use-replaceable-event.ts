import type { NostrEvent } from "applesauce-core/helpers/event";
import { useCallback, useSyncExternalStore } from "react";
import { eventStore } from "./event-store";

/**
 * The store's current version of someone's replaceable event. It belongs to the given person from the first render
 * on: a list that reuses its rows never shows the previous one's.
 */
export function useReplaceableEvent(
  kind: number,
  pubkey: string | undefined,
  identifier?: string,
): NostrEvent | undefined {
  const subscribe = useCallback(
    (onChange: () => void) => {
      if (pubkey === undefined) return () => {};
      const changes = eventStore.replaceable(kind, pubkey, identifier).subscribe(onChange);
      return () => changes.unsubscribe();
    },
    [kind, pubkey, identifier],
  );
  return useSyncExternalStore(subscribe, () =>
    pubkey === undefined ? undefined : eventStore.getReplaceable(kind, pubkey, identifier),
  );
}
