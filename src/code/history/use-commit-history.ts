import { useCallback, useMemo, useState } from "react";
import { historyKey } from "@/git/cache/object-cache";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { HISTORY_BATCH_SIZE, isWholeHistory } from "@/git/wire/commit-history-walk";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";

export const HISTORY_PAGE_SIZE = 50;
const NO_COMMITS: readonly GitCommit[] = [];

export interface PagedCommitHistory {
  /** Newest first. */
  commits: readonly GitCommit[];
  /** What is known of the commits that follow; "missing" when no server has them, as beyond a shallow copy. */
  older: "none" | "missing" | "more" | "reading" | "failed";
  /** Appends the next page. */
  loadMore: () => void;
  /** The offer to read on after that failed. */
  recovery: RecoveryState;
}

/** How many commits are listed, and how many were asked for: some are read ahead. */
interface Reach {
  listed: number;
  asked: number;
}

/** By visit, so that the way back leads to the same place of a long list. */
const reaches = new Map<string, Reach>();

/** The history of a commit, page by page. The visit is the key of the page's location. */
export function usePagedCommitHistory(
  pool: GitServerPool | undefined,
  commitId: string,
  visit: string,
  pageSize = HISTORY_PAGE_SIZE,
): PagedCommitHistory {
  const [{ listed, asked }, setReach] = useState(reaches.get(visit) ?? { listed: pageSize, asked: pageSize });

  const { state, reload } = useGitReadState(pool, `${commitId}:${asked}`, {
    peek: (pool) => pool.cache.histories.peek(historyKey(commitId, asked)),
    read: (pool, signal) => pool.getCommitHistory(commitId, asked, signal),
  });
  // The first answer that the list begins with fills a screen, or more where branches were merged.
  const { state: start } = useGitReadState(pool, asked === pageSize ? commitId : undefined, {
    read: (pool, signal) => pool.getCommitHistory(commitId, HISTORY_BATCH_SIZE, signal),
  });
  // What was read stays while more is read, and when that fails. It also stays until it is known what led to the next
  // commit of a branch that moves on.
  const [longest, setLongest] = useState({ commitId, commits: NO_COMMITS });
  const isOfAnother = longest.commitId !== commitId && state.status !== "reading";
  let read = isOfAnother ? NO_COMMITS : longest.commits;
  if (state.status === "read" && state.value.length > read.length) read = state.value;
  if (start.status === "read" && read.length === 0) read = start.value;
  if (read !== longest.commits) setLongest({ commitId, commits: read });

  // A server may have failed on the way: then the list is shorter than asked, and has no first commit.
  const [isWhole, isAsAsked] = useMemo(
    () =>
      [Number.POSITIVE_INFINITY, asked].map((count) => read.length > 0 && pool?.isWholeHistory(read, count)),
    [pool, read, asked],
  );
  const hasStart = useMemo(() => isWholeHistory(read, Number.POSITIVE_INFINITY), [read]);
  const next = state.status === "reading" ? "reading" : isAsAsked ? "more" : "failed";
  const end = hasStart ? "none" : "missing";
  const older = listed < read.length ? "more" : isWhole ? end : next;

  const loadMore = useCallback(() => {
    const wanted = listed + pageSize;
    // A longer history begins with the shorter one. Each is kept on the device, so they grow fast.
    const isEnough = isWhole || read.length >= wanted;
    const next = { listed: wanted, asked: isEnough ? asked : Math.max(wanted, 2 * read.length) };
    reaches.set(visit, next);
    setReach(next);
  }, [visit, listed, asked, pageSize, read, isWhole]);
  const recovery = useReadRecovery(pool, {
    subject: commitId,
    failed: older === "failed",
    busy: older === "reading",
    context: "availability",
    reload,
  });
  const commits = useMemo(() => read.slice(0, listed), [read, listed]);
  return { commits, older, loadMore, recovery };
}
