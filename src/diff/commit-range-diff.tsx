import { TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitRead } from "@/git/pool/use-git-read";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type CommitDiff, type CommitRange, finishedCommitDiff, readCommitDiff } from "./commit-diff";
import { ChangedFilesDiff, DiffSkeleton } from "./files/changed-files-diff";
import { SavedCommentsOnOtherFiles } from "./inline-comments/saved-comments";

/** The diff as far as it is known, and the offer to read it again when that failed. */
function useCommitDiff(range: CommitRange, pool: GitServerPool) {
  const key = [range.tipCommitId, range.bases, ...(range.fallbackUrls ?? [])].join("\n");
  const [progress, setProgress] = useState<{ key: string; diff: CommitDiff }>();
  const { state, recovery } = useGitRead(pool, key, {
    peek: () => finishedCommitDiff(range, pool),
    read: (_, signal) => readCommitDiff(range, pool, signal, (diff) => setProgress({ key, diff })),
    context: "availability",
    place: "here",
  });
  const known = progress?.key === key ? progress.diff : undefined;
  return { state, recovery, diff: state.status === "read" ? state.value : known };
}

/**
 * What changed between two commits: the tree of changed files, and their diffs beside it. When one of them gives way to
 * its successor, the last diff stays until the next is made; for any other commits give it another key.
 */
export function CommitRangeDiff({
  pool,
  onFileCountChange,
  onLoadingChange,
  ...range
}: CommitRange & {
  pool: GitServerPool;
  /** Told as soon as the changed files are known. */
  onFileCountChange?: (count: number) => void;
  onLoadingChange?: (loading: boolean) => void;
}) {
  const { state, recovery, diff } = useCommitDiff(range, pool);
  const busy = state.status === "reading";
  const fileCount = diff?.changes.length;
  useEffect(() => {
    if (fileCount !== undefined) onFileCountChange?.(fileCount);
  }, [fileCount, onFileCountChange]);
  useEffect(() => onLoadingChange?.(busy), [busy, onLoadingChange]);

  if (state.status === "failed") {
    return (
      <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-muted">
        <TriangleAlert className="size-6" aria-hidden />
        <p role="alert">
          {state.reason ?? "Could not fetch commit data. The git server may not have these commits."}
        </p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  if (!diff) return <DiffSkeleton>Fetching file tree…</DiffSkeleton>;
  if (fileCount === 0) {
    return (
      <div className="flex flex-col gap-2">
        <SavedCommentsOnOtherFiles shownPaths={[]} />
        <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
          No file changes between these two commits.
        </p>
      </div>
    );
  }

  return <ChangedFilesDiff diff={diff} busy={busy} />;
}
