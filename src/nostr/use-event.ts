import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer, EventPointer } from "applesauce-core/helpers/pointers";
import { useCallback, useEffect, useSyncExternalStore } from "react";
import { filter, merge } from "rxjs";
import { eventStore } from "./event-store";
import { eventLoader } from "./loaders/event-loaders";

/** The event as far as the store holds it; nothing is asked of any relay. */
export function useEventById(id: string | undefined): NostrEvent | undefined {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const changes = merge(eventStore.insert$, eventStore.remove$)
        .pipe(filter((event) => event.id === id))
        .subscribe(onChange);
      return () => changes.unsubscribe();
    },
    [id],
  );
  return useSyncExternalStore(subscribe, () => (id === undefined ? undefined : eventStore.getEvent(id)));
}

/** The event, looked up where the pointer says when the store doesn't hold it. */
export function useEventByPointer(pointer: EventPointer | undefined): NostrEvent | undefined {
  const id = pointer?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other hints for the same event don't start a new look-up
  useEffect(() => {
    if (!pointer || eventStore.hasEvent(pointer.id)) return;
    const request = eventLoader(pointer).subscribe({ error: () => {} });
    return () => request.unsubscribe();
  }, [id]);
  return useEventById(id);
}

/** The newest version of an addressable event as far as the store holds it; nothing is asked of any relay. */
export function useStoredEventByAddress(pointer: AddressPointer | undefined): NostrEvent | undefined {
  const { kind, pubkey, identifier } = pointer ?? {};
  const subscribe = useCallback(
    (onChange: () => void) => {
      const changes = merge(eventStore.insert$, eventStore.remove$)
        .pipe(filter((event) => event.kind === kind && event.pubkey === pubkey))
        .subscribe(onChange);
      return () => changes.unsubscribe();
    },
    [kind, pubkey],
  );
  return useSyncExternalStore(subscribe, () =>
    kind === undefined || pubkey === undefined
      ? undefined
      : eventStore.getReplaceable(kind, pubkey, identifier),
  );
}

/** The newest version of an addressable event, looked up where the pointer says. */
export function useEventByAddress(pointer: AddressPointer | undefined): NostrEvent | undefined {
  const { kind, pubkey, identifier } = pointer ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: other hints for the same address don't start a new look-up
  useEffect(() => {
    if (!pointer) return;
    const request = eventLoader(pointer).subscribe({ error: () => {} });
    return () => request.unsubscribe();
  }, [kind, pubkey, identifier]);
  return useStoredEventByAddress(pointer);
}
