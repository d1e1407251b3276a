/*
 * Shows a commit in one of three forms, tested in this order: a notice when the route has no
 * commit ID, the commit itself when there is a pool of Git servers, and a skeleton while there is
 * none. The view reads by the ID as the route gave it, while the origin notice and the checks card
 * get it in lower case. Links to parents and back to the list are built from the repository's base
 * path.
 */
import { CommitChecksCard } from "@/ci/runs/ci-cards";
import { shortCommitId } from "@/git/objects/commit-ids";
import { commitUrl } from "@/links/code-path";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { GitPageFrame } from "../git-page-frame";
import { CommitOriginNotice } from "../refs/commit-origin-notice";
import { CommitView, CommitViewSkeleton } from "./commit-view";

/** The page of one commit. */
export function CommitPage({ route: { commitId } }: { route: RepoSubPageRoute<"commit"> }) {
  const { basePath, git, repo } = useRepoContext();
  const { pool } = git;
  const { name } = repo;
  return (
    <GitPageFrame
      title={`${commitId ? shortCommitId(commitId) : "Commit"} - ${name}`}
      description={`View commit details for ${name}`}
      context="commit"
    >
      {!commitId ? (
        <p className="rounded-lg border bg-surface px-4 py-12 text-center text-muted">
          No commit ID specified.
        </p>
      ) : pool ? (
        <CommitView
          commitId={commitId}
          pool={pool}
          commitPath={(id) => commitUrl(basePath, id)}
          backTo={`${basePath}/commits`}
          headerExtra={
            <>
              <CommitOriginNotice commitId={commitId.toLowerCase()} />
              <CommitChecksCard commitId={commitId.toLowerCase()} />
            </>
          }
        />
      ) : (
        <CommitViewSkeleton />
      )}
    </GitPageFrame>
  );
}
