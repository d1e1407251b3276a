/*
 * Shows a single commit of a pull request or patch series. For a series it is looked up among the
 * patches of the revisions, and one that is not found may still arrive, so failure is told only
 * after a wait. For a pull request it is read through the pool of Git servers, with a notice if
 * the latest revision no longer has it. Either way the view sits in a provider that ties inline
 * comments to the commit.
 */
import { useMemo } from "react";
import { CommitView, CommitViewSkeleton } from "@/code/history/commit-view";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { DiffCommentsProvider } from "@/diff/inline-comments/diff-comments-provider";
import type { PatchEvent } from "@/events/items/patch-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { commitUrl } from "@/links/code-path";
import { OutdatedNotice } from "@/patches/commits/outdated-notice";
import { PatchCommitView } from "@/patches/commits/patch-commit-view";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import { useIsLate } from "@/ui/use-is-late";
import { NoGitServers, TabNotice } from "./files-tab";
import { useLatestCommitIds } from "./use-latest-commit-ids";
import { type PrCode, seriesOf } from "./use-pr-code";
import { useSeriesOnBranch } from "./use-series-on-branch";

interface CommitSubPageProps {
  /** That of the event for a patch that names no commit. */
  commitId: string;
  pr: PrItem;
  code: PrCode;
  thread: CommentThreadContextValue;
  prBasePath: string;
}

/** One commit of a pull request or patch series. */
export function CommitSubPage(props: CommitSubPageProps) {
  // Two components, so that the hooks of one kind do not run for the other.
  return props.pr.itemType === "patch" ? <SeriesCommit {...props} /> : <PrCommit {...props} />;
}

function SeriesCommit({ commitId, pr, code, thread, prBasePath }: CommitSubPageProps) {
  const isShown = (patch: PatchEvent) => patch.commitId === commitId || patch.id === commitId;
  // The last revision that holds the commit wins: if the first and third both have it, the patch
  // comes from the third, and so does the word on whether it is superseded.
  const revision = pr.revisions.findLast((revision) => seriesOf(revision).some(isShown));
  const series = useMemo(() => seriesOf(revision), [revision]);
  const patch = series.find(isShown);
  // Has to stay above the return for a missing patch, since React needs the same hooks in each
  // render.
  const onBranch = useSeriesOnBranch(series, pr, code);
  // The key mounts the notice anew for another commit, so that its wait starts over instead of
  // failure being told at once.
  if (!patch) return <MissingPatch key={commitId} commitId={commitId} />;
  const isSuperseded = revision?.superseded;
  return (
    <DiffCommentsProvider
      thread={thread}
      comments={pr.comments}
      parentEvent={patch.event}
      commitId={patch.commitId}
    >
      <PatchCommitView {...onBranch} patch={patch} prBasePath={prBasePath} isSuperseded={isSuperseded} />
    </DiffCommentsProvider>
  );
}

/** Long enough for the repository's relays to give all patches, in most cases. */
const NOT_FOUND_DELAY_MS = 1500;

function MissingPatch({ commitId }: { commitId: string }) {
  if (!useIsLate(NOT_FOUND_DELAY_MS)) return <TabNotice isBusy>Loading patch data…</TabNotice>;
  return <TabNotice isFailure>Commit {shortCommitId(commitId)} not found in this patch set.</TabNotice>;
}

function PrCommit({ commitId, pr, code, thread, prBasePath }: CommitSubPageProps) {
  const { basePath, git } = useRepoContext();
  const latest = useLatestCommitIds(pr, code);
  // With servers but no pool yet, the commit is still to come. Without servers a skeleton would
  // stand there for good, hence the notice.
  if (!git.pool) return hasGitServers(git) ? <CommitViewSkeleton /> : <NoGitServers />;
  const commitsPath = `${prBasePath}/commits`;
  const { state } = code.commits;
  // Undefined until the list is read. Up to then commitPath leads to the repository's own pages,
  // as it does later for a hash outside the list.
  const newest = state.status === "read" ? new Set(state.value.map(({ hash }) => hash)) : undefined;
  // Only a definite false counts: while the latest ids are unknown this compares undefined with
  // false, and no notice is shown. The id is lowered first, so AB12 is looked up as ab12.
  const isOutdated = latest?.has(commitId.toLowerCase()) === false;
  return (
    <DiffCommentsProvider thread={thread} comments={pr.comments} commitId={commitId}>
      {isOutdated && (
        <OutdatedNotice latestPath={commitsPath} latestLabel="View latest commits">
          This commit is outdated and is no longer part of the latest PR revision.
        </OutdatedNotice>
      )}
      <CommitView
        commitId={commitId}
        pool={git.pool}
        // What it was branched off from is no part of the pull request.
        commitPath={(id) => commitUrl(newest?.has(id) ? prBasePath : basePath, id)}
        backTo={commitsPath}
        backLabel="PR commits"
        fallbackUrls={pr.tip.cloneUrls}
      />
    </DiffCommentsProvider>
  );
}
