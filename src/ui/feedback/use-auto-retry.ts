import { useCallback, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";

/**
 * The delay before each automatic attempt: after servers could not be reached ("connection"), and after they
 * answered but had the data not yet ("availability").
 */
export const AUTO_RETRY_SCHEDULES = {
  connection: [5_000, 15_000, 30_000],
  availability: [15_000, 30_000, 60_000],
} as const;

export type RetryPolicy =
  | { mode: "manual" }
  | {
      mode: "read";
      /** No retry may ask a signer for approval by itself: a read that needs one is only retried by hand. */
      requiresSigning: boolean;
      context: keyof typeof AUTO_RETRY_SCHEDULES;
      /** The least delay before any automatic attempt. */
      retryAfterMs?: number;
    };

/** What a retry control needs to know and to call. */
export type RecoveryState = {
  retry: () => void;
  retrying: boolean;
  secondsRemaining: number | null;
  automatic: boolean;
  exhausted: boolean;
  /** The page is hidden or the device offline, so nothing is retried by itself. */
  waiting: boolean;
  paused: boolean;
  pause: () => void;
};

export type AutoRetryInput = {
  /** Names what is being read, compared by identity: memoise it. A new one starts afresh. */
  resourceKey: unknown;
  failed: boolean;
  busy: boolean;
  /** Reads the resource again. How it went is seen only through `failed` and `busy`. */
  onRetry: (signal: AbortSignal) => unknown;
  policy?: RetryPolicy;
};

type Episode = { attempts: number; paused: boolean; running: boolean };
const FRESH: Episode = { attempts: 0, paused: false, running: false };

const MANUAL: RetryPolicy = { mode: "manual" };

/** One offer to read something again after it failed: by hand, and for public reads also by itself for a while. */
export function useAutoRetry(input: AutoRetryInput): RecoveryState {
  const { resourceKey, failed, busy, policy = MANUAL } = input;
  const automatic = policy.mode === "read" && !policy.requiresSigning;
  const schedule = AUTO_RETRY_SCHEDULES[policy.mode === "read" ? policy.context : "connection"];
  const retryAfterMs = (policy.mode === "read" && policy.retryAfterMs) || 0;
  const eligible = useSyncExternalStore(watchEligibility, isEligible, () => true);

  const [episode, setEpisode] = useState(FRESH);
  const [countdown, setCountdown] = useState<number | null>(null);
  const { attempts, paused, running } = episode;

  const latest = useRef({ ...input, automatic });
  useLayoutEffect(() => {
    latest.current = { ...input, automatic };
  });

  /** The retry that runs; a late end of an earlier one is told by its controller. */
  const flight = useRef<AbortController | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new resource ends what was done for the old one
  useLayoutEffect(
    () => () => {
      flight.current?.abort();
      flight.current = null;
      setEpisode(FRESH);
    },
    [resourceKey],
  );

  const run = useCallback((byItself: boolean) => {
    const { failed, busy, automatic } = latest.current;
    if (flight.current || busy || !failed) return;
    if (byItself && !(automatic && isEligible())) return;
    const controller = new AbortController();
    flight.current = controller;
    setEpisode((now) => ({ ...now, running: true, attempts: now.attempts + (byItself ? 1 : 0) }));
    // On the next turn, so that the page shows "Retrying…" before the work begins.
    setTimeout(async () => {
      if (flight.current !== controller) return;
      try {
        await latest.current.onRetry(controller.signal);
      } catch {
        // The caller shows its failure through `failed`.
      }
      if (flight.current !== controller) return;
      flight.current = null;
      setEpisode((now) => ({ ...now, running: false }));
    });
  }, []);

  const recovered = !failed && !busy && !running;
  useEffect(() => {
    if (recovered) setEpisode(FRESH);
  }, [recovered]);

  const exhausted = automatic && attempts >= schedule.length;
  const scheduled = failed && !busy && !running && automatic && !exhausted && !paused && eligible;
  const delay = Math.max(schedule[attempts] ?? 0, retryAfterMs);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another resource or attempt gets its own full delay
  useLayoutEffect(() => {
    if (!scheduled) return;
    const deadline = Date.now() + delay;
    const tick = () => setCountdown(Math.max(0, Math.ceil((deadline - Date.now()) / 1000)));
    tick();
    const ticker = setInterval(tick, 1000);
    const timer = setTimeout(() => run(true), delay);
    return () => {
      clearInterval(ticker);
      clearTimeout(timer);
    };
  }, [scheduled, delay, attempts, resourceKey, run]);

  return {
    retry: useCallback(() => run(false), [run]),
    retrying: running || busy,
    secondsRemaining: scheduled ? countdown : null,
    automatic,
    exhausted,
    waiting: automatic && !eligible,
    paused,
    pause: useCallback(() => setEpisode((now) => ({ ...now, paused: true })), []),
  };
}

function isEligible(): boolean {
  return document.visibilityState !== "hidden" && navigator.onLine;
}

function watchEligibility(onChange: () => void): () => void {
  const changes = new AbortController();
  document.addEventListener("visibilitychange", onChange, changes);
  window.addEventListener("online", onChange, changes);
  window.addEventListener("offline", onChange, changes);
  return () => changes.abort();
}
