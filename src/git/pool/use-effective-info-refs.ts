import { useCallback, useSyncExternalStore } from "react";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { GitServerPool } from "./git-server-pool";

/** The refs of a repository as they are shown: another object only when one of them has changed. */
export function useEffectiveInfoRefs(pool: GitServerPool | undefined): InfoRefs | undefined {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const subscription = pool?.observable.subscribe(onChange);
      return () => subscription?.unsubscribe();
    },
    [pool],
  );
  return useSyncExternalStore(subscribe, () => pool?.getEffectiveInfoRefs());
}
