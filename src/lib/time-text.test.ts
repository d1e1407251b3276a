/*
 * Checks where time texts give way to null or undefined, and how durations are rounded and cut.
 */
import { expect, it } from "vitest";
import { formatUnixTime } from "./date-text";
import { formatDuration, formatRelativeTime, unixToIsoTimestamp } from "./time-text";

it("has no text for no time and for times beyond the range of dates", () => {
  // 1e15 seconds are 1e18 milliseconds, while a Date ends at 8.64e15.
  for (const seconds of [0, 1e15, Number.NaN]) {
    expect(formatUnixTime(seconds, "PPpp")).toBeNull();
    expect(formatRelativeTime(seconds)).toBeNull();
  }
  expect(unixToIsoTimestamp(1e15)).toBeUndefined();
});

it.each([
  [0, "0s"],
  [59.6, "1m"],
  [125, "2m 5s"],
  [3600, "1h"],
  [3661, "1h 1m"],
  [3601, "1h"],
  [90061, "1d 1h"],
  [8 * 86400, "1w 1d"],
  [14 * 86400 + 3600, "2w"],
  [-1, undefined],
  [undefined, undefined],
])("writes %s seconds as %s", (seconds, text) => {
  // 59.6 is rounded to 60 before a unit is chosen, hence "1m"; 3601 loses its second, which would
  // be a third unit.
  expect(formatDuration(seconds)).toBe(text);
});
