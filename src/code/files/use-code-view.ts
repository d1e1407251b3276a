import { useCallback, useLayoutEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useEffectiveInfoRefs } from "@/git/pool/use-effective-info-refs";
import { type CodeViewRequest, loadCodeView } from "./code-view-loader";
import { type CodeViewState, EMPTY_CODE_VIEW } from "./code-view-state";

/** What the code page shows, loaded again whenever the refs behind it change. */
export function useCodeView(
  pool: GitServerPool | undefined,
  { refAndPath, stateRefs }: CodeViewRequest = {},
): CodeViewState & { reload: () => void } {
  const [view, setView] = useState(EMPTY_CODE_VIEW);
  const [reloads, setReloads] = useState(0);
  const infoRefs = useEffectiveInfoRefs(pool);
  // Before the page is drawn, so that what is in memory shows without a placeholder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: other refs and each reload start a new run
  useLayoutEffect(() => {
    if (!pool) return setView(EMPTY_CODE_VIEW);
    const run = new AbortController();
    loadCodeView(pool, { refAndPath, stateRefs }, run.signal, setView);
    return () => run.abort();
  }, [pool, infoRefs, refAndPath, stateRefs, reloads]);
  return { ...view, reload: useCallback(() => setReloads((count) => count + 1), []) };
}
