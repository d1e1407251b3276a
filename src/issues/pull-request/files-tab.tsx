/*
 * Shows the changes of one chosen version, and supplies the notices that the commit views beside
 * it use as well. Both kinds of item share one comments provider; inside it a series is drawn from
 * its patches, while a pull request is shown as the diff of a commit range read from the Git
 * servers. Whatever that diff still lacks is told by a notice in its place.
 */
import { LoaderCircle, TriangleAlert } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { Link } from "react-router";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { CommitRangeDiff } from "@/diff/commit-range-diff";
import { DiffCommentsProvider } from "@/diff/inline-comments/diff-comments-provider";
import { tagValue } from "@/events/tag-values";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { commitsUrl } from "@/links/code-path";
import { PatchSetDiffView } from "@/patches/commits/patch-set-diff-view";
import type { PrItem } from "@/patches/model/pull-request-model";
import { type MergeBase, whyStartIsUnknown } from "@/patches/model/use-merge-base";
import { useRepoContext } from "@/repo/repo-context";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useNewNames } from "./use-new-names";
import type { PrCode, PrVersion } from "./use-pr-code";
import { useSeriesOnBranch } from "./use-series-on-branch";

interface FilesTabProps {
  pr: PrItem;
  code: PrCode;
  version: PrVersion;
  thread: CommentThreadContextValue;
  prBasePath: string;
}

/** What a version of a pull request or patch series changes, file by file. */
export function FilesTab(props: FilesTabProps) {
  const { pr, version, thread } = props;
  const isSeries = pr.itemType === "patch";
  const { event, revisions } = pr;
  // Joined into one string because strings compare by value: the memo below then gives the same
  // list for as long as no tip changes, even if pr is a new object.
  const tips = [tagValue(event, "c"), ...revisions.map(({ tipCommitId }) => tipCommitId)].join();
  const commitIds = useMemo(() => tips.split(","), [tips]); // not a new list with each answer
  const newNames = useNewNames(pr.comments, version, commitIds);
  return (
    <DiffCommentsProvider
      thread={thread}
      comments={pr.comments}
      commitId={isSeries ? version.series.at(-1)?.commitId : version.id}
      earlierCommitIds={commitIds}
      newNames={newNames}
    >
      {isSeries ? <SeriesFiles {...props} /> : <PrFiles {...props} />}
    </DiffCommentsProvider>
  );
}

function SeriesFiles({ pr, code, version, prBasePath }: FilesTabProps) {
  // Takes the version that was chosen, whereas the commits tab takes the newest.
  return <PatchSetDiffView {...useSeriesOnBranch(version.series, pr, code)} prBasePath={prBasePath} />;
}

function PrFiles({ pr, code: { mergeBase }, version: { range } }: FilesTabProps) {
  const { git } = useRepoContext();
  const { pool } = git;
  if (!pr.tip.commitId) return <NoTip />;
  if (!hasGitServers(git)) return <NoGitServers />;
  if (!range) return <BaseCommitUnknown tip={pr.tip.commitId} mergeBase={mergeBase} />;
  // The range is known and there are servers, only the pool is not there yet, so this is a wait
  // and not a failure.
  if (!pool) return <TabNotice isBusy>Connecting to git server...</TabNotice>;
  return <CommitRangeDiff pool={pool} {...range} />;
}

export function NoTip() {
  return <TabNotice>This item does not include a tip commit ID.</TabNotice>;
}

export function NoGitServers() {
  return <TabNotice>This repository has no git server that its commits could be read from.</TabNotice>;
}

/** In place of what can't be told without the commit that a pull request was branched off from. */
export function BaseCommitUnknown({
  tip,
  mergeBase,
  context = "",
}: {
  tip: string;
  mergeBase: MergeBase;
  /**
   * Has to begin with a blank, as it follows the word "commit" directly: " for this PR" gives "the
   * base commit for this PR."
   */
  context?: string;
}) {
  const { computing, recovery, start } = mergeBase;
  const { basePath } = useRepoContext();
  // Comes first, so that no outcome is told while the base is still being worked out.
  if (computing) return <TabNotice isBusy>Determining base commit...</TabNotice>;
  if (start.status === "read" && start.value.status === "merged") {
    return (
      <TabNotice>
        <p>
          These commits are on the branch by now, and nothing says where they began.{" "}
          <Link to={commitsUrl(basePath, tip)} className="text-accent hover:underline">
            See the history up to the last one
          </Link>
        </p>
      </TabNotice>
    );
  }
  // A retry is offered only if the reading failed and there is a recovery; otherwise the reason
  // stands alone.
  return (
    <TabNotice isFailure>
      <p>
        Could not determine the base commit{context}. {whyStartIsUnknown(mergeBase)}
      </p>
      {start.status === "failed" && recovery && <RetryControls recovery={recovery} />}
    </TabNotice>
  );
}

/**
 * A failure takes the role alert, which screen readers announce at once; anything else takes
 * status, which waits its turn. The two flags do not exclude each other: with both set, both icons
 * are drawn and the role is alert.
 */
export function TabNotice({
  isBusy = false,
  isFailure = false,
  children,
}: {
  isBusy?: boolean;
  isFailure?: boolean;
  children: ReactNode;
}) {
  return (
    <div
      role={isFailure ? "alert" : "status"}
      className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center text-muted"
    >
      {isBusy && <LoaderCircle className="size-5 animate-spin" aria-hidden />}
      {isFailure && <TriangleAlert className="size-6" aria-hidden />}
      {children}
    </div>
  );
}
