/*
 * Draws a retry button with the state of the retries beside it. `RetryControls` keeps no state: it
 * shows the `RecoveryState` it is given and calls back into it. `RetryButton` has no automatic
 * retries, so it builds such a state itself, with everything automatic switched off, and adds the
 * message of the last failure.
 */
import { RotateCw } from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { messageOf } from "@/lib/error-message";
import { Button } from "../controls/button";
import type { RecoveryState } from "./use-auto-retry";

/**
 * The order decides when several states hold: a running countdown comes before everything else. It
 * is compared with null, so that a remaining 0 still reads "Retrying in 0s".
 */
function statusText(recovery: RecoveryState): string | null {
  if (recovery.secondsRemaining !== null) return `Retrying in ${recovery.secondsRemaining}s`;
  if (recovery.exhausted) return "Automatic retries finished. You can retry manually.";
  if (recovery.paused) return "Automatic retries paused.";
  if (recovery.waiting) return "Automatic retry waits until you're online and this page is visible.";
  return null;
}

/** These controls also stand inside rows and links that do something else when pressed. */
function pressOnly(action: () => void) {
  // `preventDefault` keeps a surrounding link from being followed, `stopPropagation` keeps the
  // press from the handlers of a row.
  return (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    action();
  };
}

/** The button that reads again what failed, and what the automatic retries are doing; may stand within a text. */
export function RetryControls({
  recovery,
  label = "Retry now",
}: {
  recovery: RecoveryState;
  label?: string;
}) {
  const { retrying, automatic, paused, exhausted } = recovery;
  const status = statusText(recovery);
  return (
    <span className="flex flex-wrap items-center gap-x-3 gap-y-1.5 text-sm in-[.text-center]:justify-center">
      <Button variant="outline" size="sm" busy={retrying} onClick={pressOnly(recovery.retry)}>
        <RotateCw aria-hidden />
        {retrying ? "Retrying…" : label}
      </Button>
      {automatic && !paused && !exhausted && !retrying && (
        <Button variant="ghost" size="sm" onClick={pressOnly(recovery.pause)}>
          Pause retries
        </Button>
      )}
      {status && <span className="tabular-nums opacity-80">{status}</span>}
    </span>
  );
}

/** Retries by hand only, and tells why when that fails too. */
export function RetryButton({
  onRetry,
  busy = false,
  label,
}: {
  onRetry: () => unknown;
  busy?: boolean;
  label?: string;
}) {
  const [running, setRunning] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  // A ref, since it changes at once: a second press before the next drawing would still see the
  // old `running`.
  const inFlight = useRef(false);
  const mounted = useRef(false);
  useEffect(() => {
    // Set in the effect and not only as a first value: in development, strict mode runs the
    // cleanup and then the effect again, and the ref would otherwise stay false.
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);

  // Never rejects because of `onRetry`: a failure ends up as text. The old message goes away as
  // the new attempt starts.
  const retry = async () => {
    if (busy || inFlight.current) return;
    inFlight.current = true;
    setFailure(null);
    setRunning(true);
    let problem: string | null = null;
    try {
      // Within the `try`, `await` covers a plain return value, an immediate throw and a rejected
      // promise alike.
      await onRetry();
    } catch (error) {
      problem = messageOf(error, "Retry failed. Please try again.");
    }
    inFlight.current = false;
    // A successful retry may take this button off the page, and then there is nothing left to
    // update.
    if (!mounted.current) return;
    setRunning(false);
    setFailure(problem);
  };

  return (
    <div className="flex flex-col items-start gap-1.5">
      <RetryControls
        label={label}
        recovery={{
          retry,
          retrying: busy || running,
          secondsRemaining: null,
          automatic: false,
          exhausted: false,
          waiting: false,
          paused: false,
          // Never called from here, since the pause button needs `automatic`.
          pause: () => {},
        }}
      />
      {failure && (
        <p role="alert" className="text-sm">
          {failure}
        </p>
      )}
    </div>
  );
}
