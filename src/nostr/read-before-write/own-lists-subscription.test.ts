import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { person } from "@/../world/people";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { eventStore } from "../event-store";
import { startRelay } from "../test-relays";
import { ownDeletionsProgress, ownListsProgress } from "./own-lists-read-progress";
import { startUserIdentitySubscription } from "./own-lists-subscription";

it("keeps one's own lists current, and looks for the deletion of the versions at hand", async () => {
  const ada = person("ada");
  const follows = (created_at: number) => ada.sign({ kind: 10018, created_at });
  const [older, newer] = [follows(100), follows(200)];
  const preferences = ada.sign({ kind: 30078, tags: [["d", "brambleport-preferences"]], content: "{}" });
  await addEventsToLocalCache([preferences]);
  const [outbox, lookup] = [await startRelay(older), await startRelay()];
  lookupRelaysSetting.next([lookup.url]);
  extraRelaysSetting.next([]);

  const stop = startUserIdentitySubscription(ada.pubkey, [outbox.url]);
  const progress = ownListsProgress.get(ada.pubkey);
  await expect.poll(() => progress?.isUpToDate(outbox.url) && progress.isUpToDate(lookup.url)).toBe(true);
  expect(eventStore.getReplaceable(10018, ada.pubkey)?.id).toBe(older.id);
  await expect.poll(() => eventStore.hasEvent(preferences.id)).toBe(true);

  const candidate = () => ownDeletionsProgress.get(ada.pubkey)?.candidateIds.get(10018);
  await vi.waitFor(() => expect(candidate()).toBe(older.id));
  const first = ownDeletionsProgress.get(ada.pubkey)?.progress;
  await expect.poll(() => first?.isUpToDate(outbox.url)).toBe(true);
  outbox.relay.publish(newer); // from another device
  await vi.waitFor(() => expect(candidate()).toBe(newer.id));
  expect(first?.isUpToDate(outbox.url)).toBe(false);

  outbox.relay.publish(ada.sign({ kind: 5, tags: [["e", newer.id]] }));
  await expect.poll(() => eventStore.hasReplaceable(10018, ada.pubkey)).toBe(false);
  stop();
  expect(ownListsProgress.get(ada.pubkey)).toBeUndefined();
  expect(ownDeletionsProgress.get(ada.pubkey)).toBeUndefined();
  await expect.poll(() => outbox.openRequests().now).toBe(0);
});
