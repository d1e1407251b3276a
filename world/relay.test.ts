/*
 * Runs a fresh relay behind a plain door for each test and talks to it over real WebSockets. One
 * test follows an event through replacement, forgery and deletion, the other follows two people
 * through signing in.
 */
import { makeAuthEvent } from "nostr-tools/nip42";
import type { NostrEvent } from "nostr-tools/pure";
import { afterEach, beforeEach, expect, test } from "vitest";
import { WebSocket } from "ws";
import { type Door, openDoor } from "./doors";
import { person } from "./people";
import { Relay } from "./relay";

let relay: Relay;
let door: Door;
const ada = person("ada");
const ben = person("ben");

beforeEach(async () => {
  // This name must equal the host in a sign-in event's relay tag, or the relay turns the sign-in
  // down.
  relay = new Relay("localhost");
  door = await openDoor("plain", () => relay);
});
afterEach(() => door.close());

/** Opens a connection; `say` sends a message and gives what comes back until a message of that kind. */
async function connect() {
  const socket = new WebSocket(`ws://localhost:${door.port}`);
  const heard: unknown[][] = [];
  // Listening starts before the socket opens, so that a challenge sent at once is not missed.
  socket.on("message", (data) => heard.push(JSON.parse(data.toString())));
  await new Promise((resolve) => socket.once("open", resolve));
  return async (message: unknown[] | undefined, until: string) => {
    if (message) socket.send(JSON.stringify(message));
    await expect.poll(() => heard.some((reply) => reply[0] === until)).toBe(true);
    // Emptying the list means that the next call sees only later messages.
    return heard.splice(0);
  };
}

test("keeps the newest version, serves it live and stored, and honours only its author's deletion", async () => {
  const reader = await connect();
  const writer = await connect();
  // The trip through JSON leaves just what the wire carries, so the event can be compared with
  // what comes back.
  const version = (created_at: number): NostrEvent =>
    JSON.parse(JSON.stringify(ada.sign({ kind: 30617, created_at, tags: [["d", "garden"]] })));
  const [older, newer] = [version(100), version(200)];

  expect(await reader(["REQ", "all", { kinds: [30617], "#d": ["garden"] }], "EOSE")).toEqual([
    ["EOSE", "all"],
  ]);
  expect(await writer(["EVENT", newer], "OK")).toEqual([["OK", newer.id, true, ""]]);
  expect(await reader(undefined, "EVENT")).toEqual([["EVENT", "all", newer]]);
  await writer(["EVENT", older], "OK");
  // The id and signature stay those of the old content, so verification has to fail.
  await writer(["EVENT", { ...newer, content: "forged" }], "OK");
  const deletionBy = (someone: typeof ada) => someone.sign({ kind: 5, tags: [["e", newer.id]] });
  await writer(["EVENT", deletionBy(ben)], "OK");
  expect(await writer(["REQ", "now", { authors: [ada.pubkey] }], "EOSE")).toEqual([
    ["EVENT", "now", newer],
    ["EOSE", "now"],
  ]);
  await writer(["EVENT", deletionBy(ada)], "OK");
  expect(await writer(["COUNT", "left", { kinds: [30617] }], "COUNT")).toEqual([
    ["COUNT", "left", { count: 0 }],
  ]);
});

test("lets only members in, once they have answered its challenge", async () => {
  // Set before anyone connects, since the relay sends its challenge only on connecting.
  relay.conduct.admits = new Set([ada.pubkey]);
  // Publishing directly skips the sign-in that a client's event would need.
  relay.publish(ben.sign({ kind: 1621, content: "secret" }));
  const request = ["REQ", "issues", { kinds: [1621] }];
  // Both sign in validly, but Ben is no member: his request still ends in CLOSED, while Ada's
  // reaches EOSE.
  for (const [who, ending] of [
    [ben, "CLOSED"],
    [ada, "EOSE"],
  ] as const) {
    const ask = await connect();
    const [[, challenge] = []] = await ask(undefined, "AUTH");
    expect(await ask(request, "CLOSED")).toEqual([
      ["CLOSED", "issues", expect.stringMatching(/^auth-required: /)],
    ]);
    // The challenge is right but the relay's host is not, so no key is added and the next request
    // is refused as before.
    await ask(["AUTH", who.sign(makeAuthEvent("wss://elsewhere.example", String(challenge)))], "OK");
    expect((await ask(request, "CLOSED"))[0]?.[2]).toMatch(/^auth-required: /);
    await ask(["AUTH", who.sign(makeAuthEvent("wss://localhost/", String(challenge)))], "OK");
    await ask(request, ending);
  }
});
