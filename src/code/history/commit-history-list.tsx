import { Fragment, useMemo } from "react";
import type { GitCommit } from "@/git/objects/commit-objects";
import { slicesOf } from "@/lib/slices";
import { useIsMobile } from "@/ui/mobile-layout";
import { rem } from "@/ui/rem";
import { useLinkClicks } from "@/ui/use-link-clicks";
import type { RefListItem } from "../refs/ref-list";
import {
  COMMIT_ROW_HEIGHT,
  findMergedInGroups,
  type GraphRow,
  layoutCommitGraph,
} from "./commit-graph-layout";
import { graphColumnStyle } from "./commit-graph-row";
import { CommitHistoryRow } from "./commit-history-row";
import { FullMergedInGroup, useExpandedMerges } from "./merged-in-group";
import { useDrawnRows } from "./use-drawn-rows";

/** The browser leaves out parts that are out of view. To look after each row would take it longer than to draw them. */
const ROWS_IN_PART = 50;

/** Two lines, and large enough for a finger. */
const PHONE_ROW_HEIGHT = 48;

/** Commits with their graph. */
export function CommitHistoryList({
  commits,
  basePath,
  direction = "newest-first",
  collapseMergedCommits = false,
  mergeSourceNames,
  refLabels,
}: {
  commits: readonly GitCommit[];
  /** Of the repository. */
  basePath: string;
  direction?: "newest-first" | "oldest-first";
  /** Fold what merges brought in from other branches. */
  collapseMergedCommits?: boolean;
  /** Where merges took their commits from, by hash. */
  mergeSourceNames?: ReadonlyMap<string, string>;
  /** What points at a commit: the same object for as long as that is so. */
  refLabels?: (commitId: string) => readonly RefListItem[] | undefined;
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
  const { drawn, style } = useDrawnRows(rows.length, height);

  function draw(row: GraphRow) {
    const { hash } = row.commit;
    const item = (
      <CommitHistoryRow
        key={hash}
        commit={row.commit}
        basePath={basePath}
        graphRow={row}
        graphFlip={oldestFirst}
        height={height}
        refLabels={refLabels?.(hash)}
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
  }

  const parts = slicesOf((oldestFirst ? rows.toReversed() : rows).slice(0, drawn), ROWS_IN_PART);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: links turn keys into clicks
    // biome-ignore lint/a11y/noStaticElementInteractions: it is the links that are pressed
    <div
      style={{ ...graphColumnStyle(laneCount), ...style }}
      className="overflow-hidden rounded-lg border bg-surface"
      onClick={openLink}
    >
      {parts.map((part, position) => (
        <ol
          // biome-ignore lint/suspicious/noArrayIndexKey: a part is a place in the list
          key={position}
          aria-label="Commits"
          style={{ containIntrinsicHeight: `auto ${rem(part.length * height)}` }}
          className="[content-visibility:auto]"
        >
          {part.map(draw)}
        </ol>
      ))}
    </div>
  );
}
