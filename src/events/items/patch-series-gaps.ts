import type { PatchRevisionChain } from "./patch-revisions";

/** How many patches of a series have no place in what is shown, out of how many its author sent. */
export interface MissingPatches {
  readonly missing: number;
  readonly total: number;
}

/**
 * Tells whether a version of a series is whole: by the numbers in the subjects ("[PATCH 2/3]"), and by what else was
 * sent. What was added to it later has numbers of its own.
 */
export function missingPatches({
  chain,
  leftOut,
}: Pick<PatchRevisionChain, "chain" | "leftOut">): MissingPatches | undefined {
  const found = new Map<number, Set<number>>();
  for (const { patchNumber } of chain) {
    if (!patchNumber) continue;
    const { number, total } = patchNumber;
    const numbers = found.get(total) ?? new Set();
    found.set(total, numbers);
    if (number > 0) numbers.add(number);
  }
  for (const [total, numbers] of found)
    if (numbers.size < total) return { missing: total - numbers.size, total };
  const shown = chain.filter(({ isCoverLetter }) => !isCoverLetter).length;
  return leftOut.length > 0 ? { missing: leftOut.length, total: shown + leftOut.length } : undefined;
}
