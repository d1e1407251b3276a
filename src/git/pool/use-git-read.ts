import { useCallback, useEffect, useMemo, useState } from "react";
import type { AUTO_RETRY_SCHEDULES, RecoveryState } from "@/ui/feedback/use-auto-retry";
import { useLastKnown } from "@/ui/use-last-known";
import type { GitServerPool } from "./git-server-pool";
import { useReadRecovery } from "./use-read-recovery";

/** A read that can tell that there is none says so in its value: one that no server answered has failed. */
export type GitRead<T> =
  { status: "reading" } | { status: "read"; value: T } | { status: "failed"; reason: string | undefined };

export interface GitReading<T> {
  /** What is in memory: it shows at once, and nothing is asked for. */
  peek?: (pool: GitServerPool) => T | undefined;
  /** Gives undefined when no server gave it. Without it, only what is in memory shows. */
  read?: ((pool: GitServerPool, signal: AbortSignal) => Promise<T | undefined>) | undefined;
  /** Where it stands, such as a path on a branch: what was read last for the same place stays until this is read. */
  place?: string;
}

const READING = { status: "reading" } as const;

/** Reads without an offer to retry. */
export function useGitReadState<T>(
  pool: GitServerPool | undefined,
  key: string | undefined,
  { peek, read, place }: GitReading<T>,
): { state: GitRead<T>; reload: () => void } {
  const [reloads, setReloads] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names what is read, and a reload reads again
  const request = useMemo(() => {
    const known = pool && key !== undefined ? peek?.(pool) : undefined;
    const start: GitRead<T> = known === undefined ? READING : { status: "read", value: known };
    return { pool: key === undefined ? undefined : pool, read, start };
  }, [pool, key, reloads]);
  const [answer, setAnswer] = useState<{ request: typeof request; state: GitRead<T> }>();

  useEffect(() => {
    const { pool, read, start } = request;
    if (!pool || !read || start.status === "read") return;
    const leaving = new AbortController();
    const end = (state: GitRead<T>) => !leaving.signal.aborted && setAnswer({ request, state });
    read(pool, leaving.signal).then(
      (value) =>
        end(value === undefined ? { status: "failed", reason: undefined } : { status: "read", value }),
      (failure) =>
        end({ status: "failed", reason: (failure instanceof Error && failure.message) || undefined }),
    );
    return () => leaving.abort();
  }, [request]);

  const state = answer?.request === request ? answer.state : request.start;
  const known = state.status === "read" ? state : undefined;
  const isAwaited = place !== undefined && state.status === "reading";
  return {
    state: useLastKnown(known, isAwaited, [pool, place]) ?? state,
    reload: useCallback(() => setReloads((count) => count + 1), []),
  };
}

/**
 * What is read from the git servers for a page, and the offer to try again when that failed. The key names all
 * that the read depends on besides the pool: another one starts another read. Without pool or key it waits.
 */
export function useGitRead<T>(
  pool: GitServerPool | undefined,
  key: string | undefined,
  {
    context,
    ...reading
  }: GitReading<T> & {
    /** Why it may work later; without it, people retry by hand only. */
    context?: keyof typeof AUTO_RETRY_SCHEDULES | undefined;
  },
): { state: GitRead<T>; recovery: RecoveryState } {
  const { state, reload } = useGitReadState(pool, key, reading);
  const recovery = useReadRecovery(pool, {
    subject: key ?? "",
    failed: state.status === "failed",
    busy: state.status === "reading",
    context,
    refreshRefs: false,
    reload,
  });
  return { state, recovery };
}
