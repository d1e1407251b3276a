/*
 * Hands early events to the real event store while the stored deletions are still being read, and
 * checks that only the valid announcement that wasn't deleted gets in.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { deletionTombstones, eventStore, startEventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { takeEarlyEvents } from "./take-early-events";

test("what was deleted doesn't show, though the device takes long to tell", async () => {
  const ada = person("ada");
  const [gone, garden] = ["gone", "garden"].map((name) => ada.sign({ kind: 30617, tags: [["d", name]] }));
  if (!gone || !garden) throw new Error("No announcements");
  const readDeletions = async () => {
    await new Promise((resolve) => setTimeout(resolve, 100));
    deletionTombstones.add(ada.sign({ kind: 5, tags: [["e", gone.id]] }));
  };
  // This has to be in place before the store starts, so that the start meets the slow reading.
  vi.spyOn(deletionTombstones, "hydrate").mockReturnValue(readDeletions());
  startEventStore();
  // The forged copy keeps the id and signature of the genuine one; the last two aren't events at
  // all.
  const events = [gone, garden, { ...garden, content: "forged" }, { tags: [null] }, null];
  globalThis.earlyAnswers = {
    events: events.map((event) => ({ relay: "wss://index.example", event })),
    responses: new Map(),
  };
  takeEarlyEvents();
  const shown = vi.fn();
  // Subscribing this late misses nothing, since each event waits before it is added.
  eventStore.insert$.subscribe(({ id }) => shown(id));
  await expect.poll(() => shown.mock.calls).toEqual([[garden.id]]);
});
