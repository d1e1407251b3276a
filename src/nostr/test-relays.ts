import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { timer } from "rxjs";
import { afterEach, vi } from "vitest";
import { WebSocket } from "ws";
import { openLoneRelay } from "../../world/lone-relay";
import { openRequests } from "../../world/open-requests";
import type { Relay } from "../../world/relay";
import { ClientRelayPool } from "./relay-pool";

vi.stubGlobal("WebSocket", WebSocket); // Node 20 has neither
vi.stubGlobal("CloseEvent", Event);

export interface TestRelay {
  url: string;
  relay: Relay;
  /** The filters of every request the relay got, in order. */
  requests(): Filter[][];
  openRequests(): { now: number; most: number };
}

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/** A relay on this machine that lives as long as the test. */
export async function startRelay(...stored: NostrEvent[]): Promise<TestRelay> {
  const { relay, url, close } = await openLoneRelay();
  relay.stored.load(stored);
  cleanUps.push(close);
  return {
    url,
    relay,
    requests: () =>
      relay.frames.flatMap(({ text }) => {
        const [verb, , ...filters] = JSON.parse(text);
        return verb === "REQ" ? [filters] : [];
      }),
    openRequests: () => openRequests(relay),
  };
}

/** A pool whose relays reconnect at once. */
export function startPool(): ClientRelayPool {
  const pool = new ClientRelayPool();
  pool.add$.subscribe((relay) => {
    relay.reconnectTimer = () => timer(10);
  });
  cleanUps.push(() => pool.close());
  return pool;
}
