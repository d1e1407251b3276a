import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RelayPool } from "applesauce-relay";
import { filter, merge, type Observable, share, switchMap, take } from "rxjs";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import {
  type ResilientSubscriptionOptions,
  resilientSubscription,
} from "../subscriptions/many-relays-subscription";
import { batchLookUps } from "./batch-look-ups";

interface IdBatchLoaderOptions {
  /** How long look-ups are gathered. */
  bufferTime?: number;
  bufferSize?: number;
  extraRelays?: string[];
  /** Keep listening after the stored events. */
  live?: boolean;
  relayOpts?: Omit<ResilientSubscriptionOptions, "autoClose">;
}

/** Looks events up by their ids, many with one request for each relay. */
export function createIdBatchLoader(
  pool: RelayPool,
  options: IdBatchLoaderOptions = {},
): (id: string, relays: readonly string[]) => Observable<NostrEvent> {
  const { bufferTime = 500, bufferSize = 200, extraRelays = [], live = false, relayOpts } = options;

  const join = batchLookUps(
    bufferTime,
    bufferSize,
    (requests: { id: string; relays: readonly string[] }[]) => {
      const idsByRelay = new Map<string, Set<string>>();
      for (const { id, relays } of requests) {
        for (const relay of uniqueWebSocketRelayUrls([...relays, ...extraRelays])) {
          idsByRelay.set(relay, (idsByRelay.get(relay) ?? new Set()).add(id));
        }
      }
      const answers = Array.from(idsByRelay, ([relay, ids]) =>
        resilientSubscription(pool, [relay], [{ ids: [...ids] }], { ...relayOpts, autoClose: !live }),
      );
      // It runs to its end even when nobody waits any more, and never a second time.
      return merge(...answers).pipe(
        share({ resetOnRefCountZero: false, resetOnComplete: false, resetOnError: false }),
      );
    },
  );

  return (id, relays) => {
    const found = join({ id, relays }).pipe(
      switchMap((answers) => answers),
      filter((event) => event.id === id),
    );
    return live ? found : found.pipe(take(1));
  };
}
