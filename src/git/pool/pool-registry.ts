import { forgetWithAccess } from "@/device/private-memory";
import { GitServerPool, type GitServerPoolOptions } from "./git-server-pool";
import { createInitialGitPoolState, type GitPoolState } from "./pool-state";
import type { KnownState } from "./repository-state-tracker";

interface SharedPoolOptions extends GitServerPoolOptions {
  /**
   * The coordinate under which the repository was opened. Public pools are shared under it as soon as their
   * clone URLs overlap, since the list grows while announcements arrive. Two repositories that name the same
   * server never share one: each would take the other's refs for its own.
   */
  repository?: string;
}

interface RegisteredPool {
  pool: GitServerPool;
  accessScope: string | undefined;
  repository: string | undefined;
  cloneUrls: ReadonlySet<string>;
}

const registeredPools = new Set<RegisteredPool>();
forgetWithAccess((isTheirs) => {
  for (const entry of registeredPools) {
    if (entry.accessScope === undefined || !isTheirs(entry.accessScope)) continue;
    entry.pool.dispose();
    registeredPools.delete(entry);
  }
});

export function getOrCreateGitServerPool(options: SharedPoolOptions): GitServerPool {
  const { cloneUrls, repository, authorizationProvider } = options;
  const accessScope = authorizationProvider?.accessScope;
  const known = findPool((entry) => {
    if (entry.accessScope !== accessScope || entry.repository !== repository) return false;
    const shared = cloneUrls.filter((url) => entry.cloneUrls.has(url));
    const isSameSet = shared.length === cloneUrls.length && shared.length === entry.cloneUrls.size;
    return isSameSet || (accessScope === undefined && repository !== undefined && shared.length > 0);
  });
  if (known) {
    known.cloneUrls = new Set([...known.cloneUrls, ...cloneUrls]);
    known.pool.addUrls(cloneUrls);
    return known.pool;
  }
  const pool = new GitServerPool(options);
  registeredPools.add({ pool, accessScope, repository, cloneUrls: new Set(cloneUrls) });
  return pool;
}

function findPool(isWanted: (entry: RegisteredPool) => boolean): RegisteredPool | undefined {
  for (const entry of registeredPools) {
    if (entry.pool.isDisposed) registeredPools.delete(entry);
    else if (isWanted(entry)) return entry;
  }
  return undefined;
}

/** What a page shows while there is no pool. */
export function makePendingGitPoolState(loading: boolean, error?: string): GitPoolState {
  return { ...createInitialGitPoolState(), loading, error };
}

/** Hands a repository's signed state to its pool; a seed comes from somebody who may know less than others. */
export function applyPoolStateEvent(
  pool: GitServerPool,
  state: KnownState,
  role: "authoritative" | "seed" = "authoritative",
): void {
  if (state === undefined) return;
  if (role === "authoritative") pool.setAuthoritativeStateEvent(state);
  else if (state) pool.seedStateEvent(state);
}
