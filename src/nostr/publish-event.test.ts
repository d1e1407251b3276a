import "fake-indexeddb/auto";
import { filter, firstValueFrom, switchMap } from "rxjs";
import { afterEach, expect, test, vi } from "vitest";
import { localCacheRequest } from "@/device/local-event-cache";
import {
  addPrivateHintRelay,
  clearPrivateRegistry,
  setPrivateCoordinateRelays,
  setPrivateRelayAccountContext,
} from "@/device/private-repository-registry";
import { extraRelaysSetting } from "@/device/settings";
import { person } from "../../world/people";
import { eventStore, startEventStore, storedDeletionsAwaited } from "./event-store";
import { publishEvent } from "./publish-event";
import { relayPool } from "./relay-pool";
import { startRelay } from "./test-relays";

const ada = person("ada");
const vault = `30617:${ada.pubkey}:vault` as const;

afterEach(() => {
  vi.restoreAllMocks();
  relayPool.close();
  clearPrivateRegistry();
});

test("a private event shows once its relays have confirmed it, and fails with their words until then", async () => {
  const { relay, url } = await startRelay();
  setPrivateCoordinateRelays([vault], [url]);
  setPrivateRelayAccountContext("ada", ada.pubkey, 1);
  addPrivateHintRelay("ada", ada.pubkey, 1, url);
  const issue = ada.sign({ kind: 1621, tags: [["a", vault]] });

  relay.conduct.answerEvent = () => ({ accepted: false, message: "error: disk full" });
  await expect(publishEvent(issue, [vault])).rejects.toThrow("error: disk full");
  expect(eventStore.hasEvent(issue.id)).toBe(false);
  relay.conduct.answerEvent = undefined;
  await publishEvent(issue, [vault]);
  expect(eventStore.hasEvent(issue.id)).toBe(true);
});

test("a public event shows at once, and what the device can't keep for the relays leaves everything as it was", async () => {
  const [follows, repository] = [ada.sign({ kind: 3 }), ada.sign({ kind: 30617, tags: [["d", "docs"]] })];
  extraRelaysSetting.next([]);
  startEventStore();
  await storedDeletionsAwaited();
  for (const event of [follows, repository]) eventStore.add(event);
  const open = indexedDB.open.bind(indexedDB);
  vi.spyOn(indexedDB, "open").mockImplementation((name, version) => {
    if (name.includes("outbox")) throw new Error("no room left");
    return open(name, version);
  });
  const changed = ada.sign({ kind: 3, created_at: follows.created_at + 1 });
  const changing = publishEvent(changed, ["fallback-relays"]);
  expect(eventStore.getReplaceable(3, ada.pubkey)?.id).toBe(changed.id);
  await expect(changing).rejects.toThrow("no room left");
  expect(eventStore.getReplaceable(3, ada.pubkey)?.id).toBe(follows.id);
  const onDevice = async () => (await localCacheRequest([{ kinds: [3] }])).map(({ id }) => id);
  expect(await onDevice()).toEqual([follows.id]); // what the next visit shows

  const deletion = ada.sign({ kind: 5, tags: [["e", repository.id]] });
  await expect(publishEvent(deletion, ["fallback-relays"])).rejects.toThrow("no room left");
  expect(eventStore.hasEvent(repository.id)).toBe(true);

  vi.restoreAllMocks();
  await publishEvent(changed, ["fallback-relays"]);
  await expect.poll(onDevice).toEqual([changed.id]);
});

test("a page that leads elsewhere with an announcement can be reloaded there: the device has it before it shows", async () => {
  const announcement = ada.sign({ kind: 30617, tags: [["d", "kettle"]] });
  const isKept = async () => (await localCacheRequest([{ ids: [announcement.id] }])).length === 1;
  const shown = firstValueFrom(
    eventStore.insert$.pipe(
      filter(({ id }) => id === announcement.id),
      switchMap(isKept),
    ),
  );
  await publishEvent(announcement, ["fallback-relays"]);
  expect(await shown).toBe(true);
});
