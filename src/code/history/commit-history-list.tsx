import { LoaderCircle } from "lucide-react";
import { Fragment, useEffect, useMemo, useRef } from "react";
import type { GitCommit } from "@/git/objects/commit-objects";
import { useIsMobile } from "@/ui/mobile-layout";
import { useLinkClicks } from "@/ui/use-link-clicks";
import type { RefListItem } from "../refs/ref-list";
import { COMMIT_ROW_HEIGHT, findMergedInGroups, layoutCommitGraph } from "./commit-graph-layout";
import { graphColumnStyle } from "./commit-graph-row";
import { CommitHistoryRow } from "./commit-history-row";
import { FullMergedInGroup, useExpandedMerges } from "./merged-in-group";

/** Two lines, and large enough for a finger. */
const PHONE_ROW_HEIGHT = 48;
const PAUSE_AFTER_FAILURE_MS = 5_000;

/** Commits with their graph. More are asked for as the end comes into view. */
export function CommitHistoryList({
  commits,
  basePath,
  direction = "newest-first",
  collapseMergedCommits = false,
  mergeSourceNames,
  refLabels,
  hasMore = false,
  loadingMore = false,
  onLoadMore,
}: {
  commits: readonly GitCommit[];
  /** Of the repository. */
  basePath: string;
  direction?: "newest-first" | "oldest-first";
  /** Fold what merges brought in from other branches. */
  collapseMergedCommits?: boolean;
  /** Where merges took their commits from, by hash. */
  mergeSourceNames?: ReadonlyMap<string, string>;
  /** What points at each commit, by hash. */
  refLabels?: ReadonlyMap<string, readonly RefListItem[]>;
  hasMore?: boolean;
  loadingMore?: boolean;
  /** A new function for each page: when the same one has to be called again, the page has failed. */
  onLoadMore?: () => void;
}) {
  const merged = useMemo(
    () => (collapseMergedCommits ? findMergedInGroups(commits) : undefined),
    [commits, collapseMergedCommits],
  );
  const { rows, laneCount } = useMemo(() => layoutCommitGraph(merged?.spine ?? commits), [merged, commits]);
  const { expanded, toggle } = useExpandedMerges();
  const openLink = useLinkClicks();
  const height = useIsMobile() ? PHONE_ROW_HEIGHT : COMMIT_ROW_HEIGHT;
  const oldestFirst = direction === "oldest-first";
  return (
    <div>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: links turn keys into clicks */}
      <ol
        aria-label="Commits"
        style={graphColumnStyle(laneCount)}
        className="overflow-hidden rounded-lg border bg-surface"
        onClick={openLink}
      >
        {(oldestFirst ? rows.toReversed() : rows).map((row) => {
          const { hash } = row.commit;
          const item = (
            <CommitHistoryRow
              key={hash}
              commit={row.commit}
              basePath={basePath}
              graphRow={row}
              graphFlip={oldestFirst}
              height={height}
              refLabels={refLabels?.get(hash)}
            />
          );
          const members = merged?.groups.get(hash);
          if (!members) return item;
          const group = (
            <li>
              <FullMergedInGroup
                merge={row}
                commits={members}
                basePath={basePath}
                oldestFirst={oldestFirst}
                sourceName={mergeSourceNames?.get(hash)}
                isOpen={expanded.has(hash)}
                onToggle={toggle}
              />
            </li>
          );
          return (
            <Fragment key={hash}>
              {oldestFirst && group}
              {item}
              {!oldestFirst && group}
            </Fragment>
          );
        })}
      </ol>
      {hasMore && onLoadMore && <EndOfPage loading={loadingMore} onReached={onLoadMore} />}
    </div>
  );
}

function EndOfPage({ loading, onReached }: { loading: boolean; onReached: () => void }) {
  const end = useRef<HTMLDivElement>(null);
  const lastCalled = useRef<() => void>(undefined);
  useEffect(() => {
    if (loading) return;
    let pause: ReturnType<typeof setTimeout>;
    const watchAfter = (ms: number) => {
      pause = setTimeout(() => end.current && observer.observe(end.current), ms);
    };
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return;
        observer.disconnect();
        lastCalled.current = onReached;
        // Ends with this effect, unless the page fails so fast that nothing is drawn anew.
        watchAfter(PAUSE_AFTER_FAILURE_MS);
        onReached();
      },
      { rootMargin: "200px" },
    );
    watchAfter(lastCalled.current === onReached ? PAUSE_AFTER_FAILURE_MS : 0);
    return () => {
      clearTimeout(pause);
      observer.disconnect();
    };
  }, [loading, onReached]);
  return (
    <div ref={end} role="status" className="flex h-12 items-center justify-center gap-2 text-sm text-muted">
      {loading && (
        <>
          <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading more commits…
        </>
      )}
    </div>
  );
}
