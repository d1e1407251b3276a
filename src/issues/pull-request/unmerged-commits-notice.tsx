/*
 * Warns on a merged pull request if the merge took in an earlier version but not the newest. The
 * item gives the merge commit's id, the pool reads that commit, and lacksNewestVersion compares
 * its hash and parents with the tips.
 */
import { useSingleCommit } from "@/git/pool/use-commit";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import { PrWarning } from "./pr-warning";
import { lacksNewestVersion, mergeCommitOf } from "./unmerged-commits";
import type { PrCode } from "./use-pr-code";

/** For what was pushed while somebody merged, or later: everybody would take it for merged. */
export function UnmergedCommitsNotice({ pr, code }: { pr: PrItem; code: PrCode }) {
  const { pool } = useRepoContext().git;
  const mergeCommit = useSingleCommit(pool, mergeCommitOf(pr));
  if (!mergeCommit || !lacksNewestVersion(pr, code.mergeBase, mergeCommit)) return null;
  return (
    <PrWarning>
      This was merged without its newest commits. To have them merged too, set its status back to “Open”.
    </PrWarning>
  );
}
