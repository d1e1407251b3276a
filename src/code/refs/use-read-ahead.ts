import { useEffect, useEffectEvent } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { branchRef } from "@/lib/ref-name";
import { type RefAndPath, resolveRefAndPath } from "./ref-resolution";

/** What an address leads to; undefined while nobody knows it for certain. */
export function placeOf(
  { effectiveRefs, defaultBranch }: GitPoolState,
  refAndPath: string | undefined,
): RefAndPath | undefined {
  const text = refAndPath || (defaultBranch && branchRef(defaultBranch));
  const place = text ? resolveRefAndPath(text, effectiveRefs) : undefined;
  return place?.isPending ? undefined : place;
}

/**
 * Begins to read what an address shows as soon as its commit is known. The page itself asks for it only once it has
 * drawn all branches and tags.
 */
export function useReadAhead(
  pool: GitServerPool | undefined,
  refAndPath: string | undefined,
  begin: (pool: GitServerPool, place: RefAndPath) => unknown,
): void {
  const onPlace = useEffectEvent(begin);
  useEffect(() => {
    let known: string | undefined;
    const news = pool?.observable.subscribe((state) => {
      const place = placeOf(state, refAndPath);
      if (!place || place.commitId === known) return;
      known = place.commitId;
      onPlace(pool, place);
    });
    return () => news?.unsubscribe();
  }, [pool, refAndPath]);
}
