import { useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import {
  findMergeCommitForItem,
  MERGE_SCAN_DEPTH,
  MERGE_SCAN_DEPTH_WITH_STOP,
  MERGE_SCAN_LOOKBACK_STEP,
  type MergeCommitSearch,
} from "../merge/find-merge-commit";

interface MergeToFind {
  readonly rootEventId: string;
  /** The newest commit of the branch. */
  readonly head: string;
  /** The newest commit of a pull request, which a merge of it must have as a parent. */
  readonly tip: string | undefined;
  /** Where the item's branch began, as far as that is known. */
  readonly stopCommit: string | undefined;
}

export interface MergedCommitDetection {
  /** Undefined before a search has ended, and when none was made. */
  readonly search: MergeCommitSearch | undefined;
  readonly isScanning: boolean;
  readonly lookBackFurther: () => void;
}

/** Looks for a merge of the item on its branch that no status tells of: people also merge elsewhere. */
export function useMergedCommitDetection(
  pool: GitServerPool | undefined,
  merge: MergeToFind | undefined,
): MergedCommitDetection {
  const subject = merge && [merge.rootEventId, merge.head, merge.tip, merge.stopCommit].join(" ");
  const [lookback, setLookback] = useState({ subject, commits: 0 });
  const extra = lookback.subject === subject ? lookback.commits : 0;
  const maxTotal = (merge?.stopCommit ? MERGE_SCAN_DEPTH_WITH_STOP : MERGE_SCAN_DEPTH) + extra;
  const { state } = useGitReadState(pool, merge && `${subject} ${maxTotal}`, {
    read: async (pool, signal) => {
      if (!merge) return undefined;
      const { rootEventId, head, tip, stopCommit } = merge;
      const query = { startCommit: head, rootEventId, maxTotal, tipCommitId: tip, stopCommit };
      return findMergeCommitForItem(pool, query, signal);
    },
  });
  return {
    search: state.status === "read" ? state.value : undefined,
    isScanning: pool !== undefined && merge !== undefined && state.status === "reading",
    lookBackFurther: () => setLookback({ subject, commits: extra + MERGE_SCAN_LOOKBACK_STEP }),
  };
}
