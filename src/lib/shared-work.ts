import { raceWithAbort } from "./abort-signals";

/** Work whose result several callers may want at once: it is done once for all of them. */
export class SharedWork<Result> {
  private readonly running = new Map<string, Promise<Result>>();

  /** Joins the work of that name, or starts it. One who gives up doesn't take the result from others. */
  join(name: string, start: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    let work = this.running.get(name);
    if (!work) {
      work = start().finally(() => this.running.delete(name));
      this.running.set(name, work);
    }
    return raceWithAbort(work, signal);
  }
}
