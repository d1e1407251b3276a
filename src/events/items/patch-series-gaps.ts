import type { PatchEvent } from "./patch-event";

/** How many patches of a series aren't there, out of how many its author sent. */
export interface MissingPatches {
  readonly missing: number;
  readonly total: number;
}

/** The patches of a series come one by one: what is missing after this time is worth telling. */
export const PATCH_ARRIVAL_MS = 3_000;

/**
 * Tells by the numbers in the subjects ("[PATCH 2/3]") whether a series is whole. What was added to it later has numbers
 * of its own.
 */
export function missingPatches(series: readonly PatchEvent[]): MissingPatches | undefined {
  const found = new Map<number, Set<number>>();
  for (const { patchNumber } of series) {
    if (!patchNumber) continue;
    const { number, total } = patchNumber;
    const numbers = found.get(total) ?? new Set();
    found.set(total, numbers);
    if (number > 0) numbers.add(number);
  }
  for (const [total, numbers] of found)
    if (numbers.size < total) return { missing: total - numbers.size, total };
  return undefined;
}
