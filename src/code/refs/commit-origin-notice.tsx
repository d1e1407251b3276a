import { TriangleAlert } from "lucide-react";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import { shortRefName } from "@/lib/ref-name";
import { useRepoContext } from "@/repo/repo-context";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { isKnownToBeElsewhere } from "./commit-origin";

/**
 * Stands on pages that an address leads to by a commit's id. Git servers also keep what strangers propose, and a link
 * shows it under the maintainers' names: so it is told when the signed default branch doesn't lead to the commit.
 */
export function CommitOriginNotice({ commitId }: { commitId: string }) {
  const { git } = useRepoContext();
  const { authoritativeRefs, authoritativeHead: head, headRef = "" } = usePoolState(git);
  // What servers have in place of a lost commit proves nothing.
  const provenHead = head?.isSubstitute ? head.signed?.commitId : head?.commitId;
  const isSigned = [...authoritativeRefs.values()].some(({ signed }) => signed?.commitId === commitId);
  const key = head?.signed && !isSigned ? `${provenHead}...${commitId}` : undefined;
  const { state } = useGitReadState(git.pool, key, {
    read: async (pool, signal) => ({
      isElsewhere: await isKnownToBeElsewhere(pool, commitId, provenHead ?? "", signal),
    }),
  });
  if (key === undefined || state.status !== "read" || !state.value.isElsewhere) return null;
  return (
    <Alert role="status" className="py-2.5">
      <TriangleAlert aria-hidden />
      <AlertTitle>This commit isn't known to be on {shortRefName(headRef)}</AlertTitle>
      <AlertDescription>
        It may belong to another branch, or to a proposal by somebody who isn't a maintainer.
      </AlertDescription>
    </Alert>
  );
}
