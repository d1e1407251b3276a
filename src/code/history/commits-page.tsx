/*
 * Resolves the route's ref to a place, then lists the history of that place's commit page by page.
 * While a ref is still resolving, the last settled place can stay on screen, and the selector
 * shows that it is loading. The list is bound to the visit, which is the key of the router's
 * location, so that going back finds as many commits listed as before. Paging state comes from one
 * hook and is split between the list and what stands below it. Without a place, the page tells
 * whether servers failed or there is nothing to list.
 */
import { History as HistoryIcon, LoaderCircle } from "lucide-react";
import { useCallback, useMemo } from "react";
import { useLocation } from "react-router";
import { CiMarksProvider } from "@/ci/runs/ci-marks";
import { isAnyReached } from "@/git/pool/clone-url-tracker";
import { useSingleCommit } from "@/git/pool/use-commit";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { commitsUrl } from "@/links/code-path";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { Skeleton } from "@/ui/controls/skeleton";
import { useRelativeTime } from "@/ui/ticking-time";
import { useLastKnown } from "@/ui/use-last-known";
import { StateWarnings } from "../files/state-warnings";
import { type GitPage, GitPageFrame, useGitPage, useIsChecking } from "../git-page-frame";
import { hasRefs, listRefs, noCommitText, refsAt } from "../refs/ref-list";
import { RefSelector } from "../refs/ref-selector";
import { useReadAhead } from "../refs/use-read-ahead";
import { useRetryOnArrival } from "../refs/use-retry-on-arrival";
import { placeLabel, type ShownPlace, subjectOfPlace, useShownRef } from "../refs/use-shown-ref";
import { describeCodeUnavailable } from "../servers/code-unavailable";
import { GitServerStatusPopover } from "../servers/git-server-status-popover";
import { CommitHistoryList } from "./commit-history-list";
import { CommitListError, CommitListSkeleton, NoCommitsCard } from "./commit-list-states";
import { OlderCommits } from "./older-commits";
import { HISTORY_PAGE_SIZE, usePagedCommitHistory } from "./use-commit-history";

/** The commits that led to a branch, tag or commit, newest first. */
export function CommitsPage({ route: { commitsRef } }: { route: RepoSubPageRoute<"commits"> }) {
  const { basePath, identifier, repo } = useRepoContext();
  const page = useGitPage();
  const { pool, poolState } = page;
  // The preparation asks for the same number of commits as the first page of the list, so the two
  // sizes should change together.
  useReadAhead(pool, commitsRef, (pool, { commitId }) =>
    pool.prepareCommitHistory(commitId, HISTORY_PAGE_SIZE),
  );
  const { status, place: found } = useShownRef(pool, poolState, commitsRef);
  // The router gives each navigation a new key and restores the old one on the way back. It is
  // also the React key of the history below, because the paging hook looks up the remembered reach
  // just once, on mount.
  const { key: visit } = useLocation();
  // A place can be found and still be pending, so the status alone doesn't tell that resolving is
  // over.
  const isResolving = status === "loading" || found?.isPending === true;
  const subject = subjectOfPlace(pool, poolState, commitsRef, found);
  // A pending place is withheld here, so that what counts as settled was found with no resolving
  // under way.
  const settled = useLastKnown(isResolving ? undefined : found, isResolving, subject);
  // Title, selector and warnings can already name a pending place, while the history below waits
  // for a settled one.
  const place = settled ?? found;
  const noCommit = noCommitText(place?.ref);
  const headCommit = useSingleCommit(pool, settled?.commitId, noCommit !== undefined);

  const name = repo.name || identifier;
  return (
    <GitPageFrame
      title={place ? `Commits on ${placeLabel(place)} - ${name}` : `Commits - ${name}`}
      description={repo.description || "Browse commit history"}
      context="commit history"
    >
      <div className="flex min-h-8 flex-wrap items-center gap-x-3 gap-y-2">
        <h1 className="flex items-center gap-2 text-lg font-semibold">
          <HistoryIcon className="size-4 text-muted" aria-hidden /> Commits on
        </h1>
        {hasRefs(poolState) ? (
          <RefSelector
            page={page}
            place={place}
            loading={isResolving}
            onRefChange={(ref, source) => page.openPage(commitsUrl(basePath, ref), source)}
          />
        ) : (
          isResolving && <Skeleton className="h-8 w-28 max-md:h-11" />
        )}
        <div className="ml-auto flex items-center gap-2 text-sm text-muted max-sm:w-full max-sm:justify-between *:last:ml-auto">
          <LastChecked page={page} />
          <GitServerStatusPopover pool={pool} poolState={poolState} currentRef={place?.ref} />
        </div>
      </div>
      <StateWarnings page={page} place={place} headCommit={headCommit} />
      {place && noCommit ? (
        <NoCommitsCard message={`The tag ${placeLabel(place)} ${noCommit}.`} />
      ) : settled ? (
        <History key={visit} page={page} place={settled} visit={visit} />
      ) : isResolving ? (
        <CommitListSkeleton count={8} />
      ) : (
        <NoPlace page={page} />
      )}
    </GitPageFrame>
  );
}

/** No ref is the wanted one; or there are none, since no server could be asked. */
function NoPlace({ page: { pool, poolState } }: { page: GitPage }) {
  const { message, detail } = describeCodeUnavailable(poolState, listRefs(poolState));
  // The retry offer and the error card depend on this one kind; whatever else is described ends in
  // the card for no commits.
  const hasFailed = detail.kind === "no-servers";
  const recovery = useReadRecovery(pool, {
    subject: "refs",
    failed: hasFailed,
    busy: poolState.loading || poolState.pulling,
    context: "connection",
    // This component starts no read of its own, so there is nothing for it to repeat here.
    reload: () => {},
  });
  return hasFailed ? <CommitListError message={message} recovery={recovery} /> : <NoCommitsCard />;
}

function History({
  page: { pool, poolState },
  place,
  visit,
}: {
  page: GitPage;
  place: ShownPlace;
  visit: string;
}) {
  const { basePath } = useRepoContext();
  // What remains besides the commits is handed on whole to the part below the list, so its props
  // must keep matching the hook's result.
  const { commits, ...more } = usePagedCommitHistory(pool, place.commitId, visit);
  useRetryOnArrival(poolState, place, more.recovery);
  const { effectiveRefs, defaultBranch } = poolState;
  // Depends on the two fields it needs instead of the whole pool state, so that a change of, say,
  // the loading flag doesn't give the list a new function.
  const refLabels = useCallback(
    (commitId: string) => refsAt({ effectiveRefs, defaultBranch }, commitId),
    [effectiveRefs, defaultBranch],
  );
  // Keeps the array's identity until the listed commits change, as the paging hook memoizes them
  // too.
  const commitIds = useMemo(() => commits.map(({ hash }) => hash), [commits]);
  // Tested before any failure: if a later page fails, the commits already listed stay and the
  // failure is told below them.
  if (commits.length > 0) {
    return (
      <div>
        <CiMarksProvider of="commits" ids={commitIds}>
          <CommitHistoryList commits={commits} basePath={basePath} refLabels={refLabels} />
        </CiMarksProvider>
        <OlderCommits {...more} />
      </div>
    );
  }
  // An empty list can only be "reading" or "failed" here, since the hook needs at least one commit
  // for the other answers.
  return more.older === "failed" ? (
    <CommitListError
      message="Could not fetch the commit history. Try again when the Git servers are reachable."
      recovery={more.recovery}
    />
  ) : (
    <CommitListSkeleton count={8} />
  );
}

/** How fresh the refs are that the page shows. */
function LastChecked({ page }: { page: GitPage }) {
  const { poolState } = page;
  const isChecking = useIsChecking(page);
  const { repoState } = useRepoState();
  // The hook must run in every render, so it stands before the early returns and gets 0 when no
  // check has been recorded.
  const time = useRelativeTime(poolState.lastCheckedAt ?? 0);
  if (isChecking) {
    return (
      <span role="status" className="flex items-center gap-1.5">
        <LoaderCircle className="size-3.5 animate-spin" aria-hidden /> Checking…
      </span>
    );
  }
  // The signed state is followed all the time, but says nothing of servers that can't be reached.
  if (repoState && isAnyReached(poolState.urls.values())) return <span>checked just now</span>;
  return time && <span>checked {time}</span>;
}
