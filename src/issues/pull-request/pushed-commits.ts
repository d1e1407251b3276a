import type { GitCommit } from "@/git/objects/commit-objects";

/** What a push brought. */
export interface PushedCommits {
  /** It replaced commits, rather than add to them. */
  readonly isForced: boolean;
  /** Oldest first. */
  readonly commits: readonly GitCommit[];
}

/** Tells a push by all commits of its version, and the tip that it found. */
export function pushedCommits(commits: readonly GitCommit[], previousTip: string | undefined): PushedCommits {
  if (previousTip === undefined) return { isForced: false, commits };
  // Commits of one version may stand on several lines, so the place in the list tells nothing.
  const byHash = new Map(commits.map((commit) => [commit.hash, commit]));
  if (!byHash.has(previousTip)) return { isForced: true, commits };
  const before = new Set([previousTip]);
  for (const hash of before) for (const parent of byHash.get(hash)?.parents ?? []) before.add(parent);
  return { isForced: false, commits: commits.filter(({ hash }) => !before.has(hash)) };
}
