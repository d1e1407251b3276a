import { type Observable, Subject } from "rxjs";
import { normalizeRelayUrl } from "@/lib/relay-url";
import type { RelayLifecycleEvent } from "../subscriptions/one-relay-subscription";

/** How long a relay may take to answer before it no longer counts as answering. */
export const COVERAGE_SETTLEMENT_MS = 5000;

/** How far a relay has been read for one subscription. */
export interface RelayCoverage extends Omit<RelayLifecycleEvent, "phase"> {
  phase: RelayLifecycleEvent["phase"] | "not-responding";
}

export interface RelayCoverageTracker {
  /** One value for each change; ends when the tracker stops. */
  readonly changes$: Observable<RelayCoverage>;
  /** Takes the reports of a subscription. */
  onLifecycle(event: RelayLifecycleEvent): void;
  get(relay: string): RelayCoverage | undefined;
  isCovered(relay: string): boolean;
  /** Nothing is being read any more: every relay counts as stopped from now on. */
  stop(): void;
}

export function createRelayCoverageTracker(
  options: { settlementTimeoutMs?: number } = {},
): RelayCoverageTracker {
  const { settlementTimeoutMs = 0 } = options;
  const relays = new Map<string, RelayCoverage>();
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const changes$ = new Subject<RelayCoverage>();
  let stopped = false;

  function note(coverage: RelayCoverage) {
    relays.set(coverage.relay, coverage);
    changes$.next(coverage);
  }

  return {
    changes$: changes$.asObservable(),
    onLifecycle({ relay: url, generation, phase, reason }) {
      const relay = normalizeRelayUrl(url);
      const known = relays.get(relay);
      // An equal generation is no late report: "covered" has that of the phase it completes.
      if (stopped || (known && known.generation > generation)) return;
      clearTimeout(timers.get(relay));
      if (settlementTimeoutMs > 0 && (phase === "initial" || phase === "catching-up")) {
        const giveUpWaiting = () => note({ relay, generation, phase: "not-responding" });
        timers.set(relay, setTimeout(giveUpWaiting, settlementTimeoutMs));
      }
      note({ relay, generation, phase, ...(phase === "unavailable" && reason && { reason }) });
    },
    get: (relay) => relays.get(normalizeRelayUrl(relay)),
    isCovered: (relay) => relays.get(normalizeRelayUrl(relay))?.phase === "covered",
    stop() {
      if (stopped) return;
      stopped = true;
      for (const timer of timers.values()) clearTimeout(timer);
      for (const { relay, generation } of [...relays.values()]) note({ relay, generation, phase: "stopped" });
      changes$.complete();
    },
  };
}
