/*
 * Tells which branch a pull request is for, as a quiet line or as a warning. It joins the target
 * with the state of the repository and of the git pool, lets targetBranchText judge these facts,
 * and picks the look by the isWarning that comes back.
 */
import { GitBranch } from "lucide-react";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import type { PrItem } from "@/patches/model/pull-request-model";
import type { TargetBranchInfo } from "@/patches/model/use-target-branch";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { nameText } from "@/ui/name";
import { PrWarning } from "./pr-warning";
import { targetBranchText } from "./target-branch-text";

/** For pull requests that name the branch that they are for. */
export function TargetBranchNotice({
  branch,
  target,
  status,
}: {
  branch: string;
  target: TargetBranchInfo;
  status: PrItem["status"];
}) {
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  // Either one holds back the complaint that the branch could not be found, because it may still
  // turn up.
  const { loading, pulling } = usePoolState(git);
  const { text, isWarning } = targetBranchText(branch, {
    ...target,
    hasNoState: repoState === null,
    isReading: loading || pulling,
    isUnmerged: status === "open" || status === "draft",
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
