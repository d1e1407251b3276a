// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { DEFAULT_NOTIFICATION_READ_STATE, type NotificationReadState } from "../read-state/read-state";
import {
  onNotificationHistoryChange,
  readNotificationHistory,
  recordNotificationSnapshot,
  type SnapshotSource,
  tidyNotificationHistory,
} from "./version-history";

/**
 * States that differ in rb alone, so that a test can tell by one number which of them was kept.
 */
const stateAt = (rb: number): NotificationReadState => ({ ...DEFAULT_NOTIFICATION_READ_STATE, rb });

// The tests share one database, so each uses people of its own.
it("keeps a state once, and tells whoever shows the history", async () => {
  const [ada, ben] = [vi.fn(), vi.fn()];
  onNotificationHistoryChange("ada", ada);
  onNotificationHistoryChange("ben", ben);
  for (const rb of [1, 1, 2, 1])
    expect(await recordNotificationSnapshot("ada", stateAt(rb), "Local projection")).toBe(true);
  // The second record has the same event id and state as the first, and adds nothing.
  for (const rb of [1, 1]) await recordNotificationSnapshot("ada", stateAt(rb), "Produced version", "e");
  const history = await readNotificationHistory("ada");
  expect(history.map(({ source, state }) => [source, state.rb])).toEqual([
    ["Produced version", 1],
    ["Local projection", 1],
    ["Local projection", 2],
    ["Local projection", 1],
  ]);
  // Six attempts leave four records: the repeated 1 and the repeated version are dropped. Only
  // kept ones are announced, and only to listeners of the same person.
  expect([ada.mock.calls.length, ben.mock.calls.length]).toEqual([4, 0]);
});

// State 2 is loaded three times, but leaves a single checkpoint: signed versions recorded in
// between don't make the next load count as a change.
it("keeps nothing anew when a page only loads the state that was there", async () => {
  const keep = (rb: number, source: SnapshotSource, eventId?: string) =>
    recordNotificationSnapshot("dee", stateAt(rb), source, eventId);
  await keep(1, "Local projection");
  for (const version of ["a", "b", "c"]) {
    await keep(2, "Loaded local cache");
    await keep(2, "Local projection");
    await keep(2, "Cached version", version);
  }
  // A backup is kept even though the state equals the last checkpoint.
  await keep(2, "Before manual restore");
  const checkpoints = (await readNotificationHistory("dee")).filter(({ eventId }) => eventId === undefined);
  expect(checkpoints.map(({ source, state }) => [source, state.rb])).toEqual([
    ["Before manual restore", 2],
    ["Loaded local cache", 2],
    ["Local projection", 1],
  ]);
});

it("makes room for new versions without touching the backups of restores", async () => {
  await recordNotificationSnapshot("cy", stateAt(0), "Before manual restore");
  // Two more than the 50 checkpoints that stay, so states 1 and 2 have to go.
  for (let i = 1; i <= 52; i++) await recordNotificationSnapshot("cy", stateAt(i), "Local projection");
  // The later a version is recorded here, the older its createdAt: e1 has 499, e102 has 398.
  // Tidying goes by that time, so e101 and e102 are dropped although they were recorded last.
  for (let i = 1; i <= 102; i++)
    await recordNotificationSnapshot("cy", stateAt(i), "Downloaded version", `e${i}`, { createdAt: 500 - i });
  await tidyNotificationHistory("cy");
  const history = await readNotificationHistory("cy");
  const of = (wanted: string) =>
    history.filter(({ source }) => source === wanted).map(({ state }) => state.rb);
  // The backup is the oldest record of all, and would be the first to go if it counted among the
  // checkpoints.
  expect(of("Before manual restore")).toEqual([0]);
  expect(of("Local projection")).toEqual(Array.from({ length: 50 }, (_, i) => 52 - i));
  expect(of("Downloaded version")).toEqual(Array.from({ length: 100 }, (_, i) => 100 - i));
});
