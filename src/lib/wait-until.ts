import { concat, defaultIfEmpty, firstValueFrom, type Observable, takeUntil, timer } from "rxjs";

export interface Assessment {
  /** Whether the condition holds now. */
  met: boolean;
  /** Whether it can still come to hold. */
  possible: boolean;
}

export interface ExplainedAssessment extends Assessment {
  /** What is still missing, for people to read. */
  summary: string;
}

interface WaitUntilOptions<Snapshot, Verdict extends Assessment> {
  timeoutMs: number;
  getSnapshot: () => Snapshot | Promise<Snapshot>;
  assess: (snapshot: Snapshot) => Verdict;
  /** Tells that another look is worth it. */
  changes: (snapshot: Snapshot) => Observable<unknown>;
  error: (lastVerdict: Verdict) => Error;
}

/** How soon to look again when nothing is left that could announce a change. */
const RECHECK_MS = 100;

/** Waits until the condition holds, and gives up as soon as it no longer can or the time is over. */
export async function waitUntil<Snapshot, Verdict extends Assessment>(
  options: WaitUntilOptions<Snapshot, Verdict>,
): Promise<Snapshot> {
  const deadline = Date.now() + options.timeoutMs;
  for (;;) {
    const taken = options.getSnapshot();
    // Waiting for a value that is already there would let changes slip by before anyone listens for them.
    const snapshot = taken instanceof Promise ? await taken : taken;
    const verdict = options.assess(snapshot);
    if (verdict.met) return snapshot;
    const timeLeft = deadline - Date.now();
    if (!verdict.possible || timeLeft <= 0) throw options.error(verdict);
    await firstValueFrom(
      concat(options.changes(snapshot), timer(RECHECK_MS)).pipe(
        takeUntil(timer(timeLeft)),
        defaultIfEmpty(undefined),
      ),
    );
  }
}
