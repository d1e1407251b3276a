import { isFullCommitId } from "@/git/objects/commit-ids";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { branchRef, isValidGitRefName } from "@/lib/ref-name";
import type { DefaultBranch } from "@/repo/default-branch";

/** A pull request that seems to stand on another one. */
export interface StackLandingCheck {
  readonly childId: string;
  readonly mergeBase: string;
  /** Undefined for the default branch. */
  readonly targetBranch: string | undefined;
}

const LANDED_LOOKBACK_COMMITS = 200;

type Pool = Pick<GitServerPool, "resolveRef" | "getCommitHistory">;

/**
 * The ids of those that stand on nothing any more: the commit they were branched off at has reached their target branch.
 * What lies farther back than is read, or can't be read, counts as not landed. Each branch is read once.
 */
export async function findLandedChildren(
  pool: Pool,
  checks: readonly StackLandingCheck[],
  { defaultBranchName, defaultBranchHead }: DefaultBranch,
  signal: AbortSignal,
): Promise<ReadonlySet<string>> {
  const tipOf = once(async (branch: string | undefined) => {
    if (branch === undefined || branch === defaultBranchName) return defaultBranchHead;
    return isValidGitRefName(branch) ? (await pool.resolveRef(branchRef(branch)))?.commitId : undefined;
  });
  const historyOf = once(async (tip: string) => {
    const commits = await pool.getCommitHistory(tip, LANDED_LOOKBACK_COMMITS, signal);
    return new Set([tip, ...(commits ?? []).map(({ hash }) => hash)]);
  });
  const hasLanded = async ({ mergeBase, targetBranch }: StackLandingCheck) => {
    const tip = await tipOf(targetBranch);
    return isFullCommitId(tip) && (await historyOf(tip)).has(mergeBase.toLowerCase());
  };
  const landed = checks.map(async (check) =>
    (await hasLanded(check).catch(() => false)) ? check.childId : [],
  );
  return new Set((await Promise.all(landed)).flat());
}

function once<Key, Value>(read: (key: Key) => Promise<Value>): (key: Key) => Promise<Value> {
  const answers = new Map<Key, Promise<Value>>();
  return (key) => {
    const answer = answers.get(key) ?? read(key);
    answers.set(key, answer);
    return answer;
  };
}
