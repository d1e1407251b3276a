/*
 * Reads the log behind a link into a small state machine and hands failures to the automatic
 * retry. The effect and the retry share one read function, which changes with the link, so a new
 * link aborts the old reading and starts afresh.
 */
import { useCallback, useEffect, useState } from "react";
import { messageOf } from "@/lib/error-message";
import { type RecoveryState, type RetryPolicy, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { fetchLog } from "./fetch-log";

/**
 * A log that is too long is kept apart from a failure, because only a failure sets off a retry.
 */
type FullLog =
  | { status: "none" }
  | { status: "reading" }
  | { status: "read"; text: string }
  | { status: "too long" }
  | { status: "failed"; reason: string };

const POLICY: RetryPolicy = { mode: "read", requiresSigning: false, context: "connection" };

/** The whole log of a job, of which the signed event may hold only the end. */
export function useFullLog(link: string | undefined): { log: FullLog; recovery: RecoveryState } {
  const [log, setLog] = useState<FullLog>({ status: link === undefined ? "none" : "reading" });
  const read = useCallback(
    async (signal: AbortSignal) => {
      if (link === undefined) return;
      setLog({ status: "reading" });
      try {
        const text = await fetchLog(link, signal);
        // An aborted reading must not write its late answer over the state of the link that
        // replaced it.
        if (!signal.aborted) setLog(text === undefined ? { status: "too long" } : { status: "read", text });
      } catch (error) {
        if (!signal.aborted) setLog({ status: "failed", reason: messageOf(error, "Unknown error") });
      }
    },
    [link],
  );
  useEffect(() => {
    const reading = new AbortController();
    void read(reading.signal);
    return () => reading.abort();
  }, [read]);
  const recovery = useAutoRetry({
    resourceKey: link,
    failed: log.status === "failed",
    busy: log.status === "reading",
    onRetry: read,
    policy: POLICY,
  });
  return { log, recovery };
}
