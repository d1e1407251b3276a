import { useCallback, useEffect, useLayoutEffect, useRef } from "react";
import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchRange, fetchPrBranchObjects } from "./fetch-branch-objects";

const WAIT_IDLE_POLL_MS = 500;
const WAIT_IDLE_REQUIRED_CHECKS = 3;
/** A minute: some pages never come to rest. */
const WAIT_IDLE_MAX_CHECKS = 120;

/** Waits until the page has not been busy for a while, is left, or never seems to end. */
async function waitUntilIdle(isBusy: () => boolean, signal: AbortSignal): Promise<void> {
  let idleChecks = 0;
  for (let check = 0; check < WAIT_IDLE_MAX_CHECKS && !signal.aborted; check++) {
    idleChecks = isBusy() ? 0 : idleChecks + 1;
    await new Promise((resolve) => setTimeout(resolve, WAIT_IDLE_POLL_MS));
    if (idleChecks >= WAIT_IDLE_REQUIRED_CHECKS) return;
  }
}

interface Prefetch {
  readonly pool: GitServerPool;
  readonly range: BranchRange;
  readonly objects: Promise<readonly PackableObject[]>;
}

/**
 * Reads what a pull request adds before somebody merges it, as soon as the page has nothing else to do. The function it
 * gives hands that over, or reads it now.
 */
export function useMergePrefetch(
  pool: GitServerPool | undefined,
  range: BranchRange | undefined,
  isPageBusy: boolean,
): (range: BranchRange) => Promise<readonly PackableObject[]> {
  const isBusy = useRef(isPageBusy);
  useLayoutEffect(() => {
    isBusy.current = isPageBusy;
  }, [isPageBusy]);
  const prefetch = useRef<Prefetch>(undefined);

  useEffect(() => {
    if (!pool || !range) return;
    const leaving = new AbortController();
    void waitUntilIdle(() => isBusy.current, leaving.signal).then(() => {
      if (leaving.signal.aborted) return;
      const objects = fetchPrBranchObjects(pool, range, leaving.signal);
      objects.catch(() => {}); // whoever merges tries again, and is told
      prefetch.current = { pool, range, objects };
    });
    return () => leaving.abort();
  }, [pool, range]);

  return useCallback(
    async (wanted) => {
      if (!pool) throw new Error("Git pool unavailable");
      const ready = prefetch.current;
      const isWanted = ready?.pool === pool && sameRange(ready.range, wanted);
      const objects = isWanted ? await ready.objects.catch(() => undefined) : undefined;
      return objects ?? fetchPrBranchObjects(pool, wanted);
    },
    [pool],
  );
}

function sameRange(a: BranchRange, b: BranchRange): boolean {
  return a.tip === b.tip && a.mergeBase === b.mergeBase && a.targetHead === b.targetHead;
}
