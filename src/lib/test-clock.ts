import { onTestFinished, vi } from "vitest";

const STEP_MS = 20;

/**
 * For tests of what comes after seconds of silence: from now on timers run so many times as fast. A relay of the test lives
 * in the same process, so that a busy machine holds up both alike. Not for tests that nothing is sent: what takes its time
 * on the way would come after they have looked.
 */
export function hurryTimers(pace = 10): void {
  const steps = setInterval(() => vi.advanceTimersByTime(pace * STEP_MS), STEP_MS);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    clearInterval(steps);
  });
}
