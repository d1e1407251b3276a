import { useCallback, useLayoutEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { type ShownRefs, useShownRefs } from "../refs/use-shown-refs";
import { describeMissingPlace, loadCodeView } from "./code-view-loader";
import { type CodeViewState, EMPTY_CODE_VIEW } from "./code-view-state";

/** What the code page shows, loaded again whenever the address comes to mean another commit. */
export function useCodeView(
  pool: GitServerPool | undefined,
  state: GitPoolState,
  refAndPath?: string,
): CodeViewState & { shown: ShownRefs; reload: () => void } {
  const shown = useShownRefs(pool, state, refAndPath);
  const [view, setView] = useState(EMPTY_CODE_VIEW);
  const [reloads, setReloads] = useState(0);
  const { commitId, path = "", isPending = false, ref } = shown.place ?? {};
  const label = ref?.name ?? commitId ?? "";
  // Before the page is drawn, so that what is in memory shows without a placeholder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload starts a new run
  useLayoutEffect(() => {
    if (!pool || commitId === undefined) return;
    const run = new AbortController();
    loadCodeView(pool, { commitId, path, isPending, label }, run.signal, setView);
    return () => run.abort();
  }, [pool, commitId, path, isPending, label, reloads]);
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const current = shown.place ? view : describeMissingPlace(shown, state, refAndPath);
  return { ...current, shown, reload };
}
