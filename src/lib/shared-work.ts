import { raceWithAbort } from "./abort-signals";

type Tell = () => void;

/** Work whose result several callers may want at once: it is done once for all of them. */
export class SharedWork<Result> {
  private readonly running = new Map<string, { result: Promise<Result>; waiting: Set<Tell> }>();

  /**
   * Joins the work of that name, or starts it. One who gives up doesn't take the result from others. The work can tell
   * all who wait that it takes long.
   */
  join(
    name: string,
    start: (tellSlow: Tell) => Promise<Result>,
    { signal, onSlow }: { signal?: AbortSignal | undefined; onSlow?: Tell | undefined } = {},
  ): Promise<Result> {
    let work = this.running.get(name);
    if (!work) {
      const waiting = new Set<Tell>();
      const tellSlow = () => {
        for (const tell of waiting) tell();
      };
      work = { result: start(tellSlow).finally(() => this.running.delete(name)), waiting };
      this.running.set(name, work);
    }
    if (onSlow) work.waiting.add(onSlow);
    return raceWithAbort(work.result, signal);
  }
}

/** The same for work that is of no use to anybody else: it is ended when the last caller has given up. */
export class SharedRun<Result> {
  private readonly running = new Map<
    string,
    { result: Promise<Result>; end: AbortController; callers: number }
  >();

  join(name: string, start: (signal: AbortSignal) => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    let run = this.running.get(name);
    if (!run) {
      const end = new AbortController();
      run = { result: start(end.signal), end, callers: 0 };
      this.running.set(name, run);
    }
    const joined = run;
    const forget = () => {
      if (this.running.get(name) === joined) this.running.delete(name);
    };
    const leave = () => {
      if (--joined.callers > 0) return;
      forget(); // whoever comes now begins anew
      joined.end.abort();
    };
    joined.callers++;
    signal?.addEventListener("abort", leave, { once: true });
    joined.result.then(forget, forget);
    return raceWithAbort(joined.result, signal);
  }
}
