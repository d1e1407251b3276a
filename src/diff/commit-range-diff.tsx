import { TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitRead } from "@/git/pool/use-git-read";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type CommitDiff, type CommitRange, finishedCommitDiff, readCommitDiff } from "./commit-diff";
import { ChangedFilesDiff, DiffSkeleton } from "./files/changed-files-diff";
import { SavedCommentsOnOtherFiles } from "./inline-comments/saved-comments";

/** So long the last diff stays while the next one is made: a server that keeps some of it back must not hide the rest. */
const LAST_STAYS_MS = 1_000;

/** The diff as far as it is known, and the offer to read it again when that failed. */
function useCommitDiff(range: CommitRange, pool: GitServerPool) {
  const key = [range.tipCommitId, range.bases, ...(range.fallbackUrls ?? [])].join("\n");
  const [progress, setProgress] = useState<{ key: string; diff: CommitDiff }>();
  const { state, recovery } = useGitRead(pool, key, {
    peek: () => {
      const diff = finishedCommitDiff(range, pool);
      return diff && { key, diff };
    },
    read: async (_, signal) => {
      const diff = await readCommitDiff(range, pool, signal, (diff) => setProgress({ key, diff }));
      return diff && { key, diff };
    },
    context: "availability",
    place: "here",
  });
  const isLast = state.status === "read" && state.value.key !== key;
  const [overdue, setOverdue] = useState<string>();
  useEffect(() => {
    if (!isLast) return;
    const timer = setTimeout(() => setOverdue(key), LAST_STAYS_MS);
    return () => clearTimeout(timer);
  }, [isLast, key]);
  const isShown = state.status === "read" && !(isLast && overdue === key);
  const known = progress?.key === key ? progress.diff : undefined;
  return {
    failure: state.status === "failed" ? state : undefined,
    busy: state.status !== "failed" && !isShown,
    recovery,
    diff: isShown ? state.value.diff : known,
  };
}

/**
 * What changed between two commits: the tree of changed files, and their diffs beside it. When one of them gives way to
 * its successor, the last diff stays for the moment that the next takes; for any other commits give it another key.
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
  const { failure, busy, recovery, diff } = useCommitDiff(range, pool);
  const fileCount = diff?.changes.length;
  useEffect(() => {
    if (fileCount !== undefined) onFileCountChange?.(fileCount);
  }, [fileCount, onFileCountChange]);
  useEffect(() => onLoadingChange?.(busy), [busy, onLoadingChange]);

  if (failure) {
    return (
      <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        <TriangleAlert className="size-6" aria-hidden />
        <p role="alert">
          {failure.reason ?? "Could not fetch commit data. The git server may not have these commits."}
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
