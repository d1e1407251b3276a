import { useCallback, useEffect, useRef, useState } from "react";
import { FULL_TREE_DEPTH } from "@/git/cache/object-cache-storage";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { flattenTreeListing, type TreeListingEntry } from "./tree-listing";

export interface FullTreeListing {
  entries: readonly TreeListingEntry[];
  /** The list covers the whole tree, rather than what happens to be known of it. */
  complete: boolean;
  triggerFetch: () => void;
}

const NOTHING = { entries: [] as readonly TreeListingEntry[], complete: false };

/** Every file and directory of a commit, once somebody asks for them. */
export function useFullTreeListing(
  pool: GitServerPool | undefined,
  commitId: string | undefined,
): FullTreeListing {
  const [listing, setListing] = useState(NOTHING);
  const request = useRef<AbortController>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list of another commit starts afresh
  useEffect(
    () => () => {
      request.current?.abort();
      request.current = undefined;
      setListing(NOTHING);
    },
    [pool, commitId],
  );
  const triggerFetch = useCallback(async () => {
    if (!pool || !commitId || request.current) return;
    const controller = new AbortController();
    request.current = controller;
    const known = pool.cache.peekTree(commitId, 1);
    const whole = pool.cache.peekTree(commitId, FULL_TREE_DEPTH);
    if (known && !whole) setListing({ entries: flattenTreeListing(known), complete: false });
    const tree = whole ?? (await pool.getTree(commitId, FULL_TREE_DEPTH, controller.signal));
    if (controller.signal.aborted) return;
    if (tree) setListing({ entries: flattenTreeListing(tree), complete: true });
    else request.current = undefined; // the next time it may work
  }, [pool, commitId]);
  return { ...listing, triggerFetch };
}
