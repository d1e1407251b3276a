import { excludeCommitsReachableFrom } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";

/** What a push brought. */
export interface PushedCommits {
  /** It replaced commits, rather than add to them. */
  readonly isForced: boolean;
  /** Oldest first. */
  readonly commits: readonly GitCommit[];
}

/** Tells a push by all commits of its version, what else that is known to stand on, and the tip that it found. */
export function pushedCommits(
  commits: readonly GitCommit[],
  standsOn: ReadonlySet<string>,
  previousTip: string | undefined,
): PushedCommits {
  if (previousTip === undefined) return { isForced: false, commits };
  // Commits of one version may stand on several lines, so the place in the list tells nothing.
  const isForced = !standsOn.has(previousTip) && commits.every(({ hash }) => hash !== previousTip);
  return { isForced, commits: isForced ? commits : excludeCommitsReachableFrom(commits, [previousTip]) };
}
