/*
 * Compares two Git refs that the address names. The page keeps no selection of its own: the route
 * gives both names, and each pick or swap navigates to a new address, which comes back as new
 * props. On every render the names are resolved against the state of the pool, and the resolved
 * refs go to useCompare. What is drawn below the pickers is then a failure, the result or a
 * skeleton. Failures also feed a recovery, whose reload raises an attempt counter and so starts
 * the comparison anew.
 */
import { ArrowLeftRight, GitCompareArrows, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { areRefsKnown } from "@/git/pool/pool-state";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { comparePath } from "@/links/code-path";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { useLastKnown } from "@/ui/use-last-known";
import { type GitPage, GitPageFrame, useGitPage } from "../git-page-frame";
import { CommitListSkeleton } from "../history/commit-list-states";
import { listRefs } from "../refs/ref-list";
import { resolveCompareRef } from "../refs/ref-resolution";
import { ComparisonResult, useDiffProgress } from "./comparison-result";
import { RefPicker } from "./ref-picker";
import { useCompare } from "./use-compare";

/** What a branch, tag or commit has that another one lacks. */
export function ComparePage({ route }: { route: RepoSubPageRoute<"compare"> }) {
  // Either name may be missing from the address. The title then says "Base" or "Head" in its
  // place, and the body explains the form of the address instead of comparing.
  const { compareBaseRef: base, compareHeadRef: head } = route;
  const { repo } = useRepoContext();
  const page = useGitPage();
  const { name } = repo;
  return (
    <GitPageFrame
      title={`${base ?? "Base"}...${head ?? "Head"} - ${name}`}
      description={`Compare Git refs in ${name}`}
      context="comparison"
    >
      {base && head ? <Comparison page={page} base={base} head={head} /> : <RefsMissing />}
    </GitPageFrame>
  );
}

/**
 * Failures have an order here: no refs at all, then a ref that is unknown, then a comparison that
 * failed. A result, which may be the last known one, is drawn only when none of these applies.
 */
function Comparison({ page, base, head }: { page: GitPage; base: string; head: string }) {
  const { basePath } = useRepoContext();
  const navigate = useNavigate();
  const { search } = useLocation();
  const { pool, poolState, selectedSource } = page;
  const { defaultBranch, authoritativeHead, error: poolError, loading, pulling } = poolState;

  // Until the refs are known, a name that doesn't resolve says nothing about whether it exists.
  // The check for an unknown ref and the pickers wait for this.
  const hasRefs = areRefsKnown(poolState);
  const refs = listRefs(poolState);
  // Undefined while the name can't be resolved; useCompare then stays idle instead of failing, and
  // the page decides what to tell.
  const baseRef = resolveCompareRef(base, poolState, authoritativeHead?.commitId);
  const headRef = resolveCompareRef(head, poolState, authoritativeHead?.commitId);
  // Part of the subject that useCompare reads for: raising it compares the same two commits again
  // although neither ref has moved.
  const [attempt, setAttempt] = useState(0);
  const comparison = useCompare(pool, baseRef, headRef, attempt);
  // When one of the refs moves on, people read on until it is known what that changed.
  const ready = useLastKnown(
    comparison.kind === "ready" ? comparison : undefined,
    comparison.kind === "loading",
    [pool, selectedSource, base, head],
  );
  // The first side that doesn't resolve, base before head. With a known "main" as base and an
  // unknown "gone" as head it is "gone".
  const unknownRef = hasRefs && (!baseRef ? base : !headRef ? head : undefined);

  // A final comparison error doesn't count as failed, since another attempt can't change it.
  // Missing refs and pool errors do count, and as long as the pool or the comparison is at work
  // the recovery is told that it is busy.
  const recovery = useReadRecovery(pool, {
    subject: [base, head, selectedSource].join("\n"),
    failed:
      (comparison.kind === "error" && !comparison.isFinal) ||
      poolError !== undefined ||
      unknownRef !== undefined,
    busy: loading || pulling || comparison.kind === "loading",
    context: "availability",
    refreshRefs: !baseRef || !headRef,
    // Counts from the latest value, so that a reload called from an older render still makes a new
    // attempt.
    reload: () => setAttempt((count) => count + 1),
  });

  // The sides whose effective commit is a substitute. An empty array drops a side from the result,
  // as does a missing full name, for which there is no entry to look up. The requested name is
  // kept, so the notice names a ref as the address does.
  const lost = [baseRef, headRef].flatMap((ref) =>
    ref?.fullName && poolState.effectiveRefs.get(ref.fullName)?.isSubstitute ? ref.requested : [],
  );
  // Keyed by commits and not by names: once a branch moves, the file count of its former commit no
  // longer applies, though the address is the same.
  const diff = useDiffProgress(`${baseRef?.commitId}...${headRef?.commitId}`);
  // The diff counts as loading until it reports that it is done, which it never does where none is
  // drawn. Without this check the heading would announce a diff beside a failure.
  const hasFailed = (!hasRefs && poolError) || unknownRef || comparison.kind === "error";
  // Keeps the query string, so that a source chosen there outlasts a change of refs.
  const openPair = (newBase: string, newHead: string) =>
    navigate(comparePath(basePath, newBase, newHead) + search);
  // Shared by both pickers. If the pool failed before any refs were known, the pickers are drawn
  // but stay disabled.
  const picker = { refs, defaultBranch, loading: !hasRefs };

  // An unknown ref is reported only after loading and pulling have ended, since it may still turn
  // up. Until then the chain goes on to the cases below it.
  return (
    <>
      <PageHeading isPreparingDiff={!hasFailed && diff.loading} />
      <div className="flex items-center gap-2 rounded-lg border bg-surface p-3 max-sm:grid max-sm:grid-cols-[minmax(0,1fr)_auto]">
        {!hasRefs && !poolError ? (
          <RefsPlaceholder />
        ) : (
          <>
            <RefPicker {...picker} label="base" value={base} onChange={(value) => openPair(value, head)} />
            <Button
              variant="ghost"
              size="icon"
              aria-label="Swap base and compare refs"
              title="Swap base and compare refs"
              onClick={() => openPair(head, base)}
              className="max-sm:col-start-2 max-sm:row-span-2 max-sm:row-start-1 max-sm:rotate-90"
            >
              <ArrowLeftRight aria-hidden />
            </Button>
            <RefPicker {...picker} label="compare" value={head} onChange={(value) => openPair(base, value)} />
          </>
        )}
      </div>
      {lost.length > 0 && (
        <p role="status" className="text-sm text-warning">
          No git server has the newest signed commit of {lost.join(" or ")}: this compares what most of them
          have.
        </p>
      )}
      {!hasRefs && poolError ? (
        <Failure title="Git sources unavailable" text={poolError} recovery={recovery} />
      ) : unknownRef && !loading && !pulling ? (
        <Failure
          title="Ref not found"
          text={`${unknownRef} is not available from the configured Git sources.`}
          recovery={recovery}
        />
      ) : comparison.kind === "error" ? (
        <Failure
          title="Could not compare these refs"
          text={comparison.message}
          recovery={comparison.isFinal ? undefined : recovery}
        />
      ) : ready && pool ? (
        <ComparisonResult base={base} head={head} comparison={ready} pool={pool} diff={diff} />
      ) : (
        <CompareSkeleton />
      )}
    </>
  );
}

/**
 * The notice is rendered twice and the width decides which one shows: under the instructions'
 * heading on narrow screens, beside it from lg on. The other has no display, so screen readers
 * meet a single status.
 */
function PageHeading({ isPreparingDiff }: { isPreparingDiff: boolean }) {
  return (
    <div className="flex items-end justify-between gap-x-8">
      <div>
        <h1 className="text-lg font-semibold">Comparing changes</h1>
        {/* Where there is no room for both lines, the news takes the place of the instructions: nothing moves. */}
        <p className={`text-sm text-muted ${isPreparingDiff ? "max-lg:hidden" : ""}`}>
          Choose two refs to inspect their commits and file changes.
        </p>
        {isPreparingDiff && <PreparingDiff className="lg:hidden" />}
      </div>
      {isPreparingDiff && <PreparingDiff className="max-lg:hidden" />}
    </div>
  );
}

function PreparingDiff({ className }: { className: string }) {
  return (
    <p role="status" className={`text-sm text-muted ${className}`}>
      Diff generation runs in your browser. If you expect a large diff, it may take a while.
    </p>
  );
}

/**
 * Has a heading of its own, because PageHeading is drawn only once there are two refs to compare.
 */
function RefsMissing() {
  return (
    <>
      <h1 className="text-lg font-semibold">Comparing changes</h1>
      <div className="flex flex-col items-center gap-2 rounded-lg border border-dashed px-4 py-12 text-center">
        <GitCompareArrows aria-hidden className="size-6 text-muted" />
        <p className="font-medium">Choose both refs to compare.</p>
        <p className="text-muted">
          Use a URL in the form <code className="font-mono text-ink">/compare/base...head</code>.
        </p>
      </div>
    </>
  );
}

/**
 * The same three cells as picker, swap button and picker, also in the small-screen grid, so that
 * the bar keeps its shape when the controls arrive.
 */
function RefsPlaceholder() {
  return (
    <>
      <Skeleton className="h-8 w-40 max-md:h-11 max-sm:w-full" />
      <Skeleton className="size-8 max-md:size-11 max-sm:col-start-2 max-sm:row-span-2 max-sm:row-start-1" />
      <Skeleton className="h-8 w-40 max-md:h-11 max-sm:w-full" />
    </>
  );
}

function Failure({
  title,
  text,
  recovery,
}: {
  title: string;
  text: string;
  /**
   * Undefined where another attempt can't help, as after a final comparison error; the retry
   * controls are then left out.
   */
  recovery: RecoveryState | undefined;
}) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border bg-surface px-4 py-12 text-center">
      <TriangleAlert aria-hidden className="size-6 text-muted" />
      <div role="alert">
        <p className="font-medium">{title}</p>
        <p className="text-muted">{text}</p>
      </div>
      {recovery && <RetryControls recovery={recovery} />}
    </div>
  );
}

/**
 * Stands for the idle state too: a ref that isn't resolved yet, while the pool is still loading,
 * leads here.
 */
function CompareSkeleton() {
  return (
    <>
      <div className="flex items-center gap-3 rounded-lg border bg-surface px-4 py-3">
        <Skeleton className="size-4 rounded-full" />
        <div className="space-y-2">
          <Skeleton className="h-4 w-40" />
          <Skeleton className="h-4 w-64" />
        </div>
      </div>
      <CommitListSkeleton count={5} />
    </>
  );
}
