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
