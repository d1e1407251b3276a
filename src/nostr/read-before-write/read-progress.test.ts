/*
 * Checks how reports about relays become coverage, and how coverage is kept per person. The first
 * test drives one tracker through its timeout, late reports and stop, gathering what changes$
 * emits; the second hands two trackers to a registry in turn. Fake timers let the five seconds
 * pass without waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { IdentityCoverageRegistry } from "./own-lists-read-progress";
import { createRelayCoverageTracker } from "./read-progress";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const relay = "wss://relay.example";

it("tells a relay that doesn't answer from one that answers late", () => {
  const tracker = createRelayCoverageTracker({ settlementTimeoutMs: 5000 });
  const phases: string[] = [];
  tracker.changes$.subscribe({
    next: ({ phase, reason }) => phases.push(reason ?? phase),
    complete: () => phases.push("end"),
  });
  tracker.onLifecycle({ relay: `${relay}/`, generation: 1, phase: "initial" });
  vi.advanceTimersByTime(4999);
  expect(tracker.get(relay)?.phase).toBe("initial");
  vi.advanceTimersByTime(1);
  expect(tracker.get(relay)?.phase).toBe("not-responding");
  // The same generation as the query that timed out is still accepted, so a late answer replaces
  // "not-responding".
  tracker.onLifecycle({ relay, generation: 1, phase: "covered" });
  expect(tracker.isCovered(`${relay}/`)).toBe(true);

  tracker.onLifecycle({ relay, generation: 3, phase: "unavailable", reason: "auth" });
  tracker.onLifecycle({ relay, generation: 2, phase: "covered" }); // overtaken
  // Starts another five-second timer. stop() clears it, which is why the ten seconds below add no
  // further "not-responding".
  tracker.onLifecycle({ relay, generation: 4, phase: "catching-up" });
  tracker.stop();
  tracker.onLifecycle({ relay, generation: 5, phase: "covered" });
  vi.advanceTimersByTime(10_000);
  expect(phases).toEqual(["initial", "not-responding", "covered", "auth", "catching-up", "stopped", "end"]);
  expect(tracker.isCovered(relay)).toBe(false);
});

it("keeps one tracker for the signed-in person, and stops the one before it", () => {
  const registry = new IdentityCoverageRegistry();
  const signal = vi.fn();
  registry.changes$.subscribe(signal);
  const [first, second] = [createRelayCoverageTracker(), createRelayCoverageTracker()];
  for (const tracker of [first, second]) tracker.onLifecycle({ relay, generation: 1, phase: "covered" });

  const releaseFirst = registry.activate("ada", first);
  // The URL comes back as it was asked for, slash included, though the report had none.
  expect(registry.coveredRelays("ada", [`${relay}/`, "wss://other.example"])).toEqual([`${relay}/`]);
  expect(registry.coveredRelays("ben", [relay])).toEqual([]);
  registry.activate("ben", second);
  expect(first.get(relay)?.phase).toBe("stopped");
  // Releasing a tracker that was already replaced must leave its successor in place.
  releaseFirst();
  expect(registry.get("ben")).toBe(second);

  signal.mockClear();
  second.onLifecycle({ relay, generation: 2, phase: "catching-up" });
  expect(signal).toHaveBeenCalledOnce();
});
