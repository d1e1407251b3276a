import { Check, Copy, GitCommitHorizontal, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { Link } from "react-router";
import { CommitRangeDiff } from "@/diff/commit-range-diff";
import type { GitCommit, GitIdentity } from "@/git/objects/commit-objects";
import { commitBody, commitTitle } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useCommit } from "@/git/pool/use-commit";
import { formatUnixTime } from "@/lib/time-text";
import { CommitMessageBody } from "@/markdown/commit-message-body";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { useCopyValue } from "@/ui/copy-field";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useRelativeTime } from "@/ui/ticking-time";

const CARD_CLASSES = "rounded-lg border bg-surface";

/** One commit: who made it and why, and what it changed. */
export function CommitView({
  commitId,
  pool,
  commitPath,
  backTo,
  backLabel = "All commits",
  fallbackUrls,
  headerExtra,
}: {
  commitId: string;
  pool: GitServerPool;
  /** Where its parents are shown. */
  commitPath: (id: string) => string;
  backTo: string;
  backLabel?: string;
  /** Further servers that may have the commit. */
  fallbackUrls?: readonly string[];
  /** Stands between the commit and its diff. */
  headerExtra?: ReactNode;
}) {
  useEffect(() => pool.prepareCommitDiff(commitId, fallbackUrls), [pool, commitId, fallbackUrls]);
  const { state, recovery } = useCommit(pool, commitId, { fallbackUrls, context: "availability" });
  return (
    <div className="flex min-w-0 flex-col gap-4">
      <BackLink to={backTo} label={backLabel} />
      {state.status === "reading" && <CommitViewSkeleton />}
      {state.status === "failed" && (
        <div className={`${CARD_CLASSES} flex flex-col items-center gap-3 px-4 py-12 text-muted`}>
          <TriangleAlert className="size-6" aria-hidden />
          <p role="alert">Failed to load commit: {state.reason ?? "Commit not found"}</p>
          <RetryControls recovery={recovery} />
        </div>
      )}
      {state.status === "read" && (
        <>
          <CommitHeader commit={state.value} commitPath={commitPath} />
          {headerExtra}
          <CommitDiff commit={state.value} pool={pool} fallbackUrls={fallbackUrls} />
        </>
      )}
    </div>
  );
}

function CommitHeader({ commit, commitPath }: { commit: GitCommit; commitPath: (id: string) => string }) {
  const { hash, message, author, committer, parents } = commit;
  const body = commitBody(message);
  return (
    <header className={CARD_CLASSES}>
      <div className="flex gap-3 px-4 py-3">
        <GitCommitHorizontal className="mt-1 size-4 shrink-0 text-muted" aria-hidden />
        <div className="min-w-0">
          <h1 className="text-lg font-semibold wrap-anywhere">{commitTitle(message)}</h1>
          {body && <CommitMessageBody body={body} className="mt-2 text-muted" />}
        </div>
      </div>
      <div className="flex flex-wrap gap-x-8 gap-y-2 border-t px-4 py-3 text-sm">
        <Person label="Author" person={author} />
        {committer.name !== author.name && <Person label="Committed by" person={committer} />}
      </div>
      <div className="flex flex-wrap items-center gap-x-6 gap-y-1 border-t px-4 py-1.5 text-sm text-muted">
        <CommitHash hash={hash} />
        {parents.length > 0 && (
          <p className="flex flex-wrap gap-x-2 max-md:py-2">
            Parents:
            {parents.map((parent) => (
              <Link
                key={parent}
                to={commitPath(parent)}
                className="touch-target font-mono text-accent hover:underline"
              >
                {parent.slice(0, 8)}
              </Link>
            ))}
          </p>
        )}
      </div>
    </header>
  );
}

function Person({ label, person: { name, email, timestamp } }: { label: string; person: GitIdentity }) {
  const time = useRelativeTime(timestamp);
  return (
    <div className="min-w-0">
      <p className="text-xs text-muted">{label}</p>
      <p className="flex flex-wrap items-baseline gap-x-2">
        <span className="font-medium">{name}</span>
        <span className="text-muted wrap-anywhere">{email}</span>
        {time && (
          <span className="text-muted" title={formatUnixTime(timestamp, "PPpp") ?? undefined}>
            {time}
          </span>
        )}
      </p>
    </div>
  );
}

function CommitHash({ hash }: { hash: string }) {
  const { copied, copy } = useCopyValue(hash);
  return (
    <span className="flex min-w-0 items-center gap-1">
      <span className="truncate font-mono">{hash}</span>
      <Button
        variant="ghost"
        size="icon"
        aria-label="Copy commit hash"
        title="Copy commit hash"
        onClick={copy}
        className="size-7 text-muted"
      >
        {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
      </Button>
    </span>
  );
}

function CommitDiff({
  commit: { hash, parents },
  pool,
  fallbackUrls,
}: {
  commit: GitCommit;
  pool: GitServerPool;
  fallbackUrls: readonly string[] | undefined;
}) {
  const [firstParent] = parents;
  if (!firstParent) {
    return (
      <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        This is the initial commit — no parent to diff against.
      </p>
    );
  }
  return (
    <CommitRangeDiff
      key={hash}
      tipCommitId={hash}
      baseCommitId={firstParent}
      pool={pool}
      fallbackUrls={fallbackUrls}
    />
  );
}

export function CommitViewSkeleton() {
  return (
    <div className={CARD_CLASSES} role="status" aria-label="Loading commit">
      <div className="flex gap-3 px-4 py-3.5">
        <Skeleton className="mt-0.5 size-4 shrink-0" />
        <Skeleton className="h-5 w-96 max-w-2/3" />
      </div>
      <div className="space-y-1.5 border-t px-4 py-3">
        <Skeleton className="h-3 w-12" />
        <Skeleton className="h-4 w-72 max-w-full" />
      </div>
      <div className="border-t px-4 py-3">
        <Skeleton className="h-4 w-80 max-w-full" />
      </div>
    </div>
  );
}
