/*
 * Shows a finished comparison: a summary with counts, and tabs for the changed files and the
 * commits. The commit counts come with the comparison, but the number of files is known only when
 * the diff has worked it out. The diff reports it through callbacks into state that the page holds
 * with useDiffProgress; from there the count comes back in here as a prop, while the loading part
 * serves the page's heading.
 */
import { GitCompareArrows } from "lucide-react";
import { useCallback, useState } from "react";
import { CommitRangeDiff } from "@/diff/commit-range-diff";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { countedText } from "@/lib/number-text";
import { useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "@/ui/controls/tabs";
import { CommitHistoryList } from "../history/commit-history-list";
import { NoCommitsCard } from "../history/commit-list-states";
import { aheadBehindText } from "./compare-refs";
import type { CompareState } from "./use-compare";

interface DiffProgress {
  /** Undefined until the changed files are known. */
  fileCount: number | undefined;
  /**
   * True from the start: a new pair counts as loading until its diff reports that it is done.
   */
  loading: boolean;
  /**
   * Like onLoadingChange, it stays the same function while the pair does, so an effect that
   * depends on it doesn't run again with each render.
   */
  onFileCountChange: (count: number) => void;
  onLoadingChange: (loading: boolean) => void;
}

/** What the diff tells about itself; forgotten with the pair of commits that it belongs to. */
export function useDiffProgress(pair: string): DiffProgress {
  // The count is stored with its pair and checked while rendering, so nothing has to reset it.
  // After a change from "a...b" to "c...d", the files counted for "a...b" read as undefined in the
  // very first render.
  const [counted, setCounted] = useState<{ pair: string; files: number }>();
  // Holds the pair whose diff is done instead of a flag: a late report about a former pair can't
  // mark the present one as done.
  const [finished, setFinished] = useState<string>();
  return {
    fileCount: counted?.pair === pair ? counted.files : undefined,
    loading: finished !== pair,
    onFileCountChange: useCallback((files) => setCounted({ pair, files }), [pair]),
    onLoadingChange: useCallback((loading) => setFinished(loading ? undefined : pair), [pair]),
  };
}

/** What the head has that the base lacks: its files and its commits. */
export function ComparisonResult({
  base,
  head,
  comparison: { mergeBases, headCommit, commits, ahead, behind },
  pool,
  diff: { fileCount, onFileCountChange, onLoadingChange },
}: {
  base: string;
  head: string;
  /**
   * Only the ready state is accepted, so loading and errors are settled by the caller. It may be
   * the last known comparison while a new one is being read.
   */
  comparison: Extract<CompareState, { kind: "ready" }>;
  pool: GitServerPool;
  diff: DiffProgress;
}) {
  const { basePath } = useRepoContext();
  // The files tab is mounted by force: the diff keeps running and reporting its count while the
  // commits tab is open. Both commit badges show ahead, which may exceed the list: with 250 ahead
  // and 200 listed, a note says that the newest 200 of 250 are shown. The summary names the first
  // merge base, while the diff is given all of them.
  return (
    <>
      <section className="flex flex-wrap items-center gap-x-6 gap-y-2 rounded-lg border bg-surface px-4 py-3">
        <div className="flex min-w-0 grow gap-3">
          <GitCompareArrows aria-hidden className="mt-0.5 size-4 shrink-0 text-muted" />
          <div className="min-w-0">
            <h2 className="font-medium">Comparison ready</h2>
            <p className="text-sm text-muted">{aheadBehindText(base, head, ahead, behind)}</p>
          </div>
        </div>
        <div className="flex flex-wrap gap-2">
          <Badge variant="secondary">{countedText(ahead, "commit")}</Badge>
          <Badge variant="secondary">
            {fileCount === undefined ? "… files" : countedText(fileCount, "file")} changed
          </Badge>
          <Badge variant="secondary">
            base <span className="font-mono">{shortCommitId(mergeBases[0])}</span>
          </Badge>
        </div>
      </section>
      <Tabs defaultValue="files">
        <TabsList>
          <TabsTrigger value="files">
            Files changed {fileCount !== undefined && <TabCount count={fileCount} />}
          </TabsTrigger>
          <TabsTrigger value="commits">
            Commits <TabCount count={ahead} />
          </TabsTrigger>
        </TabsList>
        <TabsContent value="files" forceMount className="pt-4">
          <CommitRangeDiff
            tipCommitId={headCommit.hash}
            bases={mergeBases}
            pool={pool}
            onFileCountChange={onFileCountChange}
            onLoadingChange={onLoadingChange}
          />
        </TabsContent>
        <TabsContent value="commits" className="flex flex-col gap-3 pt-4">
          {ahead > commits.length && (
            <p className="text-sm text-muted">
              Showing the newest {commits.length} of {ahead} commits in this comparison.
            </p>
          )}
          {commits.length > 0 ? (
            <CommitHistoryList commits={commits} basePath={basePath} />
          ) : (
            <NoCommitsCard message="No commits between these refs." />
          )}
        </TabsContent>
      </Tabs>
    </>
  );
}

/**
 * A bare number, since the label of the tab already says what is counted.
 */
function TabCount({ count }: { count: number }) {
  return <Badge variant="secondary">{count}</Badge>;
}
