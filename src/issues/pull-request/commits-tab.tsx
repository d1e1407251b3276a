/*
 * Lists the commits of a patch series or pull request. A series is drawn from its newest patches.
 * A pull request needs a tip, a Git server, a known range and a finished read, checked in that
 * order, and whichever is lacking first decides what is shown instead. Of a long list only the
 * newest part is drawn, and a button adds earlier commits.
 */
import { useMemo, useState } from "react";
import { CommitHistoryList } from "@/code/history/commit-history-list";
import { CommitListError, CommitListSkeleton, NoCommitsCard } from "@/code/history/commit-list-states";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { formatCount } from "@/lib/number-text";
import { PatchCommitList } from "@/patches/commits/patch-commit-list";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useMergeSourceBranches } from "@/patches/model/use-merge-source-branches";
import { useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { BaseCommitUnknown, NoGitServers, NoTip } from "./files-tab";
import type { PrCode } from "./use-pr-code";
import { useSeriesOnBranch } from "./use-series-on-branch";

/** So many are drawn at once. */
const PAGE_SIZE = 100;

interface CommitsTabProps {
  pr: PrItem;
  code: PrCode;
  prBasePath: string;
}

/** The commits of a pull request or patch series, in the order in which they were made. */
export function CommitsTab(props: CommitsTabProps) {
  return props.pr.itemType === "patch" ? <SeriesCommits {...props} /> : <PrCommits {...props} />;
}

function SeriesCommits({ pr, code, prBasePath }: CommitsTabProps) {
  return <PatchCommitList {...useSeriesOnBranch(code.newest.series, pr, code)} prBasePath={prBasePath} />;
}

function PrCommits({ pr, code: { target, newest, mergeBase, commits }, prBasePath }: CommitsTabProps) {
  const { git } = useRepoContext();
  const { state, recovery } = commits;
  // Taken out before the returns below, because the hooks that use it have to run in each render,
  // whether the commits are read or not.
  const known = state.status === "read" ? state.value : undefined;
  const [mostListed, setMostListed] = useState(PAGE_SIZE);
  // The list runs oldest first, so the newest are at its end. Of 250 commits the last 100 are
  // listed at first, and 200 after one click. The next click asks for 300, which slice answers
  // with all 250, and the button goes away.
  const listed = useMemo(() => known?.slice(-mostListed) ?? [], [known, mostListed]);
  // Gets all known commits, not just the listed ones, so the names do not depend on how many are
  // shown.
  const mergeSourceNames = useMergeSourceBranches(known, target.targetBranchName);
  if (!pr.tip.commitId) return <NoTip />;
  if (!hasGitServers(git)) return <NoGitServers />;
  if (!newest.range)
    return <BaseCommitUnknown tip={pr.tip.commitId} mergeBase={mergeBase} context=" for this PR" />;
  if (state.status === "reading") return <CommitListSkeleton count={4} />;
  if (state.status === "failed") {
    const message =
      state.reason ?? "Could not fetch the commits. Try again when the Git servers are reachable.";
    return <CommitListError message={message} recovery={recovery} />;
  }
  const count = state.value.length;
  if (count === 0) return <NoCommitsCard message="No commits found for this PR." />;
  return (
    <>
      {count > mostListed && (
        <div className="flex flex-wrap items-center justify-between gap-x-3 gap-y-2 pb-3 text-sm text-muted">
          Showing the newest {formatCount(mostListed)} of {formatCount(count)} commits.
          <Button size="sm" variant="outline" onClick={() => setMostListed(mostListed + PAGE_SIZE)}>
            Show earlier commits
          </Button>
        </div>
      )}
      <CommitHistoryList
        commits={listed}
        basePath={prBasePath}
        direction="oldest-first"
        collapseMergedCommits
        mergeSourceNames={mergeSourceNames}
      />
    </>
  );
}
