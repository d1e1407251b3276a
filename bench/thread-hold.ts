/** The longest time for which nothing else can be done meanwhile; a busy machine may add to that in some runs. */
export async function longestHold(work: () => Promise<unknown>): Promise<number> {
  const runs: number[] = [];
  while (runs.length < 8) runs.push(await watchHolds(work));
  return Math.min(...runs);
}

async function watchHolds(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const tick = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(tick, 0);
  await work();
  tick();
  clearInterval(timer);
  return longest;
}
