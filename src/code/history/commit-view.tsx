/*
 * Reads one commit through the pool and shows a skeleton, an error with retry controls, or the
 * commit with its parents and diff, as the state of that read tells. The preparation of the diff
 * is started from an effect beside the read, so it doesn't wait for the commit to be shown. The
 * same fallback servers go to the preparation, the read and the diff.
 */
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { CommitRangeDiff } from "@/diff/commit-range-diff";
import type { GitCommit } from "@/git/objects/commit-objects";
import { isAnyReached } from "@/git/pool/clone-url-tracker";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useCommit } from "@/git/pool/use-commit";
import { BackLink } from "@/ui/back-link";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { CommitHash, CommitHeader, ParentLink } from "./commit-header";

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
  // The void drops the call's result, since React would take a returned value for a cleanup
  // function. A caller should keep the identity of its fallback list stable: a new array in each
  // render would run this again each time.
  useEffect(() => void pool.prepareCommitDiff(commitId, fallbackUrls), [pool, commitId, fallbackUrls]);
  const { state, recovery } = useCommit(pool, commitId, { fallbackUrls, context: "availability" });
  // Used when a failed read gives no reason of its own: it tells a commit that reachable servers
  // lack from servers that can't be reached at all.
  const unexplained = isAnyReached(pool.getState().urls.values())
    ? "Commit not found"
    : "No Git server can be reached";
  return (
    <div className="flex min-w-0 flex-col gap-4">
      <BackLink to={backTo} label={backLabel} />
      {state.status === "reading" && <CommitViewSkeleton />}
      {state.status === "failed" && (
        <div className={`${CARD_CLASSES} flex flex-col items-center gap-3 px-4 py-12 text-center text-muted`}>
          <TriangleAlert className="size-6" aria-hidden />
          <p role="alert">Failed to load commit: {state.reason ?? unexplained}</p>
          <RetryControls recovery={recovery} />
        </div>
      )}
      {state.status === "read" && (
        <>
          <CommitHeader commit={state.value}>
            <CommitHash hash={state.value.hash} />
            {state.value.parents.length > 0 && (
              <p className="flex flex-wrap gap-x-2 max-md:py-2">
                Parents:
                {state.value.parents.map((parent) => (
                  <ParentLink key={parent} id={parent} to={commitPath(parent)} />
                ))}
              </p>
            )}
          </CommitHeader>
          {headerExtra}
          <CommitDiff commit={state.value} pool={pool} fallbackUrls={fallbackUrls} />
        </>
      )}
    </div>
  );
}

/**
 * A merge is compared with its first parent alone, so for parents [A, B] the diff shows what the
 * merge changed relative to A.
 */
function CommitDiff({
  commit: { hash, parents },
  pool,
  fallbackUrls,
}: {
  commit: GitCommit;
  pool: GitServerPool;
  fallbackUrls: readonly string[] | undefined;
}) {
  // A root commit has an empty parent list, which leaves this undefined and leads to the note
  // below instead of a diff.
  const [firstParent] = parents;
  if (!firstParent) {
    return (
      <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        This is the initial commit — no parent to diff against.
      </p>
    );
  }
  // The hash as key mounts a new diff for each commit, so that no component state of the former
  // one carries over.
  return (
    <CommitRangeDiff
      key={hash}
      tipCommitId={hash}
      bases={[firstParent]}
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
