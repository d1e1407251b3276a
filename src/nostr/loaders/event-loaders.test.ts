/*
 * Runs the loaders against test relays and an in-memory IndexedDB, and checks who is asked, who
 * must not be, and what ends up in the event store. Each test starts with a new relay as the only
 * extra relay and with no index relays, so what that relay heard shows what was asked in general.
 * Event store, device cache and private registry are shared by the tests, so those that mark
 * something private clear the registry at their end.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, it, vi } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import {
  clearPrivateRegistry,
  markPrivateCoordinate,
  setPrivateListRelays,
} from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { hurryTimers } from "@/lib/test-clock";
import { person } from "../../../world/people";
import { eventStore } from "../event-store";
import { startRelay, type TestRelay } from "../test-relays";
import { holdBack } from "../where-to-ask";
import { eventLoader, startLoadingMissingEvents } from "./event-loaders";
import { waitForMailboxes } from "./find-mailboxes";

// No test asks the relays that the product ships with.
vi.mock("@/device/built-in-services", async (original) => ({
  ...(await original<object>()),
  DEFAULT_LOOKUP_RELAYS: [],
}));

let relay: TestRelay;
beforeEach(async () => {
  relay = await startRelay();
  extraRelaysSetting.next([relay.url]);
  gitIndexRelaysSetting.next([]);
  // Some tests only subscribe to the store and never call a loader; this is what makes such a
  // subscription fetch the event.
  startLoadingMissingEvents();
});

it("shows a profile from the device at once, and its newer version when a relay has one", async () => {
  const ada = person("ada");
  await addEventsToLocalCache([ada.sign({ kind: 0, created_at: 100, content: "old" })]);
  relay.relay.publish(ada.sign({ kind: 0, created_at: 200, content: "new" }));
  const shown: (string | undefined)[] = [];
  eventStore.replaceable(0, ada.pubkey).subscribe((event) => shown.push(event?.content));

  // The order matters: had the relay's version come first, the store would have refused the one
  // from the device as outdated, and "old" would never show.
  await expect.poll(() => shown).toEqual([undefined, "old", "new"]);
});

it("asks no relay for an event that lies on the device", async () => {
  const note = person("ben").sign({ kind: 1, content: "kept" });
  await addEventsToLocalCache([note]);
  const found = await new Promise<string[]>((resolve) => {
    const contents: string[] = [];
    eventLoader({ id: note.id }).subscribe({
      next: ({ content }) => contents.push(content),
      // Waiting for completion, not for the first event, makes the check below count: by then the
      // loader has nothing more to ask.
      complete: () => resolve(contents),
    });
  });
  expect(found).toEqual(["kept"]);
  expect(relay.relay.heard(note.id)).toBe(false);
});

it("finds a repository that is announced on its own relay, which is away, and on the index relays", async () => {
  const announcement = person("ada").sign({ kind: 30617, tags: [["d", "attic"]] });
  // The relay from `beforeEach` doesn't have the announcement, so it can only be found if this
  // index relay is asked.
  gitIndexRelaysSetting.next([(await startRelay(announcement)).url]);
  eventLoader({ kind: 30617, pubkey: announcement.pubkey, identifier: "attic" }).subscribe();
  await expect.poll(() => eventStore.hasEvent(announcement.id), { timeout: 3000 }).toBe(true);
});

it("asks only private relays for an event that is said to be on one", async () => {
  const secret = person("ada").sign({ kind: 1621, content: "secret" });
  const members = await startRelay(secret);
  setPrivateListRelays("account", secret.pubkey, 1, [members.url]);
  // Both addresses are given as hints, but asking the open one would tell it the id of a private
  // event.
  eventLoader({ id: secret.id, relays: [relay.url, members.url] }).subscribe();
  await expect.poll(() => eventStore.hasEvent(secret.id), { timeout: 3000 }).toBe(true);
  expect(relay.relay.heard(secret.id)).toBe(false);
  clearPrivateRegistry();
});

it("visits relays that only texts name a few at a time, when nobody else has the event, and leaves them", async () => {
  let open = 0;
  let most = 0;
  class CountedSocket extends WebSocket {
    constructor(address: string) {
      super(address);
      // Counted on construction, so sockets that are still connecting are included in the peak.
      most = Math.max(most, ++open);
    }
    override close() {
      open--;
      super.close();
    }
  }
  vi.stubGlobal("WebSocket", CountedSocket);
  const ada = person("ada");
  const notes = Array.from({ length: 12 }, (_, i) => ada.sign({ kind: 1, content: `Only on relay ${i}` }));
  const relays = await Promise.all(notes.map((note) => startRelay(note)));
  // A late end of stored events stretches each visit, so that visiting all twelve at once would
  // show in `most`.
  for (const { relay } of relays) relay.conduct.endOfStoredAfter = 100;
  const known = ada.sign({ kind: 1, content: "Known to all" });
  relay.relay.publish(known);

  for (const [i, { id }] of notes.entries()) eventLoader({ id, relays: [relays[i]?.url ?? ""] }).subscribe();
  eventLoader({ id: known.id, relays: [relays[0]?.url ?? ""] }).subscribe();
  await expect.poll(() => notes.every(({ id }) => eventStore.hasEvent(id)), { timeout: 12_000 }).toBe(true);
  expect(most).toBeLessThanOrEqual(5); // with the one that is asked for everything
  // The visited relays must have been closed again; only the connection to the general relay may
  // remain.
  await expect.poll(() => open).toBeLessThanOrEqual(1);
  // The first relay was named as a hint for this note too, but the general relay has it, so the
  // hint must not be followed.
  expect(relays[0]?.relay.heard(known.id)).toBe(false);
});

it("lets nobody wait behind dozens of silent relays that another text names", async () => {
  hurryTimers();
  const silent = await startRelay();
  silent.relay.conduct.endOfStoredAfter = "never";
  // One server plays sixty relays, as each path makes another address. The ids differ as well: 59
  // becomes "3b" after 62 zeros.
  for (let i = 0; i < 60; i++)
    eventLoader({ id: i.toString(16).padStart(64, "0"), relays: [`${silent.url}/${i}`] }).subscribe();
  // The real requests start only once the silent relay has been asked, so that they meet a loader
  // that is already busy.
  await expect.poll(() => silent.relay.frames.length, { timeout: 3000 }).toBeGreaterThan(0);

  const ada = person("ada");
  const note = ada.sign({ kind: 1, content: "Only here" });
  const article = ada.sign({ kind: 30023, tags: [["d", "guide"]] });
  const { url } = await startRelay(note, article);
  eventLoader({ id: note.id, relays: [url] }).subscribe();
  // Asked for by address, the note above by id: neither way may get stuck behind the silent
  // relays.
  eventLoader({ kind: 30023, pubkey: ada.pubkey, identifier: "guide", relays: [url] }).subscribe();
  const areFound = () => [note, article].every(({ id }) => eventStore.hasEvent(id));
  await expect.poll(areFound).toBe(true);
});

it("loads no announcement of which it isn't known whether it is private, nor ever a private one", async () => {
  const cleo = person("cleo");
  const release = ["open", "secret"].map((name) => holdBack(repoCoordinate(cleo.pubkey, name)));
  for (const identifier of ["open", "secret"]) {
    relay.relay.publish(cleo.sign({ kind: 30617, tags: [["d", identifier]] }));
    eventStore.addressable({ kind: 30617, pubkey: cleo.pubkey, identifier }).subscribe();
  }
  // Longer than the second for which look-ups are gathered, so a request that was merely waiting
  // to be sent would have gone out by now.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(relay.relay.frames).toEqual([]);

  // Must come before the release: once nothing is held back, only this mark keeps "secret" from
  // being asked for.
  markPrivateCoordinate(repoCoordinate(cleo.pubkey, "secret"));
  for (const end of release) end("clear");
  await expect.poll(() => eventStore.hasReplaceable(30617, cleo.pubkey, "open")).toBe(true);
  expect(relay.relay.heard("secret")).toBe(false);
  clearPrivateRegistry();
});

it("waits three seconds for someone's relay list, and no longer", async () => {
  hurryTimers();
  const [dora, eve] = [person("dora"), person("eve")];
  const urls = ["wss://In.example/", "wss://out.example", "wss://both.example"];
  relay.relay.publish(
    dora.sign({ kind: 10002, tags: urls.map((url, i) => ["r", url, ...["read", "write"].slice(i, i + 1)]) }),
  );
  const started = Date.now();
  expect(await Promise.all([waitForMailboxes(dora.pubkey), waitForMailboxes(eve.pubkey)])).toEqual([
    {
      inboxes: ["wss://in.example", "wss://both.example"],
      outboxes: ["wss://out.example", "wss://both.example"],
    },
    undefined,
  ]);
  // Both waits run at once, so the time measured is that of eve, who has no list; the bound lies a
  // little below three seconds to allow for timer inaccuracy.
  expect(Date.now() - started).toBeGreaterThan(2900);
  expect(Date.now() - started).toBeLessThan(10_000);
});
