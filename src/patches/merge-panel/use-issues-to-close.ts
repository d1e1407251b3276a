/*
 * Works out which issues a merge would close. The commits that the merge would bring come from
 * newTipOf, which models the branch after the merge; those that the branch already has beyond its
 * signed commit are read from the git pool. Both lists go together to findIssueResolutions, and
 * the hook returns the issues along with the earlier commits it used.
 */
import { useMemo } from "react";
import type { ItemSummary } from "@/events/threads/current-item-state";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";
import { findIssueResolutions } from "../merge/find-issue-resolutions";
import { buildMergeCommitMessage, type MergeMessageInput } from "../merge/merge-commit";
import type { IssuesToClose } from "../merge/merge-flow";
import type { Mergeability } from "../merge-analysis/mergeability";
import type { UnsignedCommits } from "./merge-notices";

const EARLIER_COMMITS_DEPTH = 500;

/** Undefined where they don't lead to the signed commit. */
async function readEarlierCommits(
  pool: GitServerPool,
  signedHead: string,
  head: string,
  signal: AbortSignal,
): Promise<readonly GitCommit[] | undefined> {
  const history = await pool.getCommitHistory(head, EARLIER_COMMITS_DEPTH, signal, undefined, signedHead);
  // A history that doesn't contain the signed commit is dropped whole, because nothing then shows
  // which of its commits came after that one.
  return history?.some(({ hash }) => hash === signedHead) ? history : undefined;
}

/**
 * One shared array keeps its identity between renders; a fresh [] each time would make the memo
 * below run again on every render.
 */
const NO_COMMITS: readonly GitCommit[] = [];

/**
 * The issues that a merge closes, because commits or descriptions say so, which may be anybody's. Its question names them,
 * and it closes no others.
 */
export function useIssuesToClose(
  mergeability: Mergeability,
  message: MergeMessageInput,
  /** Those that the branch has already. */
  unsigned: UnsignedCommits | undefined,
  isDefaultBranch: boolean,
): IssuesToClose<ItemSummary> {
  const { git } = useRepoContext();
  const issues = knownItems(useRepoItems().issues);
  const { signedHead, head } = unsigned ?? {};
  // The key names both ends, so a change of either head gives a different key. Without a signed
  // head there is no key and nothing to read.
  const { state } = useGitReadState(git.pool, signedHead && `${signedHead}..${head}`, {
    read: async (pool, signal) =>
      signedHead && head ? readEarlierCommits(pool, signedHead, head, signal) : undefined,
  });
  const earlierCommits = state.status === "read" ? state.value : NO_COMMITS;
  // Compared as a string in the memo's dependencies, so a new message object with the same content
  // doesn't cause another search.
  const mergeMessage = buildMergeCommitMessage(message);
  const closed = useMemo(() => {
    const tip = newTipOf(mergeability, mergeMessage);
    // Nothing is closed while the issues are unknown, when nothing can be merged, or when the
    // target isn't the default branch.
    if (!tip || !issues || !isDefaultBranch) return [];
    const commits = [...tip.commits, ...earlierCommits];
    return findIssueResolutions({ ...tip, commits, signedHead, issues }).map(({ issue }) => issue);
  }, [mergeability, mergeMessage, earlierCommits, signedHead, issues, isDefaultBranch]);
  return { issues: closed, earlierCommits };
}

/** What the branch would come to; undefined where nothing can be merged. */
function newTipOf(mergeability: Mergeability, message: string) {
  // Applying makes no merge commit: the tip is the last replayed commit, whose hash is already
  // known.
  if (mergeability.status === "ready-apply-only") {
    const { commits, replay } = mergeability;
    return { commits, newTipHash: replay.newTipCommitHash, branchHead: replay.targetHead };
  }
  if (mergeability.status !== "ready") return undefined;
  const { targetHead, mergedTip } = mergeability.merge;
  // This merge commit isn't built yet, so the word "merge" serves as its hash, and newTipHash
  // repeats it to point at this entry. The target head comes first among the parents, the merged
  // tip second.
  const merge = { hash: "merge", parents: [targetHead, mergedTip], message };
  return { commits: [merge, ...mergeability.commits], newTipHash: merge.hash, branchHead: targetHead };
}
