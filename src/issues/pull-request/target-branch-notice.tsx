import { GitBranch } from "lucide-react";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import type { TargetBranchInfo } from "@/patches/model/use-target-branch";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { nameText } from "@/ui/name";
import { PrWarning } from "./pr-warning";
import { targetBranchText } from "./target-branch-text";

/** For pull requests that name the branch that they are for. */
export function TargetBranchNotice({ branch, target }: { branch: string; target: TargetBranchInfo }) {
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  const { loading, pulling } = usePoolState(git);
  const { text, isWarning } = targetBranchText(branch, {
    ...target,
    hasNoState: repoState === null,
    isReading: loading || pulling,
  });
  if (!isWarning) {
    return (
      <p className="flex items-start gap-2 text-sm text-muted">
        <GitBranch className="mt-0.5 size-4 shrink-0" aria-hidden /> {nameText(text)}
      </p>
    );
  }
  return <PrWarning>{nameText(text)}</PrWarning>;
}
