/*
 * Checks that workInTurn starts work within the call, yet spreads a burst over several turns.
 */
import { expect, it } from "vitest";
import { workInTurn } from "./hand-back-thread";

it("does small work at once, but lets the page have its turn when there is much of it", async () => {
  let done = 0;
  const work = () => {
    const end = performance.now() + 1;
    while (performance.now() < end);
    done++;
  };
  for (let count = 0; count < 100; count++) workInTurn(() => work());
  expect(done).toBeGreaterThan(0);
  // At 1 ms each, a 12 ms slice ends long before 50 pieces.
  expect(done).toBeLessThan(50);
  await expect.poll(() => done).toBe(100);
});
