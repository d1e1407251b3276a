/** One thing measured, beside a peer measured in the same run: their ratio means the same on every machine. */
export interface Figure {
  name: string;
  ms: number;
  peer: { name: string; ms: number };
  /** What is counted, when it isn't milliseconds. */
  unit?: string;
  /** The ratio that is still fine. */
  atMost?: number;
}

/**
 * How long one run of each task takes. The tasks take turns, so that a busy spell of the machine falls on all of them,
 * and each turn is several runs, so that every task pays for the garbage it leaves. The shortest turn counts.
 */
export async function timesOf<Name extends string>(
  tasks: Record<Name, () => unknown>,
  { turns = 8, runs = 5 } = {},
): Promise<Record<Name, number>> {
  const names = Object.keys(tasks) as Name[];
  const times = Object.fromEntries(names.map((name) => [name, Number.POSITIVE_INFINITY])) as Record<
    Name,
    number
  >;
  for (let turn = 0; turn < turns; turn++) {
    for (const name of names) {
      const start = performance.now();
      for (let run = 0; run < runs; run++) await tasks[name]();
      times[name] = Math.min(times[name], (performance.now() - start) / runs);
    }
  }
  return times;
}
