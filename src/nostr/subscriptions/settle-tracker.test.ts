/*
 * Runs the settle tracker on fake timers through a table of cases, each with timed steps and the
 * millisecond at which its single EOSE is due. The cap of 5000 ms runs from the subscription,
 * which shares its starting moment with the steps.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createSettleTracker, type SettleTracker } from "./settle-tracker";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

type Steps = [atMs: number, step: (tracker: SettleTracker) => void][];

// In the last case the quiet time ends at 200, but the extension of "b", renewed at 300, would run
// to 500; settling "b" at 420 ends the wait.
it.each<{ name: string; relayIds?: string[]; steps: Steps; eoseAt: number }>([
  { name: "no relays: at once", relayIds: [], steps: [], eoseAt: 0 },
  { name: "nobody answers: in the end", relayIds: ["a"], steps: [], eoseAt: 5000 },
  {
    name: "the last one settles",
    relayIds: ["a", "b", "c"],
    steps: [
      [10, (t) => t.settle("a")],
      [20, (t) => t.error("b")],
      [30, (t) => t.removeRelay("c")],
    ],
    eoseAt: 30,
  },
  { name: "two stay silent", relayIds: ["a", "b", "c"], steps: [[50, (t) => t.settle("a")]], eoseAt: 250 },
  { name: "an error is no answer", relayIds: ["a", "b"], steps: [[50, (t) => t.error("a")]], eoseAt: 5000 },
  {
    name: "one loads older pages, the set isn't complete",
    steps: [
      [0, (t) => t.settle("a")],
      [150, (t) => t.extend("b")],
      [300, (t) => t.extend("b")],
      [420, (t) => t.settle("b")],
    ],
    eoseAt: 420,
  },
])("reports its one EOSE in time: $name", ({ relayIds, steps, eoseAt }) => {
  const tracker = createSettleTracker({ relayIds });
  const eose = vi.fn();
  const started = Date.now();
  tracker.eose$.subscribe(() => eose(Date.now() - started));
  for (const [at, step] of steps) setTimeout(() => step(tracker), at);
  // Goes well past the cap, so that a second EOSE would show up as another call.
  vi.advanceTimersByTime(10_000);
  expect(eose.mock.calls).toEqual([[eoseAt]]);
});
