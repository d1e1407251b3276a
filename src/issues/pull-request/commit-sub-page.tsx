import { History } from "lucide-react";
import { Link } from "react-router";
import { CommitView, CommitViewSkeleton } from "@/code/history/commit-view";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import type { PrCode } from "./use-pr-code";

/** One commit of a pull request. */
export function CommitSubPage({
  commitId,
  pr,
  code: { commits },
  prBasePath,
}: {
  commitId: string;
  pr: PrItem;
  code: PrCode;
  prBasePath: string;
}) {
  const { basePath, git } = useRepoContext();
  if (!git.pool) return <CommitViewSkeleton />;
  const commitsPath = `${prBasePath}/commits`;
  const { state } = commits;
  const newest = state.status === "read" ? new Set(state.value.map(({ hash }) => hash)) : undefined;
  const isOutdated = pr.revisions.length > 0 && newest?.has(commitId.toLowerCase()) === false;
  return (
    <>
      {isOutdated && <OutdatedCommitNotice commitsPath={commitsPath} />}
      <CommitView
        commitId={commitId}
        pool={git.pool}
        // What it was branched off from is no part of the pull request.
        commitPath={(id) => `${newest?.has(id) ? prBasePath : basePath}/commit/${id}`}
        backTo={commitsPath}
        backLabel="PR commits"
        fallbackUrls={pr.tip.cloneUrls}
      />
    </>
  );
}

function OutdatedCommitNotice({ commitsPath }: { commitsPath: string }) {
  return (
    <p
      role="status"
      className="flex flex-wrap items-center gap-x-2 gap-y-1 rounded-lg border border-warning/30 bg-warning-soft px-4 py-2.5"
    >
      <History className="size-4 shrink-0 text-warning" aria-hidden />
      This commit is outdated and is no longer part of the latest PR revision.
      <Link to={commitsPath} className="touch-target text-accent hover:underline">
        View latest commits
      </Link>
    </p>
  );
}
