/*
 * Checks watchUnconfirmedZaps against a local relay: a zap with neither an "a" nor a "k" tag stays
 * unconfirmed until the event it names has been loaded and turns out to be an issue.
 */
import "fake-indexeddb/auto";
import { of } from "rxjs";
import { expect, it, vi } from "vitest";
import { extraRelaysSetting } from "@/device/settings";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { watchUnconfirmedZaps } from "./discovery";
import { watchNotificationPlaces } from "./notification-places";

// No test asks the relays that the product ships with.
vi.mock("@/device/built-in-services", async (original) => ({
  ...(await original<object>()),
  DEFAULT_LOOKUP_RELAYS: [],
}));

it("finds the issue that a zap is for where its author writes, when the zap doesn't tell what it is for", async () => {
  const grace = person("grace");
  const issue = grace.sign({ kind: 1621 });
  const home = await startRelay(issue);
  extraRelaysSetting.next([]);
  eventStore.add(grace.sign({ kind: 10002, tags: [["r", home.url, "write"]] }));
  const named = [
    ["e", issue.id],
    ["p", grace.pubkey],
  ];
  eventStore.add(person("ada").sign({ kind: 9735, tags: named }));
  // Without inboxes, extra relays or lookup relays, the write relay in the author's own relay list
  // is the only place left that can lead to the issue.
  const places = { ...watchNotificationPlaces(grace.pubkey), inboxes$: of([]) };
  const tell = vi.fn();
  const watching = watchUnconfirmedZaps(grace.pubkey, places).subscribe(tell);
  await expect.poll(() => tell.mock.calls.length, { timeout: 12_000 }).toBe(2); // at first, and once it is known
  watching.unsubscribe();
}, 15_000);
