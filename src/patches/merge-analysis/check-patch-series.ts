import { knownPaths } from "@/diff/file-diff";
import type { PatchApplyFailure } from "@/diff/merging/merge-failure";
import type { PatchEvent } from "@/events/items/patch-event";
import { patchIdentity } from "@/events/items/patch-identity";
import type { MissingPatches } from "@/events/items/patch-series-gaps";
import { findLanding } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitSubject } from "@/git/objects/commit-text";
import { type FullTree, findTreeEntryByPath } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits, countCommitsBehind } from "@/git/pool/history-queries";
import { patchedFiles } from "../commits/patched-files";
import { applyPatchChainToTip } from "../merge/apply-patch-series";
import { mergePatchChain } from "../merge/merge-patch-chain";
import { readCommits } from "../merge/resolve-issues-from-commits";
import { committerNow } from "./committer-now";
import { APPLIED_DEPTH, findMissingPatches } from "./find-missing-patches";
import type { AlreadyMerged, Mergeability, ReadyMerge } from "./mergeability";

interface PatchSeriesCheck {
  readonly patches: readonly PatchEvent[];
  /** What was sent as well, and withdrawn by nobody. */
  readonly leftOut: readonly PatchEvent[];
  readonly isWholeOnBranchOnly: boolean;
  /** The commit that the patches begin on, named by them or guessed. */
  readonly base: string | undefined;
  readonly targetHead: string;
  readonly cloneUrls: readonly string[];
  /** Who would apply them to the tip. */
  readonly committer: string;
}

/** Merges a series with its branch, all but the merge commit; where that can't be, puts it on the branch's tip. */
export async function checkPatchSeries(
  pool: GitServerPool,
  series: PatchSeriesCheck,
  signal: AbortSignal,
): Promise<Mergeability> {
  const sent = { chain: series.patches, leftOut: series.leftOut };
  const missing = await findMissingPatches(pool, sent, series.targetHead, signal);
  if (missing) return { status: "error", reason: describeMissing(missing) };
  if (series.isWholeOnBranchOnly && !(await isBasedOnBranch(pool, series, signal))) {
    const commit = series.base?.slice(0, 8);
    return {
      status: "error",
      reason: `The newest patches begin on commit ${commit}, which isn't on the branch: what came before them is missing`,
    };
  }
  if (series.patches.flatMap(patchedFiles).some(({ kind }) => kind === "binary")) {
    const { patches, targetHead } = series;
    const history = await pool.getCommitHistory(targetHead, APPLIED_DEPTH, signal);
    const landings = patches.map((patch) => findCommitOf(patch, history));
    const landing = landings.at(-1);
    // Maintainers may take only some of the patches.
    const areAllThere = new Set(landings.flatMap((commit) => commit?.hash ?? [])).size === patches.length;
    const landed = landing && areAllThere ? await pool.getFullTree(landing.hash, signal) : undefined;
    if (landed && hasOutcome(landed.tree, patches)) return { status: "already-merged", landing };
    return { status: "local-only", reason: "This changes binary files, which only git itself can apply." };
  }
  const merged = await mergeSeries(pool, series, signal);
  if (merged && "status" in merged) {
    const landing = merged.status === "ready" && (await findReplay(pool, series, merged.merge.tree, signal));
    return landing ? { status: "already-merged", landing } : merged;
  }
  const { patches, targetHead, cloneUrls, committer } = series;
  const onTip = { patches, targetHead, committer: await committerNow(committer), fallbackUrls: cloneUrls };
  const replayed = await applyPatchChainToTip(pool, onTip, signal);
  if (!("reason" in replayed)) {
    const { objects, newTipCommitHash, treeHash } = replayed;
    const landing = await findReplay(pool, series, treeHash, signal);
    if (landing) return { status: "already-merged", landing };
    return {
      status: "ready-apply-only",
      replay: { targetHead, newTipCommitHash, objects },
      commits: readCommits(objects),
      mergeStrategyError: merged?.reason ?? "No merge base available",
    };
  }
  const conflicts = replayed.conflicts.length > 0 ? replayed.conflicts : (merged?.conflicts ?? []);
  if (conflicts.length > 0) return { status: "conflicts", conflicts };
  return { status: "error", reason: (merged ?? replayed).reason };
}

function describeMissing({ missing, total, areInDoubt }: MissingPatches): string {
  const some = `${missing} of the ${total} patches of this series`;
  const isOne = missing === 1;
  return areInDoubt
    ? `nothing says whether ${some} still ${isOne ? "counts" : "count"}`
    : `${some} ${isOne ? "is" : "are"} missing`;
}

async function isBasedOnBranch(
  pool: GitServerPool,
  { base, targetHead, cloneUrls }: PatchSeriesCheck,
  signal: AbortSignal,
): Promise<boolean> {
  if (base === undefined) return false;
  return typeof (await countCommitsBehind(pool, base, signal, targetHead, cloneUrls)) === "number";
}

/**
 * Whether the tree has the files that the patches leave, the binary ones with the very content. Texts may have changes of
 * others beside.
 */
function hasOutcome(tree: FullTree, patches: readonly PatchEvent[]): boolean {
  const outcome = new Map<string, string | null>();
  for (const file of patches.flatMap(patchedFiles)) {
    for (const path of knownPaths(file)) outcome.set(path, null);
    if (file.after) outcome.set(file.after.path, (file.kind === "binary" && file.after.hash) || "");
  }
  return [...outcome].every(([path, hash]) => {
    const stored = findTreeEntryByPath(tree, path.split("/"));
    return hash === null ? !stored : typeof stored === "object" && stored.hash.startsWith(hash);
  });
}

/**
 * The commit that a series which was put on the branch's tip ends with. The tree is what would come of the series now: it
 * only counts where nothing would change any more.
 */
async function findReplay(
  pool: GitServerPool,
  { patches, targetHead }: PatchSeriesCheck,
  tree: string,
  signal: AbortSignal,
): Promise<GitCommit | undefined> {
  const head = await pool.getFullTree(targetHead, signal);
  if (head?.commit.tree !== tree) return undefined;
  return findCommitOf(patches.at(-1), await pool.getCommitHistory(targetHead, APPLIED_DEPTH, signal));
}

/** What seems to have become of a patch on the branch: whoever applies patches makes new commits. */
function findCommitOf(
  patch: PatchEvent | undefined,
  history: readonly GitCommit[] | undefined,
): GitCommit | undefined {
  const author = patch && patchIdentity(patch, "author");
  if (!author) return undefined;
  const likely = history?.filter(
    (commit) => commit.author.timestamp === author.timestamp && commit.author.email === author.email,
  );
  // Scripts make several commits in one second, and whoever applies a patch may give it another title.
  return likely?.find(({ message }) => commitSubject(message) === patch.subject) ?? likely?.[0];
}

/** Undefined when nobody knows where the series begins. */
async function mergeSeries(
  pool: GitServerPool,
  { patches, base, targetHead, cloneUrls }: PatchSeriesCheck,
  signal: AbortSignal,
): Promise<ReadyMerge | AlreadyMerged | PatchApplyFailure | undefined> {
  if (base === undefined) return undefined;
  const merged = await mergePatchChain(pool, { patches, base, targetHead, fallbackUrls: cloneUrls }, signal);
  if ("reason" in merged) return merged;
  const comparison = await compareCommits(pool, targetHead, base, {
    signal,
    fallbackUrls: cloneUrls,
  });
  if (comparison === "unread" || comparison === "aborted")
    throw new Error("Could not read the history of the target branch from the git server");
  if (typeof comparison === "string" || comparison.mergeBases[0] !== base) {
    return {
      reason:
        "Patch base commit is not on the default branch — the patch was authored against a different codebase",
      conflicts: [],
    };
  }
  const { tree, mergedTip, objects, allHashesVerified } = merged;
  const since = comparison.baseOnlyCommits;
  if (since.some(({ hash }) => hash === mergedTip))
    return { status: "already-merged", landing: findLanding(mergedTip, targetHead, since) };
  const merge = { targetHead, tree, mergedTip, objects };
  return {
    status: "ready",
    merge,
    commits: readCommits(objects),
    behindCount: since.length,
    allHashesVerified,
  };
}
