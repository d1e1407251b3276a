/*
 * Lists the branches of a repository and shows how far each stands from the default branch. All
 * branches are measured together first, and a row whose commit is absent from that result measures
 * itself once it comes near the viewport. Rows report how their comparison went, and the page
 * gathers the failures into one offer to try again. Accepting it raises an attempt number that
 * goes to the joint measurement and to the rows alike.
 */
import { GitBranch } from "lucide-react";
import { memo, useCallback, useDeferredValue, useEffect, useState } from "react";
import type { BranchDivergence } from "@/git/pool/branch-divergences";
import type { ComparedCommit } from "@/git/pool/history-queries";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { comparePath, treeUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useGrowingCount } from "@/ui/use-growing-count";
import { useNearViewport } from "@/ui/use-near-viewport";
import { sourceQuery } from "../explorer-source";
import { type GitPage, useGitPage } from "../git-page-frame";
import { DivergenceBadges } from "./divergence-badges";
import { RefListPage, useRefList, useRowsInTurn } from "./ref-list-page";
import { FULL_REF_ROW_CLASSES, FullRefRow } from "./ref-row";
import type { RefWithStatus } from "./ref-verification";
import { useBranchDivergence, useBranchDivergences, useDefaultBranchHistory } from "./use-branch-divergence";

const ROWS = { first: 40, step: 20 };

/**
 * Taken from the hook, so that the two can't drift apart. The hook may also return nothing, which
 * is no status.
 */
type MeasureStatus = NonNullable<ReturnType<typeof useBranchDivergence>>["status"];

/**
 * The memo spares rows whose props stay the same, so whatever the page hands down should keep its
 * identity between renders, as onMeasure does.
 */
const BranchRow = memo(function BranchRow({
  branch,
  defaultBranch,
  divergence,
  isAlone,
  base,
  attempt,
  onMeasure,
  query,
  pool,
}: {
  branch: RefWithStatus;
  defaultBranch: RefWithStatus | undefined;
  /** As all branches were measured together. */
  divergence: BranchDivergence | undefined;
  /** It wasn't among them, and is measured by itself. */
  isAlone: boolean;
  /**
   * While it is undefined, a row that isn't alone shows no placeholder, since no comparison is to
   * come.
   */
  base: ComparedCommit | undefined;
  attempt: number;
  onMeasure: (name: string, status: MeasureStatus) => void;
  query: string;
  pool: GitPage["pool"];
}) {
  const { basePath } = useRepoContext();
  const { ref, isNear } = useNearViewport<HTMLLIElement>();
  const measured = useBranchDivergence(pool, base, branch, isNear && isAlone, attempt);
  // A joint result counts as read too, so that it clears a failure reported earlier under this
  // branch's name.
  const status = divergence ? "read" : measured?.status;
  const known = divergence ?? (measured?.status === "read" ? measured.value : undefined);
  const isToCome = base !== undefined && !branch.isDefault && !branch.isPending;
  // A lone row waits only while its own reading runs, so a failed one shows an empty place rather
  // than an endless placeholder. Other rows wait until the joint result reaches them, which can be
  // a render late because the page defers it.
  const isAwaited = isAlone ? status === "reading" : isToCome && !known;
  // Reported after the render, as the page's state must not be set while a row is rendering.
  useEffect(() => {
    if (status) onMeasure(branch.name, status);
  }, [onMeasure, branch.name, status]);
  // The order of the two matters: from the default branch to this one leads to the commits ahead,
  // the other way round to those behind.
  const compare = (from: RefWithStatus, to: RefWithStatus) =>
    comparePath(basePath, from.linkName, to.linkName) + query;
  return (
    <li ref={ref} className={`relative hover:bg-raised ${FULL_REF_ROW_CLASSES}`}>
      <FullRefRow
        item={branch}
        pool={pool}
        href={treeUrl(basePath, branch.linkName) + query}
        aside={
          isAwaited ? (
            <Skeleton className="h-4 w-20 max-sm:w-10" />
          ) : (
            known &&
            !branch.isDefault &&
            defaultBranch && (
              <DivergenceBadges
                divergence={known}
                aheadPath={compare(defaultBranch, branch)}
                behindPath={compare(branch, defaultBranch)}
              />
            )
          )
        }
      />
    </li>
  );
});

/** Every branch of the repository, and how it stands to the default branch. */
export function BranchesPage() {
  const page = useGitPage();
  const list = useRefList(page);
  const { branches } = list.verified;
  const defaultBranch = branches.find(({ isDefault }) => isDefault);
  const base = useDefaultBranchHistory(page.pool, defaultBranch);
  // Stands before the joint measurement, which needs its attempt number.
  const comparisons = useComparisons(page, defaultBranch);
  const divergences = useBranchDivergences(page.pool, defaultBranch, branches, comparisons.attempt);
  const rows = useRowsInTurn(branches);
  // Results may come for many rows at once, so drawing them gives way to more urgent updates.
  // Whether a row is alone is judged by the fresh map below, or rows would start measuring what is
  // already known.
  const known = useDeferredValue(divergences.known);
  const drawn = useGrowingCount(branches.length, page.selectedSource, ROWS);
  return (
    <RefListPage
      page={page}
      list={list}
      items={branches}
      title="Branches"
      one="branch"
      icon={GitBranch}
      note={
        defaultBranch && (
          <>
            <p>
              Compared with <span className="font-mono text-ink">{defaultBranch.name}</span>
            </p>
            {comparisons.hasFailed && (
              <>
                <p role="status">Some branches could not be compared.</p>
                <RetryControls recovery={comparisons.recovery} />
              </>
            )}
          </>
        )
      }
    >
      {rows.slice(0, drawn).map((branch) => (
        <BranchRow
          key={branch.name}
          branch={branch}
          defaultBranch={defaultBranch}
          divergence={known?.get(branch.hash)}
          isAlone={!divergences.isReading && !divergences.known?.has(branch.hash)}
          base={base}
          attempt={comparisons.attempt}
          onMeasure={comparisons.onMeasure}
          query={sourceQuery(page.selectedSource)}
          pool={page.pool}
        />
      ))}
    </RefListPage>
  );
}

/**
 * Shared as the first state and never written to: a change goes into a copy.
 */
const NONE: ReadonlyMap<string, MeasureStatus> = new Map();

/** One offer to try again for all rows whose branches could not be compared. */
function useComparisons({ pool, poolState }: GitPage, defaultBranch: RefWithStatus | undefined) {
  const [statuses, setStatuses] = useState(NONE);
  const [attempt, setAttempt] = useState(0);
  const onMeasure = useCallback((name: string, status: MeasureStatus) => {
    // What has failed counts as failed until it was read.
    const isNews = (known: MeasureStatus = "read") => status !== "reading" && status !== known;
    // Returning the same map spares a render. For a branch without an entry, "read" is no news but
    // "failed" is; a later "reading" leaves it failed, and "read" then clears it.
    setStatuses((before) => (isNews(before.get(name)) ? new Map(before).set(name, status) : before));
  }, []);
  const hasFailed = [...statuses.values()].includes("failed");
  const recovery = useReadRecovery(pool, {
    subject: defaultBranch?.hash ?? "",
    failed: hasFailed,
    busy: poolState.loading || poolState.pulling,
    context: "connection",
    refreshRefs: false,
    // The failed statuses stay as they are, so the notice remains until the branches were read.
    reload: () => setAttempt((count) => count + 1),
  });
  return { attempt, onMeasure, hasFailed, recovery };
}
