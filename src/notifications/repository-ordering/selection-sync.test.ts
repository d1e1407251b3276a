/*
 * Runs several windows side by side, each with its own event store and storage, to see that shared
 * knowledge is published only once. They are joined by a publish function that delivers each event
 * to all of them a second later and then lets each reconcile. Fake timers drive the delays.
 */
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { NEVER } from "rxjs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { repoSelectionStoreFor } from "./selection-store";
import { ORDERING_PUBLISH_DELAY_MS, RepoSelectionSync } from "./selection-sync";

const garden = `30617:${"1".repeat(64)}:garden` as const;
const key = new PrivateKeySigner();

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  // Gives Math.random back to later tests.
  vi.restoreAllMocks();
});

/** Windows that hear of each other through a relay, a second later. */
function openWindows(count: number) {
  const published: NostrEvent[] = [];
  const eventStores = Array.from({ length: count }, () => new EventStore());
  const windows = eventStores.map((store) => {
    const texts = new Map<string, string>();
    const storage: Storage = {
      length: 0,
      key: () => null,
      getItem: (name) => texts.get(name) ?? null,
      setItem: (name, text) => void texts.set(name, text),
      removeItem: () => {},
      clear: () => {},
    };
    const device = {
      store,
      storage,
      changesOfOtherWindows$: NEVER,
      // Resolves before any window has the event, the publishing one included, so there is a
      // second in which others could publish too.
      publish: async (event: NostrEvent) => {
        published.push(event);
        setTimeout(() => {
          for (const other of eventStores) other.add(event);
          for (const window of windows) void window.run();
        }, 1000);
      },
    };
    // This closure names sync before it exists, so the constructor below must not call it at once.
    const run = () => sync.reconcile(key, () => true);
    const sync = new RepoSelectionSync("ada", device, () => void run());
    // Stores are kept by storage object, so each window gets its own.
    return { run, selections: repoSelectionStoreFor("ada", device) };
  });
  return { windows, published };
}

it("publishes once what all windows know", async () => {
  const random = vi.spyOn(Math, "random");
  // The first three draws are fixed and differ; later ones are random again.
  for (const turn of [0.2, 0.5, 0.8]) random.mockReturnValueOnce(turn);
  const { windows, published } = openWindows(3);
  const [first, ...others] = windows;
  first?.selections.record(garden);
  // All windows now hold the same document, so one publication suffices.
  for (const { selections } of others) selections.merge(first?.selections.document$.value ?? { v: 3, r: {} });
  await vi.advanceTimersByTimeAsync(ORDERING_PUBLISH_DELAY_MS - 1000);
  expect(published).toEqual([]);
  // Leaves time for the event to arrive and for every window to reconcile afterwards; the count
  // must still be one.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(published.length).toBe(1);
});
