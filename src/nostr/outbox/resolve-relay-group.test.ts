/*
 * Puts relay lists, announcements and settings in place, then checks which relay URLs a group id
 * resolves to, and when a change makes the outbox resolve again. The groups are read from shared
 * state: the event store, the local cache, the private registry and the relay settings. After each
 * test the registry and the stored lists and announcements are removed, but settings changed by
 * one test stay for the next ones.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { clearPrivateRegistry, setPrivateCoordinateRelays } from "@/device/private-repository-registry";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { hurryTimers } from "@/lib/test-clock";
import { person } from "../../../world/people";
import { eventStore } from "../event-store";
import { startRelay } from "../test-relays";
import { fixedRelayGroupId, type RelayGroupId } from "./relay-group-id";
import {
  resolveRelayGroup,
  startOutboxReResolution,
  watchOutboxesForReResolution,
} from "./resolve-relay-group";

vi.stubGlobal("WebSocket", WebSocket);
const ada = person("ada");
const relays = (...letters: string[]) => letters.map((letter) => `wss://${letter}.example`);
const relayList = (created_at: number, ...tags: string[][]) => ada.sign({ kind: 10002, created_at, tags });

afterEach(() => {
  clearPrivateRegistry();
  eventStore.removeByFilters({ kinds: [10002, 30617] });
});

test("each kind of group gives its relays, and what can't be read gives none", async () => {
  // Entries without a marker count for both reading and writing, and the expected results stop at
  // five relays: the outbox gets a to e, the inbox gets in.example and a to d.
  eventStore.add(
    relayList(1, ["r", "wss://in.example", "read"], ...relays(..."abcdef").map((url) => ["r", url])),
  );
  eventStore.add(
    ada.sign({
      kind: 30617,
      tags: [
        ["d", "odd:name"],
        ["relays", "wss://repo.example/"],
      ],
    }),
  );
  const fromLastVisit = [
    ["d", "met before"],
    ["relays", "wss://b.example"],
  ];
  // This goes into the cache and not straight into the event store, so its row in the table
  // depends on repositoryRelays fetching a missing announcement first.
  await addEventsToLocalCache([ada.sign({ kind: 30617, tags: fromLastVisit })]);
  setPrivateCoordinateRelays([`30617:${ada.pubkey}:vault`], ["wss://private.example"]);
  const table: [RelayGroupId, readonly string[]][] = [
    [`outbox:${ada.pubkey}`, relays(..."abcde")],
    [`inbox:${ada.pubkey}`, ["wss://in.example", ...relays(..."abcd")]],
    [`outbox:${ada.pubkey.toUpperCase()}`, []],
    [`30617:${ada.pubkey}:odd:name`, ["wss://repo.example"]],
    [`30617:${ada.pubkey}:met before`, ["wss://b.example"]],
    [`30617:${ada.pubkey}:unknown`, []],
    [`30617:${ada.pubkey}:vault`, ["wss://private.example"]],
    ["30617::", []],
    ["fallback-relays", extraRelaysSetting.value],
    [`best-effort:${fixedRelayGroupId(["wss://x.example/"]) ?? "index-relays"}`, ["wss://x.example"]],
  ];
  for (const [group, expected] of table) {
    expect([group, [...(await resolveRelayGroup(group))].sort()]).toEqual([group, [...expected].sort()]);
  }
});

test("whoever has no relay list is written to where their client reads, once relays have confirmed that", async () => {
  hurryTimers();
  const relay = await startRelay();
  extraRelaysSetting.next([relay.url]);
  lookupRelaysSetting.next([]);
  relay.relay.down = true;
  // The one relay asked tells nothing, so whether a list exists stays unknown, and the group is
  // empty instead of falling back.
  expect(await resolveRelayGroup(`inbox:${ada.pubkey}`)).toEqual([]);
  relay.relay.down = false;
  // Now one relay out of one has confirmed that there is no list, so the fallbacks stand in for
  // the empty inbox, and they are this same relay.
  expect(await resolveRelayGroup(`inbox:${ada.pubkey}`)).toEqual([relay.url]);
});

test("whoever has moved is written to where they were, and as soon as the page knows where they are", async () => {
  const ben = person("ben"); // whose list nothing has followed so far
  const list = (created_at: number, url: string) => ben.sign({ kind: 10002, created_at, tags: [["r", url]] });
  const relay = await startRelay(list(2, "wss://new.example"));
  lookupRelaysSetting.next([relay.url]);
  eventStore.add(list(1, "wss://old.example"));
  const found: (readonly string[])[] = [];
  const resolve = async () => void found.push(await resolveRelayGroup(`inbox:${ben.pubkey}`));
  // Subscribing after the old list was stored keeps that one from triggering anything. The first
  // resolve finds old.example and starts a look for newer lists; when the relay's list enters the
  // store, its insertion calls resolve a second time.
  const watching = startOutboxReResolution({ reResolveRelayGroups: resolve });
  await resolve();
  await vi.waitFor(() => expect(found).toEqual([["wss://old.example"], ["wss://new.example"]]), 5000);
  watching.unsubscribe();
});

test("a relay list or repository that is met makes the outbox look again, once for each change of its outboxes", () => {
  const reResolveRelayGroups = vi.fn(async () => {});
  const outbox = { reResolveRelayGroups };
  const everybody = startOutboxReResolution(outbox);
  eventStore.add(relayList(1, ["r", "wss://a.example"]));
  eventStore.add(ada.sign({ kind: 30617, tags: [["d", "odd:name"]] }));
  expect(reResolveRelayGroups.mock.calls).toEqual([
    [[`outbox:${ada.pubkey}`, `inbox:${ada.pubkey}`]],
    [[`30617:${ada.pubkey}:odd:name`]],
  ]);
  // Otherwise both watchers would add to the counts below.
  everybody.unsubscribe();

  const own = watchOutboxesForReResolution(outbox, ada.pubkey);
  eventStore.add(relayList(2, ["r", "wss://a.example"], ["r", "wss://in.example", "read"]));
  // Two calls came from the first watcher and the third from the outbox a.example. The added read
  // relay leaves the joined outbox URLs as they were, so distinctUntilChanged lets no further call
  // through.
  expect(reResolveRelayGroups).toHaveBeenCalledTimes(3);
  eventStore.add(relayList(3, ["r", "wss://b.example"]));
  expect(reResolveRelayGroups).toHaveBeenCalledTimes(4);
  own.unsubscribe();
});
