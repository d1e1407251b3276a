/*
 * Combines what is known of an item, its target branch and the viewer into one answer: whether the
 * item can land, and whether it already has. A pull request or a patch series is turned into a
 * check with a key, which runs through the repository's git pool, and the state of that read
 * becomes the mergeability. Only then is the branch searched for a commit that brought the item
 * in, since the search depends on the status found. A recheck goes back to whichever step failed.
 */
import type { PatchEvent } from "@/events/items/patch-event";
import { commitSubject } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useRepoContext } from "@/repo/repo-context";
import type { FoundMergeCommit } from "../merge/find-merge-commit";
import { type PrItem, patchIdsOf } from "../model/pull-request-model";
import type { MergeBase } from "../model/use-merge-base";
import { checkPatchSeries } from "./check-patch-series";
import { checkPullRequest } from "./check-pull-request";
import { canPushToAllServers, type Mergeability } from "./mergeability";
import { useGuessedPatchBase } from "./use-guessed-patch-base";
import { useAreLaterPatchesAwaited } from "./use-later-patches";
import { type MergedCommitDetection, useMergedCommitDetection } from "./use-merged-commit-detection";

interface MergeAnalysis {
  readonly mergeability: Mergeability;
  /** Asks servers that failed again. */
  readonly recheck: () => Promise<void>;
  /** The patches don't say where they begin. */
  readonly isBaseGuessed: boolean;
  readonly detection: MergedCommitDetection;
  /** What has merged the item, though no status says so. */
  readonly mergedBy: FoundMergeCommit | undefined;
}

/**
 * A question to the git servers and the way to answer it. The key identifies the read, so an input
 * that can change the answer must show up in it, or an outdated result could stay on the page.
 */
interface MergeCheck {
  /** All that the answer depends on. */
  readonly key: string;
  readonly run: (pool: GitServerPool, signal: AbortSignal) => Promise<Mergeability>;
}

/**
 * Works out whether an item can land on its branch, whose newest commit is given. Then looks whether it has landed
 * already, unless that is known.
 */
export function useMergeAnalysis(
  pr: PrItem,
  patches: readonly PatchEvent[],
  targetHead: string | undefined,
  { start, recovery }: MergeBase,
  isKnownMerged: boolean,
): MergeAnalysis {
  const { git, repo, itemRelays } = useRepoContext();
  const isBranchAwaited = usePoolStatePart(git, ({ loading, pulling }) => loading || pulling);
  const viewer = useActivePubkey();
  const [rootPatch] = patches;
  const base = useGuessedPatchBase(rootPatch, git);
  const newest = pr.revisions.at(-1);
  const { leftOut = [], isWholeOnBranchOnly = false } = newest?.type === "patch-set" ? newest : {};
  const areMoreAwaited = useAreLaterPatchesAwaited(patchIdsOf(pr), itemRelays.repoRelayGroup);
  // Without a tip commit there is nothing to wait for, so such a pull request doesn't count as
  // loading.
  const isStartAwaited = pr.itemType === "pr" && pr.tip.commitId !== undefined && start.status === "reading";
  const isAwaited = isStartAwaited || base.computing;

  // Gives undefined as long as something needed is lacking: the target's head, a signed-in viewer,
  // the tip and start of a pull request, or the first patch and its base. No read is keyed then.
  const check = ((): MergeCheck | undefined => {
    const { commitId: tip, explicitMergeBase: claimedMergeBase, cloneUrls } = pr.tip;
    if (targetHead === undefined || viewer === undefined) return undefined;
    if (pr.itemType === "pr") {
      if (tip === undefined || start.status === "reading") return undefined;
      // A start that couldn't be read still leads to a check, which reports the reason as an error
      // instead of loading forever.
      const found =
        start.status === "read" ? { start: start.value } : { start: undefined, unreadReason: start.reason };
      const pullRequest = { tip, targetHead, claimedMergeBase, cloneUrls, ...found };
      // The status of the start is part of the key, so that a start read after a failure makes a
      // new check.
      return {
        key: [start.status, tip, targetHead, claimedMergeBase, ...cloneUrls].join(" "),
        run: (pool, signal) => checkPullRequest(pool, pullRequest, signal),
      };
    }
    if (!rootPatch || isAwaited) return undefined;
    // The viewer becomes the committer of the rebuilt commits, which is why the key below names
    // them too.
    const series = {
      ...{ patches, leftOut, isWholeOnBranchOnly, targetHead, cloneUrls },
      base: base.baseCommitId,
      committer: viewer,
    };
    return {
      // Commit ids are what the author wrote: another patch may claim the same.
      key: JSON.stringify([
        patches.map(({ id }) => id),
        leftOut.map(({ id }) => id),
        isWholeOnBranchOnly,
        series.base,
        targetHead,
        viewer,
      ]),
      run: (pool, signal) => checkPatchSeries(pool, series, signal),
    };
  })();
  const { state, reload } = useGitReadState(git.pool, check?.key, {
    read: (pool, signal) => check?.run(pool, signal) ?? Promise.resolve(undefined),
  });
  // The order matters. While later patches may still arrive, even a finished result is held back,
  // because it may be about only a part of the series.
  const mergeability = ((): Mergeability => {
    if (areMoreAwaited) return { status: "loading" };
    if (state.status === "read") return state.value;
    if (state.status === "failed")
      return { status: "error", reason: state.reason ?? "Unknown error during merge check" };
    // Idle means that nothing is under way that could lead to a check, for example when nobody is
    // signed in and the branch has been read.
    return { status: check || isBranchAwaited || isAwaited ? "loading" : "idle" };
  })();

  const { status } = mergeability;
  // Where the client can push to all servers, the search waits for a real verdict such as ready or
  // conflicts. Elsewhere idle and error are enough, so a signed-out visitor also learns that the
  // item has landed.
  const mayHaveLanded = canPushToAllServers(repo)
    ? status !== "idle" && status !== "loading" && status !== "error"
    : status !== "loading";
  const isOpen = pr.status === "open" || pr.status === "draft";
  // Passing undefined asks for no search, as for items that are closed or known to be merged.
  const detection = useMergedCommitDetection(
    git.pool,
    targetHead !== undefined && isOpen && mayHaveLanded && !isKnownMerged
      ? {
          rootEventId: pr.id,
          head: targetHead,
          // Patches are rebuilt when they are merged, and then their commits have other ids.
          tip: pr.itemType === "pr" ? pr.tip.commitId : undefined,
          stopCommit: pr.tip.explicitMergeBase,
        }
      : undefined,
  );
  const { search } = detection;
  // The landing commit from the check counts only once there is a search result, and a commit
  // found by the search goes before it.
  const landing = search && mergeability.status === "already-merged" ? mergeability.landing : undefined;
  const mergedBy =
    search?.commit ??
    (landing && { hash: landing.hash, subject: commitSubject(landing.message), namesItem: false });
  // When the start failed, only that is retried, as the check can't get further without it.
  // Otherwise the failed reads are retried before the reload asks the pool again.
  const recheck = async () => {
    if (start.status === "failed") return recovery?.retry();
    await git.pool?.retryReads();
    reload();
  };
  return { mergeability, recheck, isBaseGuessed: base.isGuessed, detection, mergedBy };
}
