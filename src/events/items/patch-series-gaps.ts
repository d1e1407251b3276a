import type { PatchEvent } from "./patch-event";
import type { PatchRevisionChain } from "./patch-revisions";

/** How many patches of a series have no place in what is shown, out of how many its author sent. */
export interface MissingPatches {
  readonly missing: number;
  readonly total: number;
  /** They came, and nothing says whether they still count. */
  readonly areInDoubt: boolean;
}

/**
 * Tells whether a version of a series is whole. Nothing is missing between two patches of which one stands on the commit
 * of the other; else the numbers in their subjects tell ("[PATCH 2/3]"), which begin anew with each mailing.
 */
export function missingPatches({
  chain,
  leftOut,
}: Pick<PatchRevisionChain, "chain" | "leftOut">): MissingPatches | undefined {
  const patches = chain.filter(({ isCoverLetter }) => !isCoverLetter);
  const unseen = [...patches, undefined].reduce(
    (sum, patch, i) => sum + missingBetween(patches[i - 1], patch),
    0,
  );
  const announced = patches.length === 0 ? (chain[0]?.patchNumber?.total ?? 0) : 0;
  const neverCame = unseen + announced;
  const missing = neverCame || leftOut.length;
  return missing > 0 ? { missing, total: patches.length + missing, areInDoubt: neverCame === 0 } : undefined;
}

function missingBetween(before: PatchEvent | undefined, after: PatchEvent | undefined): number {
  if (before?.commitId !== undefined && before.commitId === after?.parentCommitId) return 0;
  const [last, next] = [before?.patchNumber, after?.patchNumber];
  if (last && next && last.total === next.total && last.number < next.number)
    return next.number - last.number - 1;
  return (last ? last.total - last.number : 0) + (next ? next.number - 1 : 0);
}
