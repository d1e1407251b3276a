import { useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { isFullCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { useEffectiveRefs } from "@/git/pool/use-effective-refs";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { waitForRefs } from "@/git/pool/wait-for-pool";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { resolveHistoryRef } from "../refs/ref-resolution";

export const HISTORY_PAGE_SIZE = 50;
const NO_URLS: readonly string[] = [];

export interface CommitHistory {
  loading: boolean;
  error: string | undefined;
  /** Newest first. */
  commits: readonly GitCommit[];
}

const EMPTY: CommitHistory = { loading: false, error: undefined, commits: [] };

interface HistoryRequest {
  pool: GitServerPool;
  ref: string;
  /** What the ref stands for, once that is known. */
  commitId: string | undefined;
  maximum: number;
  fallbackUrls: readonly string[];
  stopCommit?: string;
  unavailableText: string;
}

/** The commit that a ref stands for. Another one only when the ref has moved, whatever else servers say. */
function useHistoryStart(pool: GitServerPool | undefined, ref: string | undefined): string | undefined {
  const refs = useEffectiveRefs(pool);
  if (!ref) return undefined;
  if (refs) return resolveHistoryRef(ref, refs);
  return isFullCommitId(ref) ? ref : undefined;
}

/** The same list while it holds the same URLs. */
function useStableUrls(urls: readonly string[]): readonly string[] {
  const text = urls.join("\n");
  return useMemo(() => (text === "" ? NO_URLS : text.split("\n")), [text]);
}

/** Shows what is in memory before it first waits. */
async function loadHistory(
  { pool, ref, commitId, maximum, fallbackUrls, stopCommit, unavailableText }: HistoryRequest,
  signal: AbortSignal,
  show: (history: CommitHistory) => void,
): Promise<void> {
  const cached = commitId && pool.cache.peekCommitHistory(commitId, maximum);
  if (cached) return show({ ...EMPTY, commits: cached });
  show({ ...EMPTY, loading: true });
  const refs = await waitForRefs(pool, signal);
  if (signal.aborted) return;
  if (!refs) return show({ ...EMPTY, error: "Could not reach any clone URL" });
  const start = resolveHistoryRef(ref, refs);
  if (!start) return show({ ...EMPTY, error: `Ref "${ref}" not found` });
  const commits = await pool.getCommitHistory(start, maximum, signal, fallbackUrls, stopCommit);
  if (signal.aborted) return;
  show(commits?.length ? { ...EMPTY, commits } : { ...EMPTY, error: unavailableText });
}

/** The newest commits of a branch, tag or commit id. */
export function useCommitHistory(
  pool: GitServerPool | undefined,
  poolState: Pick<GitPoolState, "loading" | "pulling">,
  ref: string | undefined,
  maximum = HISTORY_PAGE_SIZE,
  fallbackUrls = NO_URLS,
  stopCommit?: string,
): CommitHistory & { recovery: RecoveryState } {
  const urls = useStableUrls(fallbackUrls);
  const commitId = useHistoryStart(pool, ref);
  const [history, setHistory] = useState(EMPTY);
  const [retries, setRetries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry reads again
  useLayoutEffect(() => {
    if (!pool || !ref) return setHistory(EMPTY);
    const run = new AbortController();
    const unavailableText =
      "Could not fetch the commit history. Try again when the Git servers are reachable.";
    const request = { pool, ref, commitId, maximum, fallbackUrls: urls, stopCommit, unavailableText };
    loadHistory(request, run.signal, setHistory);
    return () => run.abort();
  }, [pool, ref, commitId, maximum, urls, stopCommit, retries]);

  const recovery = useReadRecovery(pool, {
    subject: [ref, maximum, stopCommit, ...urls].join("\n"),
    failed: history.error !== undefined,
    busy: history.loading || poolState.loading || poolState.pulling,
    context: "availability",
    refreshRefs: !isFullCommitId(ref),
    reload: () => setRetries((count) => count + 1),
  });
  return { ...history, recovery };
}

interface PagedList extends CommitHistory {
  /** How many of the commits are listed. More are read ahead. */
  shown: number;
  loadingMore: boolean;
  /** Nothing older is to be had. */
  isWhole: boolean;
}

const EMPTY_LIST: PagedList = { ...EMPTY, shown: 0, loadingMore: false, isWhole: true };

export interface PagedCommitHistory extends CommitHistory {
  loadingMore: boolean;
  hasMore: boolean;
  /** Appends the next page. When that fails there still is more, and the next call tries again. */
  loadMore: () => void;
  reload: () => void;
}

/** The history of a branch, tag or commit id, page by page. */
export function usePagedCommitHistory(
  pool: GitServerPool | undefined,
  ref: string | undefined,
  pageSize = HISTORY_PAGE_SIZE,
  fallbackUrls = NO_URLS,
): PagedCommitHistory {
  const urls = useStableUrls(fallbackUrls);
  const commitId = useHistoryStart(pool, ref);
  const [list, setList] = useState(EMPTY_LIST);
  const [reloads, setReloads] = useState(0);
  /** Ends with the list that it adds to. */
  const run = useRef({ signal: new AbortController().signal, isLoadingMore: false });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload reads again
  useLayoutEffect(() => {
    if (!pool || !ref) return setList(EMPTY_LIST);
    const controller = new AbortController();
    const { signal } = controller;
    run.current = { signal, isLoadingMore: false };
    const request = { pool, ref, commitId, maximum: pageSize, fallbackUrls: urls };
    loadHistory({ ...request, unavailableText: "No commits found" }, signal, (history) => {
      const isWhole = pool.isWholeHistory(history.commits, Number.POSITIVE_INFINITY);
      setList({ ...EMPTY_LIST, ...history, shown: pageSize, isWhole });
    });
    return () => controller.abort();
  }, [pool, ref, commitId, pageSize, urls, reloads]);

  const { commits: read, shown, isWhole, loading, loadingMore, error } = list;
  const loadMore = useCallback(async () => {
    const current = run.current;
    const [tip] = read;
    if (!pool || !tip || current.isLoadingMore) return;
    const wanted = shown + pageSize;
    if (isWhole || read.length >= wanted) return setList((before) => ({ ...before, shown: wanted }));
    current.isLoadingMore = true;
    setList((before) => ({ ...before, loadingMore: true }));
    // A longer history begins with the shorter one. Each is kept on the device, so they grow fast.
    const maximum = Math.max(wanted, 2 * read.length);
    const longer = await pool
      .getCommitHistory(tip.hash, maximum, current.signal, urls)
      .catch(() => undefined);
    current.isLoadingMore = false;
    if (current.signal.aborted) return;
    const grown = longer &&
      longer.length > read.length && {
        commits: longer,
        shown: wanted,
        isWhole: pool.isWholeHistory(longer, Number.POSITIVE_INFINITY),
      };
    setList((before) => ({ ...before, ...grown, loadingMore: false }));
  }, [pool, read, shown, isWhole, pageSize, urls]);
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const commits = useMemo(() => read.slice(0, shown), [read, shown]);
  const hasMore = !isWhole || read.length > shown;
  return { loading, error, commits, loadingMore, hasMore, loadMore, reload };
}
