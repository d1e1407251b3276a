/*
 * Draws what surrounds a list of refs: the heading with its counts, the choice of source, errors
 * and the box for the rows. A page first gets its refs from useRefList, then hands that result
 * back together with the items to count and the rows as children. From the items the frame asks
 * the pool for their commits and for tags still pending, so rows needn't start these requests.
 * What is read comes back to the page through the pool and the verified refs.
 */
import type { LucideIcon } from "lucide-react";
import { type ReactNode, useDeferredValue, useEffect, useMemo } from "react";
import { CiMarksProvider } from "@/ci/runs/ci-marks";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { countedText } from "@/lib/number-text";
import { useRepoContext } from "@/repo/repo-context";
import { Alert, AlertDescription } from "@/ui/controls/alert";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type GitPage, GitPageFrame } from "../git-page-frame";
import { describeCodeUnavailable } from "../servers/code-unavailable";
import { ExplorerSourceTrigger } from "../servers/explorer-source-chooser";
import { fullRefName } from "./ref-list";
import type { RefWithStatus } from "./ref-verification";
import { ServersOfRefs } from "./servers-with-ref";
import { useRefVerification } from "./use-ref-verification";
import { useShownRef } from "./use-shown-ref";

/** The refs of a page that lists them, as far as they are known. */
export function useRefList(page: GitPage) {
  const { pool, poolState, selectedSource } = page;
  const { status } = useShownRef(pool, poolState);
  const verified = useRefVerification(page);
  // Refs that are known from anywhere outweigh the failure: the error stands only when there is
  // nothing to list.
  const error =
    status === "not-found" && verified.refs.length === 0
      ? describeCodeUnavailable(poolState, verified.refs).message
      : undefined;
  const recovery = useReadRecovery(pool, {
    subject: selectedSource,
    failed: error !== undefined,
    busy: status === "loading" || poolState.loading || poolState.pulling,
    context: "connection",
    // No reading is started by this hook itself, so it has nothing of its own to repeat.
    reload: () => {},
  });
  return { verified, loading: status === "loading", error, recovery };
}

/** Whose rows to draw. Hundreds may change at once: the page answers people in between. */
export function useRowsInTurn<Row>(refs: readonly Row[]): readonly Row[] {
  const drawn = useDeferredValue(refs);
  // The deferred list lags behind and is empty at first. Taking the fresh one then keeps the box
  // from standing without rows while the heading already counts them.
  return drawn.length > 0 ? drawn : refs;
}

/** What the pages of branches and of tags have in common: all but the rows. */
export function RefListPage({
  page,
  list: { verified, loading, error, recovery },
  items,
  title,
  one,
  icon: Icon,
  note,
  children,
}: {
  page: GitPage;
  list: ReturnType<typeof useRefList>;
  items: readonly RefWithStatus[];
  title: "Branches" | "Tags";
  one: "branch" | "tag";
  icon: LucideIcon;
  /** Stands above the rows. */
  note?: ReactNode;
  /** A list item for each ref. */
  children: ReactNode;
}) {
  const { identifier, repo } = useRepoContext();
  // Serves the page title, the description, the labels and the plural of the counts, so "Branches"
  // gives "branches" throughout.
  const many = title.toLowerCase();
  // Keeps its identity while the items do. A new array in each render would start the request
  // below again each time.
  const commitIds = useMemo(() => items.map(({ hash }) => hash), [items]);
  const { pool } = page;
  // People scroll: one request for all rows takes as long as one for a screen of them.
  useEffect(() => {
    // Nobody waits for the answer here. Without a pool nothing is asked, and the effect runs again
    // once there is one.
    void pool?.getCommits(commitIds);
  }, [pool, commitIds]);
  // Each tag that is read changes the list: they are read together, not as people come to them.
  useEffect(() => {
    // A tag that was read is no longer pending, so it drops out when the changed list runs this
    // again. Branches are left out even while pending.
    const pendingTags = items.flatMap((item) => (item.isTag && item.isPending ? fullRefName(item) : []));
    if (pendingTags.length > 0) void pool?.judgeFromNowOn(pendingTags);
  }, [pool, items]);
  // Counts only refs whose status is a mismatch; a ref that is still pending or unchecked doesn't
  // add to it unless it has that status.
  const differing = items.filter(({ status }) => status === "mismatch").length;
  // Items come first: once there are some, they stay in view even while more is loading. The
  // placeholder comes next, and the text about an empty source appears only when loading is over
  // and no error explains the gap.
  return (
    <GitPageFrame
      title={`${title} - ${repo.name || identifier}`}
      description={repo.description || `Browse repository ${many}`}
      context={many}
    >
      {error && (
        <Alert variant="destructive">
          <AlertDescription className="flex flex-col gap-2">
            <span>{error}</span>
            <RetryControls recovery={recovery} />
          </AlertDescription>
        </Alert>
      )}
      <div className="flex min-w-0 flex-wrap items-center gap-2">
        <Icon aria-hidden className="size-5 shrink-0 text-muted" />
        <h1 className="shrink-0 text-lg font-semibold">{title}</h1>
        {items.length > 0 && <Badge variant="secondary">{items.length}</Badge>}
        {differing > 0 && (
          <Badge
            variant="outline"
            className="border-warning text-warning"
            title={`${countedText(differing, one, many)} differ from Nostr state`}
          >
            {differing} differ
          </Badge>
        )}
        <span className="ml-auto flex max-w-full min-w-0">
          <ExplorerSourceTrigger page={page} effectiveSource={verified.effectiveSource} />
        </span>
      </div>
      {items.length > 0 ? (
        <div className="overflow-clip rounded-lg border bg-surface">
          {note && (
            <div className="flex flex-wrap items-center gap-x-3 border-b bg-page px-4 py-2 text-xs text-muted">
              {note}
            </div>
          )}
          <CiMarksProvider of="commits" ids={commitIds}>
            <ul aria-label={title} className="divide-y">
              <ServersOfRefs servers={verified.servers}>{children}</ServersOfRefs>
            </ul>
          </CiMarksProvider>
        </div>
      ) : loading || page.poolState.loading ? (
        <RefListSkeleton label={`Loading ${many}`} />
      ) : (
        !error && (
          <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
            No {many} found on the selected source.
          </p>
        )
      )}
    </GitPageFrame>
  );
}

function RefListSkeleton({ label }: { label: string }) {
  // The label is what screen readers get, as the bars themselves say nothing. Six rows stand in
  // for a list whose length isn't known yet.
  return (
    <div role="status" aria-label={label} className="divide-y rounded-lg border bg-surface">
      {Array.from({ length: 6 }, (_, row) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: placeholders have nothing else to tell them apart
        <div key={row} className="flex flex-col gap-2 px-4 py-3">
          <Skeleton className="h-4 w-48 max-w-2/3" />
          <Skeleton className="ml-6 h-3.5 w-80 max-w-[80%]" />
        </div>
      ))}
    </div>
  );
}
