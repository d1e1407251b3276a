import { TriangleAlert } from "lucide-react";
import { compareCommits } from "@/git/pool/history-queries";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";

/** So far back a commit is looked for. */
const MOST_COMMITS = 5_000;

/**
 * Stands on pages that an address leads to by a commit's id. Git servers also keep what strangers propose, and a link
 * shows it under the maintainers' names: so it is told when the signed default branch isn't known to lead to the commit.
 */
export function CommitOriginNotice({ commitId }: { commitId: string }) {
  const { git } = useRepoContext();
  const { authoritativeRefs, defaultBranch } = usePoolState(git);
  const head = authoritativeRefs.get(`refs/heads/${defaultBranch}`);
  const isSigned = [...authoritativeRefs.values()].some(({ signed }) => signed?.commitId === commitId);
  const key = head?.signed && !isSigned ? `${head.commitId}...${commitId}` : undefined;
  const { state } = useGitReadState(git.pool, key, {
    read: async (pool, signal) => {
      const found = await compareCommits(pool, head?.commitId ?? "", commitId, {
        signal,
        limit: MOST_COMMITS,
      });
      // A server that hides where its commit comes from proves nothing.
      return { isOnDefaultBranch: typeof found !== "string" && found.headOnlyCommits.length === 0 };
    },
  });
  if (key === undefined || state.status !== "read" || state.value.isOnDefaultBranch) return null;
  return (
    <Alert role="status" className="py-2.5">
      <TriangleAlert aria-hidden />
      <AlertTitle>This commit isn't known to be on {defaultBranch}</AlertTitle>
      <AlertDescription>
        It may belong to another branch, or to a proposal by somebody who isn't a maintainer.
      </AlertDescription>
    </Alert>
  );
}
