import { useCallback, useState } from "react";
import type { GitTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import { workInSlices } from "@/lib/hand-back-thread";
import { type FlatListing, flattenTreeListing } from "./tree-listing";

export interface FullTreeListing {
  /** Until the whole tree is there, what happens to be known of it. */
  listing: FlatListing;
  status: "reading" | "read" | "failed";
  triggerFetch: () => void;
}

const NOTHING: FlatListing = { entries: [], lowerCasePaths: [], isCut: false };

/** Every file and directory of a commit, once somebody asks for them; from then on also of those that follow it. */
export function useFullTreeListing(
  pool: GitServerPool | undefined,
  commitId = "",
  /** The branch or tag that stands at the commit. */
  ref = commitId,
): FullTreeListing {
  const [wantedRef, setWantedRef] = useState<string>();
  const key = wantedRef === ref && commitId !== "" ? commitId : undefined;
  const flatten = async (tree: GitTree | undefined, signal: AbortSignal) =>
    tree && workInSlices(flattenTreeListing(tree), signal);
  const known = useGitReadState(pool, key, {
    read: async (pool, signal) => flatten(pool.cache.peekTree(commitId, 1), signal),
  });
  const whole = useGitReadState(pool, key, {
    read: async (pool, signal) => flatten((await pool.getFullTree(commitId, signal))?.tree, signal),
    place: ref,
  });

  const { state, reload } = whole;
  const hasFailed = state.status === "failed";
  const triggerFetch = useCallback(() => {
    setWantedRef(ref);
    if (hasFailed) reload();
  }, [ref, hasFailed, reload]);
  const best = state.status === "read" ? state : known.state;
  return { listing: best.status === "read" ? best.value : NOTHING, status: state.status, triggerFetch };
}
