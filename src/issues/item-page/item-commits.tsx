import { useMemo } from "react";
import { Link } from "react-router";
import { displayCommitsFromSubjects } from "@/code/history/commit-graph-layout";
import { CompactCommitGraphList } from "@/code/history/compact-commit-graph-list";
import { briefCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { countedText } from "@/lib/number-text";
import { OutdatedBadge } from "./outdated-badge";

interface ItemCommit {
  /** The id of the patch where that names no commit. */
  hash: string;
  subject: string;
  href?: string;
  noCommitId?: boolean;
  /** Set where it differs from the other commits of the list. */
  superseded?: boolean;
}

/** The commits that a pull request or patch was opened with. */
export function ItemCommits({
  commits,
  isComplete = true,
  graphCommits,
  continuesAbove,
  collapseMergedCommits,
  mergeSourceNames,
  superseded = false,
  latestHref,
}: {
  commits: readonly ItemCommit[];
  /** False while nobody knows how many more there are. */
  isComplete?: boolean;
  /** As git knows them, if it does: only then merges show as such. */
  graphCommits?: readonly GitCommit[] | undefined;
  continuesAbove?: boolean;
  collapseMergedCommits?: boolean;
  mergeSourceNames?: ReadonlyMap<string, string>;
  /** Later versions have replaced them. */
  superseded?: boolean;
  /** Where the newest version's commits are. */
  latestHref?: string | undefined;
}) {
  const rows = commits.map(({ hash, noCommitId, ...commit }) => ({
    ...commit,
    key: hash,
    hash,
    shortHash: noCommitId ? "[unknown]" : briefCommitId(hash),
    superseded: commit.superseded ?? superseded,
  }));
  const isKnown = graphCommits !== undefined && graphCommits.length > 0;
  const chain = useMemo(() => (isKnown ? [] : displayCommitsFromSubjects(commits)), [isKnown, commits]);
  if (commits.length === 0) return null;
  return (
    <section aria-label="Commits" className="space-y-2">
      <h3 className="flex items-center gap-2 text-sm font-medium">
        {isComplete ? countedText(commits.length, "commit") : "Commits"}
        {superseded && <OutdatedBadge />}
        {superseded && latestHref && (
          <Link to={latestHref} className="touch-target text-xs font-normal text-accent hover:underline">
            view latest
          </Link>
        )}
      </h3>
      <CompactCommitGraphList
        rows={rows}
        graphCommits={isKnown ? graphCommits : chain}
        continuesAbove={continuesAbove}
        continuesBelow={!isKnown}
        collapseMergedCommits={collapseMergedCommits}
        mergeSourceNames={mergeSourceNames}
      />
    </section>
  );
}
