import { describe, expect, it } from "vitest";
import { compareEventsByTime, latestEventByPubkey, newestEventOf, replacementTime } from "./newest-first";

const event = (id: string, created_at: number, pubkey = "p") => ({ id, created_at, pubkey });

describe("newest first", () => {
  const events = [event("c", 5), event("b", 9), event("a", 9), event("d", 7)];

  it("prefers the later event, then the smaller id, whatever the order of arrival", () => {
    expect(newestEventOf(events)?.id).toBe("a");
    expect(newestEventOf(events.toReversed())?.id).toBe("a");
    expect(newestEventOf([])).toBeUndefined();
  });

  it("sorts the winner last", () => {
    expect(events.toSorted(compareEventsByTime).map((e) => e.id)).toEqual(["c", "d", "b", "a"]);
  });

  it("keeps authors in the order of their first event", () => {
    const latest = latestEventByPubkey([event("1", 1, "y"), event("2", 3, "x"), event("3", 2, "y")]);
    expect(Array.from(latest.values(), (e) => e.id)).toEqual(["3", "2"]);
  });

  it("settles ties of records as it does those of events", () => {
    const latest = latestEventByPubkey([{ event: event("b", 1) }, { event: event("a", 1) }]);
    expect(latest.get("p")?.event.id).toBe("a");
  });
});

describe("replacementTime", () => {
  it.each([
    [undefined, 100],
    [{ created_at: 50 }, 100],
    [{ created_at: 100 }, 101],
    [{ created_at: 500 }, 501],
  ])("after %o", (previous, expected) => {
    expect(replacementTime(previous, 100)).toBe(expected);
  });
});
