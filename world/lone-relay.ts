import { openDoor } from "./doors";
import { Relay } from "./relay";

export interface LoneRelay {
  relay: Relay;
  url: string;
  close(): Promise<void>;
}

/** A relay on a port of its own, for tests that need no whole world. */
export async function openLoneRelay(): Promise<LoneRelay> {
  const relay = new Relay("127.0.0.1");
  const door = await openDoor("plain", () => relay);
  return { relay, url: `ws://127.0.0.1:${door.port}`, close: () => door.close() };
}
