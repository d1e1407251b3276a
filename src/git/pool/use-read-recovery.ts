import { useMemo } from "react";
import { type AUTO_RETRY_SCHEDULES, type RecoveryState, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import type { GitServerPool } from "./git-server-pool";

/** The offer to read something from the git servers again. Signed reads are never repeated by themselves. */
export function useReadRecovery(
  pool: GitServerPool | undefined,
  {
    subject,
    failed,
    busy,
    context,
    refreshRefs = true,
    reload,
  }: {
    /** Names what is read: the retries of another subject start afresh. */
    subject: string;
    failed: boolean;
    busy: boolean;
    /** Why it may work later; without it, people retry by hand only. */
    context?: keyof typeof AUTO_RETRY_SCHEDULES | undefined;
    /** Also ask the servers for their refs, rather than for the missing objects only. */
    refreshRefs?: boolean;
    /** Reads again, once the servers have been given another chance. */
    reload: () => void;
  },
): RecoveryState {
  return useAutoRetry({
    // biome-ignore lint/correctness/useExhaustiveDependencies: each of them makes it another subject
    resourceKey: useMemo(() => ({}), [pool, subject]),
    failed,
    busy,
    onRetry: async (signal) => {
      await pool?.retryReads({ refreshRefs });
      if (!signal.aborted) reload();
    },
    policy:
      context && pool
        ? { mode: "read", requiresSigning: pool.requiresSigningForReads, context }
        : { mode: "manual" },
  });
}
