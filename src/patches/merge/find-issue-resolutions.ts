import { commitDistances } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { groupBy } from "@/lib/group-by";
import { extractClosingMentions, type IssueReference } from "./closing-mentions";

/** An issue as far as it takes part in being closed. */
export interface ResolvableIssue {
  id: string;
  pubkey: string;
  status: string;
}

interface IssueResolution<Issue> {
  issue: Issue;
  /** The line that closes the issue, in the message of the source commit. */
  phrase: string;
  sourceCommit: string;
  /** The merge that brought it in, if that is another commit. */
  mergeCommit: string | undefined;
}

interface ResolutionSearch<Issue> {
  commits: readonly Pick<GitCommit, "hash" | "parents" | "message">[];
  newTipHash: string;
  /** Where the branch was before. */
  branchHead: string;
  /** The commit that was signed for it last: it may have gained others since, of which nobody has taken notice. */
  signedHead: string | undefined;
  /** All of the repository. Whoever merges may close each of them. */
  issues: readonly Issue[];
}

function isUnresolved({ status }: ResolvableIssue): boolean {
  return status === "open" || status === "draft";
}

/** None when the beginning of an id fits several issues: closing the wrong one is worse than closing none. */
function findIssue<Issue extends ResolvableIssue>(
  reference: IssueReference,
  byBeginning: ReadonlyMap<string, readonly Issue[]>,
): Issue | undefined {
  const wanted = reference.type === "full" ? reference.id : reference.prefix;
  const found = byBeginning.get(beginningOf(wanted))?.filter(({ id }) => id.startsWith(wanted)) ?? [];
  return found.length === 1 ? found[0] : undefined;
}

const beginningOf = (id: string) => id.slice(0, 8);

/** The issues that new commits of a branch close. */
export function findIssueResolutions<Issue extends ResolvableIssue>({
  commits,
  newTipHash,
  branchHead,
  signedHead,
  issues,
}: ResolutionSearch<Issue>): IssueResolution<Issue>[] {
  const known = new Map(commits.map((commit) => [commit.hash, commit]));
  const lagsBehind =
    signedHead !== undefined &&
    signedHead !== branchHead &&
    commitDistances(branchHead, known).has(signedHead);
  if (signedHead !== undefined) known.delete(signedHead);
  if (!lagsBehind) known.delete(branchHead);
  const newCommits = [...commitDistances(newTipHash, known).keys()].flatMap((hash) => known.get(hash) ?? []);
  /** Of the merges that lead to a commit, the one farthest from the tip: the others only passed it on. */
  const mergeOf = new Map<string, string>();
  for (const merge of newCommits.filter(({ parents }) => parents.length > 1).reverse()) {
    const reached = [merge.hash];
    for (const hash of reached) {
      if (mergeOf.has(hash)) continue;
      mergeOf.set(hash, merge.hash);
      reached.push(...(known.get(hash)?.parents ?? []));
    }
  }

  const byBeginning = groupBy(issues, ({ id }) => beginningOf(id));
  const resolutions = new Map<string, IssueResolution<Issue>>();
  for (const { hash, message } of newCommits) {
    for (const mention of extractClosingMentions(message)) {
      for (const reference of mention.references) {
        const issue = findIssue(reference, byBeginning);
        if (!issue || !isUnresolved(issue) || resolutions.has(issue.id)) continue;
        const merge = mergeOf.get(hash);
        const mergeCommit = merge === hash ? undefined : merge;
        resolutions.set(issue.id, { issue, phrase: mention.phrase, sourceCommit: hash, mergeCommit });
      }
    }
  }
  return [...resolutions.values()];
}
