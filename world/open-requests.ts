import type { Relay } from "./relay";

/** How many requests clients have open on the relay, over all connections: now, and when there were most. */
export function openRequests(relay: Relay): { now: number; most: number } {
  const open = new Set<string>();
  let most = 0;
  for (const { text, connection } of relay.frames) {
    const [verb, id] = JSON.parse(text);
    if (verb === "REQ") open.add(`${connection} ${id}`);
    if (verb === "CLOSE" || verb === "CLOSED") open.delete(`${connection} ${id}`);
    most = Math.max(most, open.size);
  }
  return { now: open.size, most };
}
