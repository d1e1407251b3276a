import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";

const COUNTED_FOR_MS = 500;

/**
 * How many processors are left for this process. Counting them isn't enough: a container may use only some of those it
 * sees, and other programs may be at work.
 */
export async function freeProcessors(): Promise<number> {
  const work = `const end = Date.now() + ${COUNTED_FOR_MS}; while (Date.now() < end);`;
  const start = performance.now();
  const before = process.cpuUsage();
  const workers = Array.from({ length: availableParallelism() }, () => new Worker(work, { eval: true }));
  await Promise.all(workers.map((worker) => new Promise((resolve) => worker.once("exit", resolve))));
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000 / (performance.now() - start);
}
