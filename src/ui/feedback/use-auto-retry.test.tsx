// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type AutoRetryInput, type RetryPolicy, useAutoRetry } from "./use-auto-retry";

/**
 * The policy that permits automatic attempts: a read without signing, with delays of 5, 15 and 30
 * seconds.
 */
const PUBLIC: RetryPolicy = { mode: "read", requiresSigning: false, context: "connection" };

/** A failing resource; what it is asked through `onRetry` stays pending until `settle` ends it. */
function failing(changes: Partial<AutoRetryInput> = {}) {
  // One signal for each call of onRetry, in order, so a test can ask which of the reads was
  // aborted.
  const signals: AbortSignal[] = [];
  // Replaced at every call, so it ends the latest read only; before the first call it does
  // nothing.
  let settle = () => {};
  const onRetry = vi.fn((signal: AbortSignal) => {
    signals.push(signal);
    return new Promise<void>((resolve) => {
      settle = resolve;
    });
  });
  // Kept outside the hook so that successive changes add up instead of falling back to the first
  // props.
  let props: AutoRetryInput = {
    resourceKey: "a",
    failed: true,
    busy: false,
    onRetry,
    policy: PUBLIC,
    ...changes,
  };
  const hook = renderHook(useAutoRetry, { initialProps: props, wrapper: StrictMode });
  return {
    onRetry,
    signals,
    // Read anew each time, because every render returns another state object.
    state: () => hook.result.current,
    settle: () => act(async () => settle()),
    change: (changed: Partial<AutoRetryInput>) => {
      props = { ...props, ...changed };
      hook.rerender(props);
    },
    unmount: hook.unmount,
  };
}

/**
 * The async variant also lets promises settle between timers, and act applies the state updates
 * they cause.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

/**
 * The getters are replaced before the events go out, since the hook reads them again when it hears
 * one. What isn't named counts as visible and online.
 */
function setPage(page: { hidden?: boolean; offline?: boolean }) {
  vi.spyOn(document, "visibilityState", "get").mockReturnValue(page.hidden ? "hidden" : "visible");
  vi.spyOn(navigator, "onLine", "get").mockReturnValue(!page.offline);
  act(() => {
    document.dispatchEvent(new Event("visibilitychange"));
    window.dispatchEvent(new Event(page.offline ? "offline" : "online"));
  });
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("retrying by itself", () => {
  // The last row shows the least delay at work: against 5, 15 and 30 seconds, 20 wins twice and
  // then loses to 30.
  it.each([
    ["connection", 0, [5, 15, 30]],
    ["availability", 0, [15, 30, 60]],
    ["connection", 20_000, [20, 20, 30]],
  ] as const)(
    "waits longer each time, then leaves it to the user (%s, at least %s ms)",
    async (context, retryAfterMs, waits) => {
      const read = failing({ policy: { mode: "read", requiresSigning: false, context, retryAfterMs } });
      for (const [attempt, seconds] of waits.entries()) {
        expect(read.state().secondsRemaining).toBe(seconds);
        // Stops one millisecond short of the deadline. The two that follow reach it and let the
        // further setTimeout run in which the read begins.
        await pass(seconds * 1000 - 1);
        expect(read.onRetry).toHaveBeenCalledTimes(attempt);
        await pass(2);
        expect(read.onRetry).toHaveBeenCalledTimes(attempt + 1);
        expect(read.state()).toMatchObject({ retrying: true, secondsRemaining: null });
        // The read ends but `failed` stays true, so the next and longer delay starts, or none
        // after the third.
        await read.settle();
      }
      expect(read.state()).toMatchObject({ exhausted: true, retrying: false, secondsRemaining: null });
      await pass(600_000);
      expect(read.onRetry).toHaveBeenCalledTimes(3);

      // A retry by hand skips the checks for automatic ones, so it works even when those are used
      // up.
      act(() => read.state().retry());
      await pass(1);
      expect(read.onRetry).toHaveBeenCalledTimes(4);
    },
  );

  it.each<[string, RetryPolicy | undefined]>([
    ["without a policy", undefined],
    ["when it would ask for a signature", { ...PUBLIC, requiresSigning: true }],
  ])("never happens %s", async (_, policy) => {
    const read = failing({ policy });
    // A hidden page counts as waiting only where automatic retries exist, so nothing may change
    // here.
    setPage({ hidden: true });
    expect(read.state()).toMatchObject({
      automatic: false,
      exhausted: false,
      waiting: false,
      secondsRemaining: null,
    });
    setPage({});
    await pass(600_000);
    expect(read.onRetry).not.toHaveBeenCalled();
  });

  it("waits while nobody looks or nothing is reachable, then begins the delay anew", async () => {
    const read = failing();
    for (const away of [{ hidden: true }, { offline: true }]) {
      // Four of the five seconds pass. Coming back must show 5 again, not the 1 that was left.
      await pass(4_000);
      expect(read.state().secondsRemaining).toBe(1);
      setPage(away);
      expect(read.state()).toMatchObject({ waiting: true, secondsRemaining: null });
      await pass(60_000);
      expect(read.onRetry).not.toHaveBeenCalled();
      setPage({});
      expect(read.state()).toMatchObject({ waiting: false, secondsRemaining: 5 });
    }
  });

  it("stops when paused, until the resource has recovered and fails again", async () => {
    const read = failing();
    await pass(5_001);
    await read.settle();
    act(() => read.state().pause());
    expect(read.state()).toMatchObject({ paused: true, secondsRemaining: null });
    await pass(600_000);
    expect(read.onRetry).toHaveBeenCalledTimes(1);
    // Recovery resets the pause and the count of attempts together, so the next failure starts at
    // 5 seconds.
    read.change({ failed: false });
    read.change({ failed: true });
    expect(read.state()).toMatchObject({ paused: false, secondsRemaining: 5 });
  });
});

it("counts no attempt for a retry by hand, and runs one retry at a time", async () => {
  const read = failing();
  await pass(5_001);
  await read.settle();
  expect(read.state().secondsRemaining).toBe(15);
  // Both calls fall before any new render, so the second is stopped by the running controller, not
  // by state.
  act(() => {
    read.state().retry();
    read.state().retry();
  });
  expect(read.state()).toMatchObject({ retrying: true, secondsRemaining: null });
  await pass(1);
  act(() => read.state().retry());
  await pass(60_000);
  // One automatic read and one by hand. The latter adds no attempt, so the delay below is still 15
  // seconds, not 30.
  expect(read.onRetry).toHaveBeenCalledTimes(2);
  await read.settle();
  expect(read.state().secondsRemaining).toBe(15);
});

it("ignores a retry by hand while the caller reads, and when nothing has failed", async () => {
  const read = failing({ busy: true });
  expect(read.state().retrying).toBe(true);
  // Stopped by `busy`, and the next one by `failed` being false. The millisecond after them would
  // start any read that had slipped through.
  act(() => read.state().retry());
  read.change({ busy: false, failed: false });
  act(() => read.state().retry());
  await pass(1);
  expect(read.onRetry).not.toHaveBeenCalled();
});

it("drops a running retry when the resource changes, even back to the same one", async () => {
  const read = failing();
  await pass(5_001);
  read.change({ resourceKey: "b" });
  expect(read.signals[0]?.aborted).toBe(true);
  expect(read.state()).toMatchObject({ retrying: false, secondsRemaining: 5 });
  // The aborted read ends late; its controller is no longer the current one, so it changes
  // nothing.
  await read.settle();
  read.change({ resourceKey: "a" });
  expect(read.state()).toMatchObject({ retrying: false, secondsRemaining: 5 });

  act(() => read.state().retry());
  await pass(1);
  read.unmount();
  expect(read.signals[1]?.aborted).toBe(true);
});

it("survives a key that is new on every render", async () => {
  const onRetry = vi.fn();
  // A new object each time makes the hook reset its episode after every render. That ends because
  // the reset sets one shared object, which React recognises as no change.
  const hook = renderHook(() => useAutoRetry({ resourceKey: {}, failed: true, busy: false, onRetry }));
  act(() => hook.result.current.retry());
  expect(hook.result.current.automatic).toBe(false);
});
