import { EMPTY, finalize, map, merge, type Observable, of, ReplaySubject, take, timer } from "rxjs";

export const DEFAULT_SETTLE_TIME_MS = 200;
export const MAX_SETTLE_TIME_MS = 5000;

/** Decides when a set of relays has answered well enough for its one "EOSE". */
export interface SettleTracker {
  /** The relay is still loading older events. */
  extend(relay: string): void;
  /** The relay has answered. */
  settle(relay: string): void;
  /** The relay won't answer for now. */
  error(relay: string): void;
  addRelay(relay: string): void;
  removeRelay(relay: string): void;
  readonly eose$: Observable<"EOSE">;
}

interface SettleTrackerOptions {
  /** How long the slower relays have once the first one answered. */
  settleTime?: number;
  maxSettleTime?: number;
  /** Known when the set of relays is complete: then it's over as soon as all of them are done. */
  relayIds?: readonly string[];
}

const IDLE = { extend() {}, settle() {}, error() {}, addRelay() {}, removeRelay() {} };

/** For streams that report no "EOSE". */
export const NO_SETTLE_TRACKER: SettleTracker = { ...IDLE, eose$: EMPTY };

export function createSettleTracker(options: SettleTrackerOptions = {}): SettleTracker {
  const { settleTime = DEFAULT_SETTLE_TIME_MS, maxSettleTime = MAX_SETTLE_TIME_MS, relayIds } = options;
  if (relayIds?.length === 0) return { ...IDLE, eose$: of("EOSE") };

  const known = new Set(relayIds);
  const done = new Set<string>();
  const extensions = new Map<string, ReturnType<typeof setTimeout>>();
  let quietTimer: ReturnType<typeof setTimeout> | undefined;
  let quietTimeIsOver = false;
  let finished = false;
  const settled = new ReplaySubject<"EOSE">(1);

  function finish() {
    finished = true;
    clearTimeout(quietTimer);
    for (const timeout of extensions.values()) clearTimeout(timeout);
    extensions.clear();
    settled.next("EOSE");
  }

  function check() {
    const allDone = relayIds !== undefined && [...known].every((relay) => done.has(relay));
    if (allDone || (quietTimeIsOver && extensions.size === 0)) finish();
  }

  function endExtension(relay: string) {
    clearTimeout(extensions.get(relay));
    extensions.delete(relay);
  }

  function markDone(relay: string) {
    if (finished) return;
    endExtension(relay);
    done.add(relay);
    check();
  }

  return {
    extend(relay) {
      if (finished) return;
      endExtension(relay);
      const end = () => {
        extensions.delete(relay);
        check();
      };
      extensions.set(relay, setTimeout(end, settleTime));
    },
    settle(relay) {
      if (finished) return;
      quietTimer ??= setTimeout(() => {
        quietTimeIsOver = true;
        check();
      }, settleTime);
      markDone(relay);
    },
    error: markDone,
    addRelay(relay) {
      if (!done.has(relay)) known.add(relay);
    },
    removeRelay(relay) {
      if (known.delete(relay)) markDone(relay);
    },
    eose$: merge(settled, timer(maxSettleTime).pipe(map(() => "EOSE" as const))).pipe(
      take(1),
      finalize(finish),
    ),
  };
}
