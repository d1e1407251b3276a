import { useCallback, useSyncExternalStore } from "react";
import { formatDeadline, formatRelativeTime } from "@/lib/time-text";

/** One timer for all that follow the time at the same pace. */
type Clock = { listeners: Set<() => void>; timer?: ReturnType<typeof setInterval> };
const clocks = new Map<number, Clock>();

function watchClock(intervalMs: number, listener: () => void): () => void {
  const clock = clocks.get(intervalMs) ?? { listeners: new Set() };
  clocks.set(intervalMs, clock);
  clock.listeners.add(listener);
  clock.timer ??= setInterval(() => {
    for (const listen of clock.listeners) listen();
  }, intervalMs);
  return () => {
    clock.listeners.delete(listener);
    if (clock.listeners.size > 0) return;
    clearInterval(clock.timer);
    clocks.delete(intervalMs);
  };
}

/** What `read` gives, read again at every tick; the component renders again only when it has changed. */
function useTicking<T extends string | number | null>(read: () => T, intervalMs: number, enabled = true): T {
  const subscribe = useCallback(
    (listener: () => void) => (enabled ? watchClock(intervalMs, listener) : () => {}),
    [intervalMs, enabled],
  );
  return useSyncExternalStore(subscribe, read);
}

const nowSeconds = () => Math.floor(Date.now() / 1000);

/** The current unix second, followed while `enabled`. */
export function useNowSeconds(enabled: boolean): number {
  return useTicking(nowSeconds, 1000, enabled);
}

/** Minutes and seconds, as on a stopwatch: 0:05, 12:30. */
function clockText(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** The time left until a moment in unix seconds; null without one and once it has passed. */
export function useRetryCountdown(deadline: number | undefined): string | null {
  const read = () => {
    const left = deadline === undefined ? 0 : deadline - nowSeconds();
    return left > 0 ? clockText(left) : null;
  };
  return useTicking(read, 1000, deadline !== undefined);
}

/** The time since a moment in unix seconds; null without one. */
export function useElapsedSince(start: number | undefined): string | null {
  const read = () => (start === undefined ? null : clockText(Math.max(0, nowSeconds() - start)));
  return useTicking(read, 1000, start !== undefined);
}

/** How long ago something happened, in words that stay true while they are shown: "5 minutes ago". */
export function useRelativeTime(unixSeconds: number | undefined, intervalMs = 10_000): string | null {
  return useTicking(() => formatRelativeTime(unixSeconds, { addSuffix: true }), intervalMs);
}

/** The same of when something ends: "in 5 minutes". */
export function useDeadline(unixSeconds: number | undefined): string | null {
  return useTicking(() => formatDeadline(unixSeconds), 10_000);
}

export function RelativeTime({ unixSeconds }: { unixSeconds: number }) {
  return <span className="text-xs text-muted">{useRelativeTime(unixSeconds)}</span>;
}
