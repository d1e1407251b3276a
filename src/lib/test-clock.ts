import { onTestFinished, vi } from "vitest";

const STEP_MS = 20;
/** Databases and sockets take some turns for each answer. On a busy machine a turn may last longer than a step. */
const TURNS = 30;

/**
 * For tests of what comes after seconds of silence: from now on timers run so many times as fast, but no faster than work
 * gets done. Not for tests that nothing is sent: what takes its time on the way would come after they have looked.
 */
export function hurryTimers(pace = 10): void {
  const { setTimeout: wait } = globalThis;
  let isOver = false;
  const run = async () => {
    while (!isOver) {
      await new Promise((resolve) => wait(resolve, STEP_MS));
      for (let turn = 0; turn < TURNS; turn++) await new Promise((resolve) => setImmediate(resolve));
      if (!isOver) vi.advanceTimersByTime(pace * STEP_MS);
    }
  };
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  void run();
  onTestFinished(() => {
    isOver = true;
    vi.useRealTimers();
  });
}
