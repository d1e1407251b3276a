/*
 * Folds the commits that a merge brought in under a header which opens and closes them. The hook
 * keeps the hashes of the open merges, and a click on a header passes its merge's hash to the
 * toggle. The two group components share that header and draw the merge's lane beside each commit,
 * so the graph's line runs on through the group. They differ in what they take: the small one gets
 * finished display rows, the full one gets commits and builds titles and links itself.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useCallback, useState } from "react";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTitle, firstMessageLine, mergedBranchFromSubject } from "@/git/objects/commit-text";
import { countedText } from "@/lib/number-text";
import { commitUrl } from "@/links/code-path";
import { mergeClassNames } from "@/ui/class-names";
import { nameText } from "@/ui/name";
import { rem } from "@/ui/rem";
import { COMPACT_COMMIT_ROW_HEIGHT, type GraphRow } from "./commit-graph-layout";
import { CommitGraphRow, LaneSegment, SUPERSEDED_CLASSES } from "./commit-graph-row";
import { CommitTime } from "./commit-history-row";

/** A commit as small lists show it. */
export interface CommitDisplayRow {
  /** Unique within the list. */
  key: string;
  /** Ties the row to the graph. */
  hash: string;
  shortHash: string;
  subject: string;
  href?: string;
  /** A later version of the same work has replaced it. */
  superseded: boolean;
}

/** Which merges show what they brought in, by hash. */
export function useExpandedMerges() {
  // Groups start closed. The state belongs to the component that calls the hook and is lost when
  // that unmounts.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set<string>());
  // Needs no dependencies because it works from the state handed to the updater, so its identity
  // stays the same across renders.
  const toggle = useCallback((merge: string) => {
    setExpanded((before) => {
      // React compares state by identity, so a changed set must be a new one; adding to the old
      // set would not lead to a render.
      const after = new Set(before);
      // Deleting returns true if the hash was there, so one line covers both ways: with {a},
      // toggling a gives {}, while toggling b finds nothing to delete and gives {a, b}.
      if (!after.delete(merge)) after.add(merge);
      return after;
    });
  }, []);
  return { expanded, toggle };
}

/**
 * Both kinds of group take these and pass them on to the header unchanged.
 */
interface MergedInGroupProps {
  /** The row of the merge that brought the commits in. */
  merge: GraphRow;
  /** Where they come from; else the merge's own message tells it. */
  sourceName: string | undefined;
  isOpen: boolean;
  /**
   * Called with the full hash of the merge commit, the same value that the set of open merges
   * holds.
   */
  onToggle: (merge: string) => void;
}

/**
 * The name read from the first line of the merge's message is a default, so it applies only when
 * the caller passes undefined. If that line yields no name either, the text says "another branch".
 */
function GroupHeader({
  merge,
  sourceName = mergedBranchFromSubject(firstMessageLine(merge.commit.message)),
  isOpen,
  onToggle,
  count,
  className,
  superseded = false,
}: MergedInGroupProps & { count: number; className: string; superseded?: boolean }) {
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      title="History merged in from another branch — not authored on this branch"
      onClick={() => onToggle(merge.commit.hash)}
      className={mergeClassNames(
        "flex w-full items-center gap-2 text-left text-muted hover:bg-raised hover:text-ink focus-visible:-outline-offset-2 active:bg-pressed",
        className,
      )}
    >
      <LaneSegment lane={merge.lane} color={merge.color} />
      <Chevron className="size-3.5 shrink-0" aria-hidden />
      <span className={mergeClassNames("truncate", superseded && SUPERSEDED_CLASSES)}>
        {countedText(count, "commit")} merged in from{" "}
        {sourceName ? <span className="font-mono text-xs">{nameText(sourceName)}</span> : "another branch"}
      </span>
    </button>
  );
}

/** Stands above its merge in small lists, which begin with the oldest commit. */
export function CompactMergedInGroup({
  rows,
  ...group
}: MergedInGroupProps & {
  /** Oldest first. */
  rows: readonly CommitDisplayRow[];
}) {
  // The header is styled as superseded only when every row is. That test is also true of an empty
  // list, so callers should leave out a group without rows, as the compact graph list does.
  const { merge, isOpen } = group;
  return (
    <>
      {isOpen &&
        rows.map(({ key, shortHash, subject, href, superseded }) => (
          <div
            key={key}
            style={{ height: rem(COMPACT_COMMIT_ROW_HEIGHT) }}
            className="flex items-center pl-2"
          >
            <LaneSegment lane={merge.lane} color={merge.color} />
            <div className="min-w-0 flex-1 pl-3">
              <CommitGraphRow
                compact
                subject={subject}
                href={href}
                shortHash={shortHash}
                superseded={superseded}
              />
            </div>
          </div>
        ))}
      <GroupHeader
        {...group}
        count={rows.length}
        className="h-6.5 px-2 text-sm"
        superseded={rows.every(({ superseded }) => superseded)}
      />
    </>
  );
}

/** Stands beside its merge in full lists, on the side of the older commits. */
export function FullMergedInGroup({
  commits,
  basePath,
  oldestFirst,
  ...group
}: MergedInGroupProps & {
  /** Newest first. */
  commits: readonly GitCommit[];
  basePath: string;
  /**
   * Turns the commits round and also moves the header to their other end.
   */
  oldestFirst: boolean;
}) {
  const { merge, isOpen } = group;
  // Made once and placed by direction, so that it stays next to its merge: above the commits when
  // the newest come first, below them when the oldest do.
  const header = <GroupHeader {...group} count={commits.length} className="h-9 px-3 text-sm max-md:h-11" />;
  return (
    <>
      {!oldestFirst && header}
      {isOpen &&
        (oldestFirst ? commits.toReversed() : commits).map((commit) => (
          <div
            key={commit.hash}
            className="flex h-7 items-center gap-2 px-3 text-sm hover:bg-raised max-md:h-11 md:pr-12"
          >
            <LaneSegment lane={merge.lane} color={merge.color} />
            <a
              href={commitUrl(basePath, commit.hash)}
              dir="auto"
              title={commit.message.trim()}
              className="min-w-0 flex-1 truncate rounded-sm pl-5.5 text-left hover:text-accent hover:underline focus-visible:-outline-offset-2 max-md:leading-11"
            >
              {nameText(commitTitle(commit.message))}
            </a>
            <CommitTime commit={commit} />
            <a
              href={commitUrl(basePath, commit.hash)}
              className="shrink-0 rounded-sm font-mono text-xs text-muted hover:text-accent hover:underline max-md:hidden"
            >
              {shortCommitId(commit.hash)}
            </a>
          </div>
        ))}
      {oldestFirst && header}
    </>
  );
}
