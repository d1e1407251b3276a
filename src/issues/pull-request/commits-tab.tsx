import { useMemo } from "react";
import { CommitHistoryList } from "@/code/history/commit-history-list";
import { CommitListError, CommitListSkeleton, NoCommitsCard } from "@/code/history/commit-list-states";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { PatchCommitList } from "@/patches/commits/patch-commit-list";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useMergeSourceBranches } from "@/patches/model/use-merge-source-branches";
import { useRepoContext } from "@/repo/repo-context";
import { BaseCommitUnknown, NoGitServers, NoTip } from "./files-tab";
import type { PrCode } from "./use-pr-code";
import { useSeriesOnBranch } from "./use-series-on-branch";

const MOST_LISTED = 200;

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
  const known = state.status === "read" ? state.value : undefined;
  const listed = useMemo(() => known?.slice(-MOST_LISTED) ?? [], [known]);
  const mergeSourceNames = useMergeSourceBranches(known, target.targetBranchName);
  if (!pr.tip.commitId) return <NoTip />;
  if (!hasGitServers(git)) return <NoGitServers />;
  if (!newest.range) return <BaseCommitUnknown mergeBase={mergeBase} context=" for this PR" />;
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
      {count > MOST_LISTED && (
        <p className="pb-3 text-sm text-muted">
          Showing the newest {MOST_LISTED} of {count.toLocaleString()} commits in this pull request.
        </p>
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
