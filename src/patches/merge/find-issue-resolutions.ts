import { commitDistances } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { extractClosingMentions, type IssueReference } from "./closing-mentions";

/** An issue as far as it takes part in being closed. */
export interface ResolvableIssue {
  id: string;
  pubkey: string;
  status: string;
}

interface IssueResolution {
  issue: ResolvableIssue;
  /** The line that closes the issue, in the message of the source commit. */
  phrase: string;
  sourceCommit: string;
  /** The merge that brought it in, if that is another commit. */
  mergeCommit: string | undefined;
}

interface ResolutionSearch {
  commits: readonly GitCommit[];
  newTipHash: string;
  /** Commits that the branch had before, where the search ends. */
  stopAtHashes: ReadonlySet<string>;
  /** All of the repository. Whoever merges may close each of them. */
  issues: readonly ResolvableIssue[];
}

export function isUnresolved({ status }: Pick<ResolvableIssue, "status">): boolean {
  return status === "open" || status === "draft";
}

/** None when the beginning of an id fits several issues: closing the wrong one is worse than closing none. */
function findIssue(
  reference: IssueReference,
  issues: readonly ResolvableIssue[],
): ResolvableIssue | undefined {
  const found = issues.filter(({ id }) =>
    reference.type === "full" ? id === reference.id : id.startsWith(reference.prefix),
  );
  return found.length === 1 ? found[0] : undefined;
}

/** The issues that new commits of a branch close. */
export function findIssueResolutions({
  commits,
  newTipHash,
  stopAtHashes,
  issues,
}: ResolutionSearch): IssueResolution[] {
  const known = new Map(
    commits.filter(({ hash }) => !stopAtHashes.has(hash)).map((commit) => [commit.hash, commit]),
  );
  const newCommits = [...commitDistances(newTipHash, known).keys()].flatMap((hash) => known.get(hash) ?? []);
  const merges = newCommits.filter(({ parents }) => parents.length > 1).map(({ hash }) => hash);
  /** Of the merges that lead to a commit, the one farthest from the tip: the others only passed it on. */
  const findMerge = (commit: string) => merges.findLast((merge) => commitDistances(merge, known).has(commit));

  const resolutions = new Map<string, IssueResolution>();
  for (const { hash, message } of newCommits) {
    for (const mention of extractClosingMentions(message)) {
      for (const reference of mention.references) {
        const issue = findIssue(reference, issues);
        if (!issue || !isUnresolved(issue) || resolutions.has(issue.id)) continue;
        const merge = findMerge(hash);
        const mergeCommit = merge === hash ? undefined : merge;
        resolutions.set(issue.id, { issue, phrase: mention.phrase, sourceCommit: hash, mergeCommit });
      }
    }
  }
  return [...resolutions.values()];
}
