/*
 * Draws a small commit graph with the oldest of its rows on top. Commits come in oldest first, are
 * folded into merges if wanted, cut to the newest ones and then laid out. Display rows are joined
 * to the graph by hash only after that, so the lanes take account of commits that have no row.
 * Folded commits appear in a group above their merge, and which groups are open is kept here by
 * the merge's hash.
 */
import { Fragment, useMemo } from "react";
import type { GitCommit } from "@/git/objects/commit-objects";
import { countedText } from "@/lib/number-text";
import { COMPACT_COMMIT_ROW_HEIGHT, findMergedInGroups, layoutCommitGraph } from "./commit-graph-layout";
import { CommitGraphRow, graphColumnStyle } from "./commit-graph-row";
import { type CommitDisplayRow, CompactMergedInGroup, useExpandedMerges } from "./merged-in-group";
import { useDrawnRows } from "./use-drawn-rows";

/** Whoever wants to see more opens the full list. */
const MOST_ROWS = 100;

/**
 * The small list within cards: the newest commits, beginning with the oldest of them. Commits without a row still shape
 * the graph.
 */
export function CompactCommitGraphList({
  rows,
  graphCommits,
  continuesAbove,
  continuesBelow,
  collapseMergedCommits = false,
  mergeSourceNames,
}: {
  rows: readonly CommitDisplayRow[];
  /** Oldest first. */
  graphCommits: readonly GitCommit[];
  /** There are newer commits than these. */
  continuesAbove?: boolean;
  /** There are older commits than these. */
  continuesBelow?: boolean;
  /** Fold what merges brought in from other branches. */
  collapseMergedCommits?: boolean;
  /** Where merges took their commits from, by hash. */
  mergeSourceNames?: ReadonlyMap<string, string>;
}) {
  const merged = useMemo(
    () => (collapseMergedCommits ? findMergedInGroups(graphCommits) : undefined),
    [graphCommits, collapseMergedCommits],
  );
  // Without folding, every commit takes part in the layout; with it, just the spine does, and the
  // groups are looked up by merge further down.
  const commits = merged?.spine ?? graphCommits;
  // The input is oldest first, so a negative slice keeps the newest: of 130 commits, the last 100
  // are laid out.
  const graph = useMemo(
    () => layoutCommitGraph(commits.slice(-MOST_ROWS), { continuesAbove, continuesBelow }),
    [commits, continuesAbove, continuesBelow],
  );
  const rowsByHash = useMemo(() => new Map(rows.map((row) => [row.hash, row])), [rows]);
  const { expanded, toggle } = useExpandedMerges();
  // In that example the list opens with "30 earlier commits". With folding on, this counts the
  // spine, not the commits within groups.
  const earlierCount = commits.length - graph.rows.length;
  const { drawn, style } = useDrawnRows(graph.rows.length, COMPACT_COMMIT_ROW_HEIGHT);
  return (
    <ol
      aria-label="Commits"
      style={{
        ...graphColumnStyle(graph.laneCount),
        ...style,
      }}
      className="overflow-hidden rounded-md border"
    >
      {earlierCount > 0 && (
        <li className="border-b px-2 py-1 text-sm text-muted">
          {countedText(earlierCount, "earlier commit")}
        </li>
      )}
      {graph.rows
        .toReversed()
        .slice(0, drawn)
        .map((graphRow) => {
          const { hash } = graphRow.commit;
          const row = rowsByHash.get(hash);
          // The row was counted among the drawn ones all the same, so fewer items than that number
          // can appear.
          if (!row) return null;
          // Groups are turned round to match the list. Members without a display row drop out, and
          // if none is left, no header is shown.
          const members = merged?.groups
            .get(hash)
            ?.toReversed()
            .flatMap((commit) => rowsByHash.get(commit.hash) ?? []);
          return (
            <Fragment key={row.key}>
              {members && members.length > 0 && (
                <li>
                  <CompactMergedInGroup
                    merge={graphRow}
                    rows={members}
                    sourceName={mergeSourceNames?.get(hash)}
                    isOpen={expanded.has(hash)}
                    onToggle={toggle}
                  />
                </li>
              )}
              <li>
                <CommitGraphRow
                  graphRow={graphRow}
                  flip
                  compact
                  subject={row.subject}
                  href={row.href}
                  shortHash={row.shortHash}
                  superseded={row.superseded}
                />
              </li>
            </Fragment>
          );
        })}
    </ol>
  );
}
