import { LoaderCircle, TriangleAlert } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { diffFileAnchorId } from "@/ui/source-text/line-anchors";
import { buildUnifiedDiff, type UnifiedDiff } from "./commit-diff-text";
import type { ChangedFile } from "./files/changed-file-tree";
import { ChangedFilesSidebar } from "./files/changed-files-sidebar";
import { DiffFileList } from "./files/diff-file-list";
import { diffTreeFiles } from "./tree-diff";

type CommitRangeDiffState =
  | { kind: "loading-trees" }
  | { kind: "loading-diff"; changes: readonly ChangedFile[] }
  | { kind: "done"; diff: UnifiedDiff }
  | { kind: "error"; message: string };

const LOADING: CommitRangeDiffState = { kind: "loading-trees" };

interface CommitRangeInput {
  /** The newer one. */
  tipCommitId: string;
  baseCommitId: string;
  pool: GitServerPool;
  /** Further servers that may have the commits, such as that of a pull request's author. */
  fallbackUrls?: readonly string[] | undefined;
}

async function readDiff(
  { tipCommitId, baseCommitId, pool, fallbackUrls }: CommitRangeInput,
  signal: AbortSignal,
  show: (state: CommitRangeDiffState) => void,
): Promise<void> {
  const range = await pool.getCommitRange(tipCommitId, baseCommitId, signal, fallbackUrls);
  if (signal.aborted) return;
  if (!range) {
    const message = "Could not fetch commit data. The git server may not have these commits.";
    return show({ kind: "error", message });
  }
  const changes = diffTreeFiles(range.tipTree, range.baseTree);
  if (changes.length > 0) show({ kind: "loading-diff", changes });
  const key = `${tipCommitId}:${baseCommitId}`;
  const diff = await buildUnifiedDiff(changes, pool, signal, fallbackUrls, key);
  if (!signal.aborted) show({ kind: "done", diff });
}

function useCommitRangeDiff(input: CommitRangeInput) {
  const { tipCommitId, baseCommitId, pool, fallbackUrls } = input;
  const [state, setState] = useState(LOADING);
  const [attempt, setAttempt] = useState(0);
  const servers = fallbackUrls?.join("\n");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the servers count by their addresses
  useEffect(() => {
    const leaving = new AbortController();
    setState(LOADING);
    readDiff({ tipCommitId, baseCommitId, pool, fallbackUrls }, leaving.signal, setState).catch((error) => {
      if (leaving.signal.aborted) return;
      setState({ kind: "error", message: (error instanceof Error && error.message) || "Unknown error" });
    });
    return () => leaving.abort();
  }, [tipCommitId, baseCommitId, pool, servers, attempt]);

  const busy = state.kind === "loading-trees" || state.kind === "loading-diff";
  const recovery = useReadRecovery(pool, {
    subject: `${tipCommitId}:${baseCommitId}`,
    failed: state.kind === "error",
    busy,
    context: "availability",
    refreshRefs: false,
    reload: () => setAttempt((count) => count + 1),
  });
  return { state, busy, recovery };
}

/** What changed between two commits: the tree of changed files, and their diffs beside it. */
export function CommitRangeDiff({
  onFileCountChange,
  onLoadingChange,
  ...range
}: CommitRangeInput & {
  /** Told as soon as the changed files are known. */
  onFileCountChange?: (count: number) => void;
  onLoadingChange?: (loading: boolean) => void;
}) {
  const { state, busy, recovery } = useCommitRangeDiff(range);
  const [chosen, setChosen] = useState<{ path: string }>();
  const choose = useCallback((path: string) => {
    // First the cards above are closed, or the way there would be measured with them.
    flushSync(() => setChosen({ path }));
    document.getElementById(diffFileAnchorId(path))?.scrollIntoView({ behavior: "smooth" });
  }, []);
  const changes =
    state.kind === "loading-diff" ? state.changes : state.kind === "done" ? state.diff.changes : undefined;
  const fileCount = changes?.length;
  useEffect(() => {
    if (fileCount !== undefined) onFileCountChange?.(fileCount);
  }, [fileCount, onFileCountChange]);
  useEffect(() => onLoadingChange?.(busy), [busy, onLoadingChange]);

  if (state.kind === "error") {
    return (
      <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-muted">
        <TriangleAlert className="size-6" aria-hidden />
        <p role="alert">{state.message}</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  if (!changes) return <DiffSkeleton />;
  if (changes.length === 0) {
    return (
      <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        No file changes between these two commits.
      </p>
    );
  }

  return (
    <div className="flex gap-4">
      <ChangedFilesSidebar changes={changes} activeFile={chosen?.path} onSelect={choose} loading={busy} />
      <div className="min-w-0 flex-1">
        <DiffFileList
          diff={state.kind === "done" ? state.diff.text : ""}
          expandedFile={chosen}
          loadingFiles={state.kind === "done" ? undefined : changes}
        />
      </div>
    </div>
  );
}

function DiffSkeleton() {
  return (
    <div className="flex flex-col gap-2">
      <p role="status" className="flex min-h-8 items-center gap-2 text-sm text-muted">
        <LoaderCircle className="size-4 animate-spin" aria-hidden /> Fetching file tree…
      </p>
      {["a", "b", "c", "d"].map((row) => (
        <Skeleton key={row} className="h-11 rounded-lg" />
      ))}
    </div>
  );
}
