/*
 * Runs the private relay list session against the real event store, registry and relay pool, with
 * lists that a fresh key really encrypts and signs. The signer's decrypt is a mock, so a test can
 * count its calls, make it fail or hold its answer back. Lists go into the event store, the
 * session reacts to that, and the tests read the published state. The stores are shared by all
 * tests; a new key for each keeps one test's lists out of the next.
 */
import "fake-indexeddb/auto";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { addSeenRelay } from "applesauce-core/helpers/relays";
import { afterEach, beforeEach, expect, type Mock, test, vi } from "vitest";
import { WebSocket } from "ws";
import { addPrivateHintRelay, isPrivateRelay, markEventPrivate } from "@/device/private-repository-registry";
import { lookupRelaysSetting } from "@/device/settings";
import { accounts } from "@/identity/accounts/accounts";
import { eventStore } from "@/nostr/event-store";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import { relayPool } from "@/nostr/relay-pool";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { person } from "../../../world/people";
import { GitObjectCache } from "../cache/object-cache";
import { signPrivateGitRelayList } from "./private-relay-list";
import {
  admitPrivateRelayEvent,
  privateGitRelayListState,
  retryPrivateGitRelayList,
  startPrivateGitRelayListSession,
} from "./private-relay-session";

vi.stubGlobal("WebSocket", WebSocket);
const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => stored.set(key, text),
  removeItem: (key: string) => stored.delete(key),
});

const outbox = "wss://outbox.example";
const [one, two] = ["wss://one.example/git", "wss://two.example"];
let ada: PrivateKeyAccount<unknown>;
let decrypt: Mock<(pubkey: string, text: string) => Promise<string>>;
let stop: () => void;

const state = () => privateGitRelayListState.value;
/**
 * Each start replaces `stop`. The earlier function would do nothing by then, because it returns
 * early once its session isn't the current one.
 */
const start = (outboxes = [outbox]) => {
  const signer = {
    getPublicKey: () => ada.getPublicKey(),
    signEvent: ada.signEvent.bind(ada),
    nip44: { encrypt: ada.signer.nip44.encrypt, decrypt },
  };
  stop = startPrivateGitRelayListSession({ id: ada.id, pubkey: ada.pubkey, signer }, outboxes);
};
/**
 * Signs with the account itself, not the mocked signer, so that the decoding done while signing
 * isn't counted in `decrypt`. Passing the previous list's time makes the new one later even within
 * the same second: with 100 before and a clock at 100 it gets 101.
 */
const publishList = async (relays: string[], previous = 0) => {
  const event = await signPrivateGitRelayList(ada.pubkey, ada, relays, previous);
  // Signing leaves a decrypted copy behind, and with it the session would never ask the signer.
  stored.clear(); // as if another device had written it
  eventStore.add(event);
  return event;
};
const becomes = (expected: object) => vi.waitFor(() => expect(state()).toMatchObject(expected));

beforeEach(() => {
  ada = PrivateKeyAccount.generateNew();
  accounts.addAccount(ada);
  accounts.setActive(ada);
  decrypt = vi.fn((pubkey: string, text: string) => ada.signer.nip44.decrypt(pubkey, text));
  stop = () => {};
});
afterEach(() => {
  stop();
  stored.clear();
});

test("the listed relays are private from then on, and the signer is asked once for each version", async () => {
  const first = await publishList([one, two]);
  // The second session begins while the first one's decryption is pending and shares its promise.
  // The third, after `stop`, finds the stored copy. Hence one call for three sessions.
  start([]);
  start();
  await becomes({ status: "ready", relayUrls: [one, two], sourceEvent: { id: first.id } });
  expect([one, two].every(isPrivateRelay)).toBe(true);
  stop();
  expect(isPrivateRelay(one)).toBe(false);
  start();
  await becomes({ status: "ready", relayUrls: [one, two] });
  expect(decrypt).toHaveBeenCalledTimes(1);

  // Puts the relay into the pool, so that its removal can be seen once the list drops it. Dropping
  // one relay also clears the account's whole private memory, which is why the blob must vanish
  // although the other relay stays listed.
  relayPool.relay(two);
  const { blobs } = new GitObjectCache(`private:${ada.pubkey}:1:https://x.example`);
  blobs.put([["abc", new Uint8Array(1)]]);
  await publishList([one], first.created_at);
  await becomes({ status: "ready", relayUrls: [one] });
  expect(isPrivateRelay(two)).toBe(false);
  expect(relayPool.relays.has(two)).toBe(false);
  expect(blobs.peek("abc")).toBeUndefined();
});

test("without a list, its absence counts only once a relay that would have it was read to the end", async () => {
  start();
  expect(state()).toMatchObject({ status: "loading", pubkey: ada.pubkey });
  const progress = new RelayProgress();
  const release = ownListsProgress.activate(ada.pubkey, progress);
  progress.list([outbox]);
  expect(state().status).toBe("loading");
  progress.fails(outbox, { state: "lost" });
  expect(state()).toMatchObject({
    status: "unavailable",
    error: "None of your outbox relays completed the private Git relay list check",
  });
  progress.tellsAll(outbox);
  expect(state()).toMatchObject({ status: "ready", relayUrls: [] });

  // With neither kind of relay there is nothing to wait for, so the session gives up at once
  // instead of loading forever.
  lookupRelaysSetting.next([]);
  start([]);
  expect(state()).toMatchObject({
    status: "unavailable",
    error: expect.stringMatching(/^No outbox or lookup/),
  });
  release();
});

test("a signer that fails takes no relay away, is not asked again by itself, and is by a retry", async () => {
  const first = await publishList([one]);
  start();
  await becomes({ status: "ready" });
  decrypt.mockRejectedValue(new Error("locked"));
  await publishList([two], first.created_at);
  await becomes({
    status: "unavailable",
    relayUrls: [one],
    sourceEvent: { id: first.id },
    error: "Failed to decrypt the private Git relay list",
  });
  expect(isPrivateRelay(one)).toBe(true);
  // Changes in reading progress refresh the session too. The failed event's id is remembered, so
  // the count stays at two: one success, one failure.
  ownListsProgress.activate(ada.pubkey, new RelayProgress())();
  expect(decrypt).toHaveBeenCalledTimes(2);

  decrypt.mockImplementation((pubkey: string, text: string) => ada.signer.nip44.decrypt(pubkey, text));
  // A retry that names an older session is ignored.
  retryPrivateGitRelayList(state().generation - 1);
  expect(state().status).toBe("unavailable");
  retryPrivateGitRelayList(state().generation);
  expect(state()).toMatchObject({ status: "loading", relayUrls: [one] });
  await becomes({ status: "ready", relayUrls: [two] });
});

test("a list that is wrong admits no relay", async () => {
  const first = await publishList([one]);
  start();
  await becomes({ status: "ready" });
  // Decrypts properly but has the wrong tag name, so the list itself is at fault, not the signer.
  // That withdraws the earlier relays instead of keeping them.
  const content = await ada.signer.nip44.encrypt(ada.pubkey, '[["r","wss://one.example"]]');
  const created_at = first.created_at + 1;
  const wrong = await ada.signEvent({ kind: 10318, created_at, tags: [], content });
  eventStore.add(wrong);
  await becomes({ status: "unavailable", relayUrls: [], sourceEvent: { id: wrong.id } });
  expect(isPrivateRelay(one)).toBe(false);
});

test("logging out takes everything private along, even what arrives late", async () => {
  let answer = (_: string) => {};
  await publishList([one]);
  start();
  await becomes({ status: "ready" });
  const { generation } = state();
  const issue = person("ben").sign({ kind: 1621, content: "secret" });
  markEventPrivate(issue);
  eventStore.add(issue);
  relayPool.relay(one);

  decrypt.mockReturnValue(new Promise<string>((resolve) => (answer = resolve)));
  await publishList([two], state().sourceEvent?.created_at);
  // The decryption has to be under way before the session stops, or there would be no late answer
  // to ignore.
  await vi.waitFor(() => expect(decrypt).toHaveBeenCalledTimes(2));
  stop();
  accounts.removeAccount(ada);
  answer(JSON.stringify([["g", two]]));
  // Nothing observable should follow the late answer, so the test can only give it time to do
  // harm.
  await new Promise((resolve) => setTimeout(resolve, 20));

  expect(state()).toEqual({ generation: expect.any(Number), status: "logged-out", relayUrls: [] });
  expect(state().generation).toBeGreaterThan(generation);
  expect(eventStore.hasEvent(issue.id)).toBe(false);
  expect(relayPool.relays.has(one)).toBe(false);
  expect(addPrivateHintRelay(ada.id, ada.pubkey, generation, one)).toBe(false);
  expect([...stored.keys()]).toEqual([]);
});

test("of what a private relay sent, only private announcements may show in public views", async () => {
  start();
  const ben = person("ben");
  const announce = (...tags: string[][]) => ben.sign({ kind: 30617, tags: [["d", "field-notes"], ...tags] });
  const isAdmitted = (event: ReturnType<typeof announce>, ...seenOn: string[]) => {
    for (const relay of seenOn) addSeenRelay(event, relay);
    return admitPrivateRelayEvent(event, [one]);
  };
  expect(isAdmitted(announce(["name", "1"]), outbox)).toBe(true);
  // One private relay among those that sent it is enough to hold it back, and the trailing slash
  // makes no difference after normalizing.
  expect(isAdmitted(announce(["name", "2"]), outbox, `${one}/`)).toBe(false);
  expect(isAdmitted(announce(["private", "true"]), one)).toBe(true);
  expect(isAdmitted(ben.sign({ kind: 1621 }), one)).toBe(false);
});
