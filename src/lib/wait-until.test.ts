/*
 * Runs waitUntil against a counter that has to reach three, with changes announced by a subject or
 * by a stream that has already ended.
 */
import { EMPTY, Subject } from "rxjs";
import { expect, it, onTestFinished, vi } from "vitest";
import { waitUntil } from "./wait-until";

function waitForThree(options: { changes: () => Subject<void> | typeof EMPTY; count: () => number }) {
  return waitUntil({
    timeoutMs: 300,
    getSnapshot: options.count,
    assess: (count) => ({ met: count === 3, possible: count <= 3, summary: `${count} of 3` }),
    changes: options.changes,
    error: (verdict) => new Error(verdict.summary),
  });
}

it("looks again at every change, also at one that comes in the very turn of the last look", async () => {
  const changed = new Subject<void>();
  let count = 0;
  const raise = () => {
    count++;
    changed.next();
    // The next change comes as a microtask, so it competes with the loop that is just waking up
    // from the last one.
    if (count < 3) queueMicrotask(raise);
  };
  const waiting = waitForThree({ changes: () => changed, count: () => count });
  // The count is no promise, so waitUntil has already looked at 0 and subscribed when it returns:
  // this first change finds a listener.
  raise();
  await expect(waiting).resolves.toBe(3);
});

it("fails with the last verdict, at once when the condition can no longer hold, else in time", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Rejects on the first look, so the faked clock needn't move.
  await expect(waitForThree({ changes: () => new Subject(), count: () => 4 })).rejects.toThrow("4 of 3");
  const failed = vi.fn();
  waitForThree({ changes: () => new Subject(), count: () => 1 }).catch(failed);
  // This subject never completes, so the recheck timer behind it never starts, and only the
  // timeout ends the wait.
  await vi.advanceTimersByTimeAsync(299);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(failed).toHaveBeenCalledWith(new Error("1 of 3"));
});

it("neither spins nor stops looking when the stream of changes has ended", async () => {
  const count = vi.fn(() => 1);
  await expect(waitForThree({ changes: () => EMPTY, count })).rejects.toThrow("1 of 3");
  // With a recheck every 100 ms and 300 ms in all, about four looks are expected.
  expect(count.mock.calls.length).toBeGreaterThan(1);
  expect(count.mock.calls.length).toBeLessThan(10);
});
