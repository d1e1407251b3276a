/** One thing measured, beside a peer measured in the same run: their ratio means the same on every machine. */
export interface Figure {
  name: string;
  ms: number;
  peer: { name: string; ms: number };
  /** The ratio that is still fine. */
  atMost?: number;
}

/**
 * The shortest time of each task: what is left when nothing else disturbed it. The tasks take turns, so that a busy
 * spell of the machine falls on all of them.
 */
export async function shortestTimes<Name extends string>(
  tasks: Record<Name, () => unknown>,
  rounds = 25,
): Promise<Record<Name, number>> {
  const names = Object.keys(tasks) as Name[];
  const times = Object.fromEntries(names.map((name) => [name, Number.POSITIVE_INFINITY])) as Record<
    Name,
    number
  >;
  for (let round = 0; round < rounds; round++) {
    for (const name of names) {
      const start = performance.now();
      await tasks[name]();
      times[name] = Math.min(times[name], performance.now() - start);
    }
  }
  return times;
}
