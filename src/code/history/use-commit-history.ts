import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { isFullCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { useEffectiveInfoRefs } from "@/git/pool/use-effective-info-refs";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { waitForInfoRefs } from "@/git/pool/wait-for-pool";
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
  const infoRefs = useEffectiveInfoRefs(pool);
  if (!ref) return undefined;
  if (infoRefs) return resolveHistoryRef(ref, infoRefs);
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
  const infoRefs = await waitForInfoRefs(pool, signal);
  if (signal.aborted) return;
  if (!infoRefs) return show({ ...EMPTY, error: "Could not reach any clone URL" });
  const start = resolveHistoryRef(ref, infoRefs);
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
  loadingMore: boolean;
  /** Where the next page begins; missing when there is none. */
  next: string | undefined;
}

const EMPTY_LIST: PagedList = { ...EMPTY, loadingMore: false, next: undefined };

export interface PagedCommitHistory extends CommitHistory {
  loadingMore: boolean;
  hasMore: boolean;
  /** Appends the next page. When that fails there still is more, and the next call tries again. */
  loadMore: () => void;
  reload: () => void;
}

function startOfNextPage(
  pool: GitServerPool,
  page: readonly GitCommit[],
  pageSize: number,
): string | undefined {
  const isLast = page.length < pageSize && pool.isWholeHistory(page, pageSize);
  return isLast ? undefined : page.at(-1)?.parents[0];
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
      setList({ ...EMPTY_LIST, ...history, next: startOfNextPage(pool, history.commits, pageSize) });
    });
    return () => controller.abort();
  }, [pool, ref, commitId, pageSize, urls, reloads]);

  const { next, ...shown } = list;
  const loadMore = useCallback(async () => {
    const current = run.current;
    if (!pool || !next || current.isLoadingMore) return;
    current.isLoadingMore = true;
    setList((before) => ({ ...before, loadingMore: true }));
    const page = await pool.getCommitHistory(next, pageSize, current.signal, urls).catch(() => undefined);
    current.isLoadingMore = false;
    if (current.signal.aborted) return;
    setList((before) => {
      if (!page) return { ...before, loadingMore: false };
      // Side branches that were merged between two pages stand in both.
      const listed = new Set(before.commits.map(({ hash }) => hash));
      const commits = [...before.commits, ...page.filter(({ hash }) => !listed.has(hash))];
      return { ...before, commits, loadingMore: false, next: startOfNextPage(pool, page, pageSize) };
    });
  }, [pool, next, pageSize, urls]);
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  return { ...shown, hasMore: next !== undefined, loadMore, reload };
}

/** One commit for a row of a list; nothing while it is unknown or `skip` is set. */
export function useSingleCommit(
  pool: GitServerPool | undefined,
  commitId: string | undefined,
  skip = false,
): GitCommit | undefined {
  const [found, setFound] = useState<GitCommit>();
  useEffect(() => {
    if (!pool || !commitId || skip) return;
    const run = new AbortController();
    pool.getSingleCommit(commitId, run.signal).then(
      (commit) => !run.signal.aborted && setFound(commit),
      () => {}, // an abbreviated id: the row does without the commit
    );
    return () => run.abort();
  }, [pool, commitId, skip]);
  if (!commitId || skip) return undefined;
  return found?.hash === commitId ? found : pool?.cache.peekCommit(commitId);
}
