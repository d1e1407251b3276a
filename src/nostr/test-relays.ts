import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { RelayPool } from "applesauce-relay";
import { timer } from "rxjs";
import { afterEach, vi } from "vitest";
import { WebSocket } from "ws";
import { openDoor } from "../../world/doors";
import { Relay } from "../../world/relay";

vi.stubGlobal("WebSocket", WebSocket); // Node 20 has none

export interface TestRelay {
  url: string;
  relay: Relay;
  /** The filters of every request the relay got, in order. */
  requests(): Filter[][];
  /** How many requests are open on the relay now, and how many there ever were at once. */
  openRequests(): { now: number; most: number };
}

const cleanUps: (() => unknown)[] = [];
afterEach(async () => {
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

/** A relay on this machine that lives as long as the test. */
export async function startRelay(...stored: NostrEvent[]): Promise<TestRelay> {
  const relay = new Relay("localhost");
  relay.stored.load(stored);
  const door = await openDoor("plain", () => relay);
  cleanUps.push(() => door.close());
  const messages = (verb: string): unknown[][] =>
    relay.frames.map((frame) => JSON.parse(frame.text)).filter(([name]) => name === verb);
  return {
    url: `ws://localhost:${door.port}`,
    relay,
    requests: () => messages("REQ").map(([, , ...filters]) => filters as Filter[]),
    openRequests() {
      const open = new Set<string>();
      let most = 0;
      for (const { text, connection } of relay.frames) {
        const [verb, id] = JSON.parse(text);
        if (verb === "REQ") open.add(`${connection} ${id}`);
        if (verb === "CLOSE" || verb === "CLOSED") open.delete(`${connection} ${id}`);
        most = Math.max(most, open.size);
      }
      return { now: open.size, most };
    },
  };
}

/** A pool whose relays reconnect at once. */
export function startPool(): RelayPool {
  const pool = new RelayPool();
  pool.add$.subscribe((relay) => {
    relay.reconnectTimer = () => timer(10);
  });
  cleanUps.push(() => pool.close());
  return pool;
}
