// @vitest-environment jsdom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useElapsedSince, useNowSeconds, useRelativeTime, useRetryCountdown } from "./ticking-time";

const START = 1_700_000_000;
/**
 * Moves the faked date and the intervals together; `act` lets the renders that the ticks cause
 * finish before anything is checked.
 */
const pass = (seconds: number) => act(() => vi.advanceTimersByTime(seconds * 1000));

beforeEach(() => void vi.useFakeTimers({ now: START * 1000 }));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it("counts down to a moment, then shows nothing and rests", () => {
  const { result } = renderHook(() => useRetryCountdown(START + 65));
  expect(result.current).toBe("1:05");
  pass(61);
  expect(result.current).toBe("0:04");
  pass(4);
  expect(result.current).toBeNull();
});

it("keeps one timer for all who look at the same pace, and none when they have left", () => {
  const hooks = [
    renderHook(() => useElapsedSince(START - 5)),
    renderHook(() => useNowSeconds(true)),
    renderHook(() => useRelativeTime(START - 59 * 60, 1000)),
  ];
  expect(vi.getTimerCount()).toBe(1);
  pass(60);
  // 5 + 60 seconds give 1:05, and 59 minutes and one more make the hour.
  expect(hooks.map((hook) => hook.result.current)).toEqual(["1:05", START + 60, "about 1 hour ago"]);
  for (const hook of hooks) hook.unmount();
  expect(vi.getTimerCount()).toBe(0);
});
