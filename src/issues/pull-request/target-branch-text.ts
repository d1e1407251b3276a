import type { TargetBranchInfo } from "@/patches/model/use-target-branch";

interface TargetBranchFacts extends TargetBranchInfo {
  /** Nobody has signed the state of the repository's branches. */
  readonly hasNoState: boolean;
  /** The servers' branches are still being read. */
  readonly isReading: boolean;
  /** The pull request is open, or a draft. */
  readonly isUnmerged: boolean;
}

interface TargetBranchText {
  readonly text: string;
  readonly isWarning: boolean;
}

/** Says which branch a pull request is for, and why it can't be compared with it or merged. */
export function targetBranchText(branch: string, facts: TargetBranchFacts): TargetBranchText {
  const { defaultBranchName, targetIsDefaultBranch } = facts;
  const instead =
    defaultBranchName && !targetIsDefaultBranch ? ` instead of the default ${defaultBranchName}` : "";
  const problem = problemWith(facts);
  return {
    text: `This pull request targets ${branch}${instead}. ${problem ?? "Comparisons and merges use this branch."}`,
    isWarning: problem !== undefined,
  };
}

function problemWith(facts: TargetBranchFacts): string | undefined {
  if (!facts.targetBranchValid)
    return "This is not a valid Git branch name, so comparison and merge actions are unavailable.";
  if (!facts.targetIsDefaultBranch && facts.hasNoState)
    return "The current repository state is unavailable, so this branch cannot be updated safely in the browser.";
  if (!facts.isReading && !facts.targetBranchHead) {
    const problem =
      "The target branch could not be found, so comparison and browser merge actions are unavailable.";
    return facts.isMissing && facts.isUnmerged
      ? `${problem} To have this merged, push that branch again, or propose the commits for another one.`
      : problem;
  }
  return undefined;
}
