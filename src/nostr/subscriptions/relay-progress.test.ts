/*
 * Plays reports about relays into a `RelayProgress` and checks which readings follow. Each table
 * row is a script: its steps run in order on a fresh instance, and the readings they lead to are
 * compared as a sequence without repeats. Two further tests cover the merging of readings and the
 * state kept for each relay.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { combineReadings, PATIENCE_MS, type Reading, RelayProgress, type RelayState } from "./relay-progress";

const lost: RelayState = { state: "lost" };
const refused = (refusal: "auth" | "closed" | "rate-limited"): RelayState => ({ state: "refused", refusal });

describe("what can be said of all relays", () => {
  // `RelayProgress` measures patience with `setTimeout`, so the fake clock must be in place before
  // a test lists relays.
  beforeEach(() => vi.useFakeTimers());
  afterEach(() => vi.useRealTimers());

  type Step = (progress: RelayProgress) => void;
  const late: Step = () => vi.advanceTimersByTime(PATIENCE_MS);
  const [a, b] = ["wss://a.example", "wss://b.example"];

  it.each<[string, Step[], Reading[]]>([
    ["nobody is known yet whom to ask", [], ["loading"]],
    ["there is nobody to ask", [(p) => p.list([])], ["loading", "unread"]],
    [
      "one told, and was lost later",
      [(p) => p.list([a]), (p) => p.tellsAll(a), (p) => p.fails(a, lost), (p) => p.asks(a)],
      ["loading", "read"],
    ],
    [
      "one is slower than people's patience, but tells in the end",
      [(p) => p.list([a, b]), (p) => p.tellsAll(a), late, (p) => p.tellsAll(b)],
      ["loading", "partly", "read"],
    ],
    [
      "one can't be reached at first",
      [(p) => p.list([a]), (p) => p.fails(a, lost), (p) => p.asks(a), late, (p) => p.tellsAll(a)],
      ["loading", "unread", "read"],
    ],
    [
      "one is busy and asked again, for as long as people have patience",
      [(p) => p.list([a]), (p) => p.stumbles(a, refused("closed")), (p) => p.asks(a), late],
      ["loading", "unread"],
    ],
    [
      "nobody waits for one that complained of too many requests",
      [(p) => p.list([a, b]), (p) => p.fails(a, refused("rate-limited")), (p) => p.tellsAll(b)],
      ["loading", "partly"],
    ],
    [
      "half a history isn't the whole",
      [(p) => p.list([a]), (p) => p.tellsPart(a), (p) => p.fails(a, refused("auth"))],
      ["loading", "unread"],
    ],
    [
      "a relay leaves the list, and another joins",
      [(p) => p.list([a, b]), (p) => p.tellsAll(a), (p) => p.list([a]), (p) => p.list([a, b])],
      ["loading", "read", "loading"],
    ],
  ])("%s", (_, steps, readings) => {
    const progress = new RelayProgress();
    const told = [progress.reading];
    progress.changes$.subscribe(() => {
      // `changes$` carries no value and fires even when the reading stays the same, so only a new
      // reading is recorded.
      if (told.at(-1) !== progress.reading) told.push(progress.reading);
    });
    for (const step of steps) step(progress);
    expect(told).toEqual(readings);
  });

  it("has one word for what is read in several places", () => {
    expect(combineReadings(["read", "loading"])).toBe("loading");
    expect(combineReadings(["read", "unread"])).toBe("partly");
    expect(combineReadings(["unread", "unread"])).toBe("unread");
  });

  it("knows how each relay stands, and nothing once it has ended", () => {
    const progress = new RelayProgress();
    progress.list([a, b]);
    progress.tellsAll(a);
    // Only `b` turns silent: the answer of `a` has already cleared its timer.
    late(progress);
    const states = () => Array.from(progress.relays.values(), ({ state }) => state);
    expect(states()).toEqual(["told", "silent"]);
    // This starts a new timer but leaves `isAwaited` false and `told` at "all", so the reading
    // doesn't fall back to "loading".
    progress.asks(a); // after the app was away
    expect(progress.relays.get(a)).toEqual({ state: "asking", told: "all", isAwaited: false });
    // Ending empties the list and then locks it: `list` returns early, and `tellsAll` finds no
    // entry to change.
    progress.end();
    progress.list([a]);
    progress.tellsAll(a);
    expect(states()).toEqual([]);
  });
});
