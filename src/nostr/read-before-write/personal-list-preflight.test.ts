import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type Person, person } from "@/../world/people";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { unixNow } from "@/lib/newest-first";
import { hurryTimers } from "@/lib/test-clock";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { startRelay, type TestRelay } from "../test-relays";
import { startUserIdentitySubscription } from "./own-lists-subscription";
import {
  type PersonalListPreflight,
  type PersonalListWrite,
  runPersonalListPreflight,
} from "./personal-list-preflight";

let ada: Person;
let outboxes: TestRelay[];
let stop = () => {};

beforeEach(async (test) => {
  ada = person(`ada of ${test.task.id}`);
  lookupRelaysSetting.next([]);
  extraRelaysSetting.next([]);
  outboxes = [await startRelay(), await startRelay()];
  eventStore.add(ada.sign({ kind: 10002, tags: outboxes.map(({ url }) => ["r", url]) }));
});
afterEach(() => stop());

function signIn() {
  stop = startUserIdentitySubscription(
    ada.pubkey,
    outboxes.map(({ url }) => url),
  );
}

function rewrite(
  kind: number,
  options: Partial<PersonalListPreflight> = {},
  publish: PersonalListWrite<unknown> = async (current) => current?.content,
) {
  const write = vi.fn(publish);
  const result = runPersonalListPreflight(
    { kind, pubkey: ada.pubkey, isActive: () => true, ...options },
    write,
  );
  return { write, result };
}

it("hands over the newest version that any relay knows, not the one at hand", async () => {
  eventStore.add(ada.sign({ kind: 3, created_at: 100, content: "at hand" }));
  outboxes[1]?.relay.publish(ada.sign({ kind: 3, created_at: 200, content: "from another device" }));
  signIn();
  expect(await rewrite(3).result).toBe("from another device");
});

it("doesn't take the word of relays that are listed too far down to be sent every version", async () => {
  outboxes.push(...(await Promise.all(Array.from({ length: 6 }, () => startRelay()))));
  const relayList = { kind: 10002, created_at: unixNow() + 1, tags: outboxes.map(({ url }) => ["r", url]) };
  eventStore.add(ada.sign(relayList));
  for (const { relay } of outboxes.slice(0, 5)) relay.conduct.refuseRequest = () => "blocked: go away";
  for (const { relay } of outboxes.slice(5)) relay.publish(ada.sign({ kind: 3, content: "old" }));
  signIn();
  await expect(rewrite(3).result).rejects.toThrow("None of your 5 outbox relay(s)");
});

it("knows a list that was signed long ago and delivered only while the connection was lost", async () => {
  hurryTimers();
  const signedAgo = (minutes: number, kind: number, content = "") =>
    ada.sign({ kind, created_at: unixNow() - 60 * minutes, content });
  const [old, fromPhone] = [signedAgo(120, 3, "old"), signedAgo(60, 3, "from the phone")];
  for (const { relay } of outboxes) for (const event of [signedAgo(1, 0), old]) relay.publish(event);
  signIn();
  expect(await rewrite(3).result).toBe("old");

  for (const { relay } of outboxes) relay.dropConnections();
  for (const { relay } of outboxes) relay.stored.add(fromPhone);
  await expect.poll(() => outboxes.some(({ url }) => relayPool.relay(url).connected)).toBe(false);
  expect(await rewrite(3).result).toBe("from the phone");
}, 10_000);

it("lets two rewrites of one list follow each other, and starts from what another window wrote", async () => {
  signIn();
  await addEventsToLocalCache([ada.sign({ kind: 3, created_at: 100, content: "ben" })]);
  const follow = (name: string) =>
    rewrite(3, {}, async (current) => {
      await new Promise((signed) => setTimeout(signed, 20));
      const created_at = (current?.created_at ?? 0) + 1;
      eventStore.add(ada.sign({ kind: 3, created_at, content: `${current?.content}, ${name}` }));
    }).result;
  await Promise.all([follow("chioma"), follow("dmitri")]);
  expect(eventStore.getReplaceable(3, ada.pubkey)?.content).toBe("ben, chioma, dmitri");
});

it("looks for a deletion of the list before it takes it up again", async () => {
  hurryTimers();
  const pins = ada.sign({ kind: 10617, content: "pins" });
  outboxes[0]?.relay.publish(pins);
  signIn();
  expect(await rewrite(10617).result).toBe("pins");

  for (const { relay } of outboxes) relay.publish(ada.sign({ kind: 5, tags: [["e", pins.id]] }));
  await vi.waitFor(() => expect(eventStore.hasEvent(pins.id)).toBe(false));
  await expect(rewrite(10617, { expectedEventId: pins.id }).result).rejects.toThrow(
    "Your pinned repositories list changed after you began editing. Review the latest value before saving.",
  );
  expect(await rewrite(10617).result).toBeUndefined();
}, 20_000);

it("lets somebody without a relay list begin one, once two lookup relays know of none", async () => {
  const ben = person("ben, who is new");
  const [first, second] = [await startRelay(), await startRelay()];
  const begin = (kind: number) =>
    runPersonalListPreflight({ kind, pubkey: ben.pubkey, isActive: () => true }, async (current) => current);
  lookupRelaysSetting.next([first.url]);
  stop = startUserIdentitySubscription(ben.pubkey, []);
  await expect(begin(10002)).rejects.toThrow("of 1 lookup relay(s) could tell whether you have a relay list");

  lookupRelaysSetting.next([first.url, second.url]);
  expect(await begin(10002)).toBeUndefined();
  await expect(begin(3)).rejects.toThrow("Could not find your relay list");
});

it("lets somebody whose own relays are gone name others, and change nothing else until then", async () => {
  hurryTimers();
  const lookups = [await startRelay(), await startRelay()];
  lookupRelaysSetting.next(lookups.map(({ url }) => url));
  const latest = ada.sign({ kind: 10002, created_at: unixNow() + 1, tags: [["r", outboxes[0]?.url ?? ""]] });
  for (const { relay } of lookups) relay.publish(latest);
  for (const { relay } of outboxes) relay.down = true;
  signIn();
  const [relayList, follows] = [rewrite(10002, {}, async (current) => current?.id), rewrite(3)];
  await expect(follows.result).rejects.toThrow("outbox relay(s) have current query coverage");
  expect(await relayList.result).toBe(latest.id);
});

it("writes nothing for an account that is no longer the active one", async () => {
  let active = true;
  for (const { relay } of outboxes) relay.conduct.endOfStoredAfter = 200;
  signIn();
  const { write, result } = rewrite(3, { isActive: () => active });
  active = false;
  await expect(result).rejects.toThrow("The active account changed. Please try again.");
  expect(write).not.toHaveBeenCalled();
});

it("refuses when the relays can't tell, and says which ones", async () => {
  for (const { relay } of outboxes) relay.conduct.refuseRequest = () => "blocked: go away";
  signIn();
  await vi.waitFor(() => expect(outboxes.every((relay) => relay.requests().length > 0)).toBe(true));
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect(rewrite(3).result).rejects.toThrow(
    "None of your 2 outbox relay(s) have current query coverage. Outbox relays: 2 rejecting the request. Lookup relays: none configured. Try again shortly; if this persists, review the relay status.",
  );
  await expect(rewrite(1).result).rejects.toThrow("uncovered kind:1.");
});
