import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer } from "applesauce-core/helpers/pointers";
import { useCallback, useEffect, useSyncExternalStore } from "react";
import { filter, merge } from "rxjs";
import { eventStore } from "./event-store";
import { eventLoader } from "./loaders/event-loaders";
import type { MissingEvent } from "./loaders/missing-event";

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

/**
 * Looks for an event, or for the newest version of an address, where the pointer says. What is found goes into the event
 * store. Versions are asked for in any case, since the store may hold an old one.
 */
export function useLookUp(pointer: MissingEvent | AddressPointer | undefined): void {
  const key = pointer && ("id" in pointer ? pointer.id : addressOf(pointer));
  // biome-ignore lint/correctness/useExhaustiveDependencies: other hints for the same event don't start a new look-up
  useEffect(() => {
    if (!pointer || ("id" in pointer && eventStore.hasEvent(pointer.id))) return;
    const request = eventLoader(pointer).subscribe({ error: () => {} });
    return () => request.unsubscribe();
  }, [key]);
}

const addressOf = ({ kind, pubkey, identifier }: AddressPointer) => `${kind}:${pubkey}:${identifier}`;

/** The event, looked up where the pointer says when the store doesn't hold it. */
export function useEventByPointer(pointer: MissingEvent | undefined): NostrEvent | undefined {
  useLookUp(pointer);
  return useEventById(pointer?.id);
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
