import type { GitServerPool } from "./git-server-pool";

// Apart from what makes the pools: logging out ends them, and the first page loads nothing of git for that.

export interface RegisteredPool {
  pool: GitServerPool;
  accessScope: string | undefined;
  repository: string | undefined;
  cloneUrls: ReadonlySet<string>;
}

export const registeredPools = new Set<RegisteredPool>();

/** Ends everything that reads private repositories in the name of an account. */
export function disposePrivateGitServerPools(pubkey: string): void {
  for (const entry of registeredPools) {
    if (!entry.accessScope?.startsWith(`private:${pubkey}:`)) continue;
    entry.pool.dispose();
    registeredPools.delete(entry);
  }
}
