import { useCallback, useSyncExternalStore } from "react";
import type { GitServerPool } from "./git-server-pool";
import { areRefsKnown, type GitPoolState } from "./pool-state";

/** What a repository's refs stand for, as they are shown; undefined while nobody has told them. */
export function useEffectiveRefs(pool: GitServerPool | undefined): GitPoolState["effectiveRefs"] | undefined {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const subscription = pool?.observable.subscribe(onChange);
      return () => subscription?.unsubscribe();
    },
    [pool],
  );
  return useSyncExternalStore(subscribe, () => {
    const state = pool?.getState();
    return state && areRefsKnown(state) ? state.effectiveRefs : undefined;
  });
}
