/*
 * Runs the resolver against three local ElectrumX servers over real sockets, covering imports,
 * fallback between servers, expiry and partial failure. The resolver keeps its answers between
 * tests, so each test needs names that no earlier one has looked up.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { WebSocket as NodeWebSocket } from "ws";
import { type Door, openDoor } from "../../../../world/doors";
import { ElectrumxServer } from "../../../../world/electrumx-server";
import { useWebSocketImplementation as speakThrough } from "./electrumx-connection";
import { resolveNamecoinLookup } from "./resolver";

const ada = "a".repeat(64);
const chains = [new ElectrumxServer(), new ElectrumxServer(), new ElectrumxServer()] as const;
const [first, second, third] = chains;
let doors: Door[] = [];

beforeAll(async () => {
  doors = await Promise.all(chains.map((chain) => openDoor("plain", () => chain)));
  // The servers here have no certificate.
  speakThrough((url) => new NodeWebSocket(url.replace("wss:", "ws:")) as unknown as WebSocket);
});
afterAll(() => Promise.all(doors.map((door) => door.close())));

/**
 * Servers are asked in this order, and their ports are part of the key under which answers are
 * kept.
 */
const resolve = (text: string) =>
  resolveNamecoinLookup(
    text,
    doors.map(({ port }) => ({ host: "127.0.0.1", port })),
  );

it("reads a name and what it imports from the chain, once", async () => {
  // Brings the value above 255 bytes, so that its length in the script takes two bytes instead of
  // one.
  const padding = "x".repeat(300);
  first.register("d/shop", { import: "d/keys", padding });
  first.register("d/keys", { nostr: { names: { ada }, relays: ["wss://relay.example"] } });
  const resolved = { status: "resolved", result: { pubkey: ada, relays: ["wss://relay.example"] } };
  expect(await resolve("Ada@shop.bit")).toEqual(resolved);
  const calls = first.asked.length;
  // Case and outer spaces aren't part of the key, so this is answered without another call.
  expect(await resolve("ada@shop.bit ")).toEqual(resolved);
  expect(first.asked).toHaveLength(calls);
});

it("goes on to the next server when one is off or doesn't know the name", async () => {
  first.down = true;
  third.register("id/ada", { nostr: ada });
  expect(await resolve("id/ada")).toMatchObject({ status: "resolved" });
  // One server that is up and doesn't know the name is enough for "not-found", even with another
  // one off.
  expect(await resolve("id/nobody")).toEqual({ status: "not-found" });
  for (const chain of chains) chain.down = true;
  const answers = await Promise.all([resolve("id/later"), resolve("id/later")]);
  expect(answers).toEqual([{ status: "unavailable" }, { status: "unavailable" }]);
  for (const chain of chains) chain.down = false;
  second.register("id/later", { nostr: ada });
  // "unavailable" isn't kept, unlike the other answers, so the name is asked for afresh.
  expect(await resolve("id/later")).toMatchObject({ status: "resolved" });
});

// The age is the tip minus the block of the last update: 36,000 is expired, 35,999 isn't yet. An
// age equal to the tip gives height 0, for which expiry isn't checked.
it.each([
  ["expired", 36_000, "not-found"],
  ["about-to-expire", 35_999, "resolved"],
  ["not-in-a-block-yet", first.tip, "resolved"],
])("a name that is %s", async (name, age, status) => {
  first.register(`d/${name}`, { nostr: ada }, first.tip - age);
  expect(await resolve(`${name}.bit`)).toMatchObject({ status });
});

it("doesn't take a name whose references can't be read for one that names nobody", async () => {
  first.register("d/half", { import: "d/rest" });
  first.register("d/rest", { nostr: ada });
  let connections = 0;
  // The first connection reads d/half; the next, for d/rest, is closed at once. With the other
  // servers down the import stays unread, and d/half itself names no key.
  first.connect = (socket) =>
    ++connections === 1 ? ElectrumxServer.prototype.connect.call(first, socket) : socket.close();
  second.down = third.down = true;
  expect(await resolve("half.bit")).toEqual({ status: "unavailable" });
  first.connect = ElectrumxServer.prototype.connect;
  expect(await resolve("half.bit")).toMatchObject({ status: "resolved" });
});
