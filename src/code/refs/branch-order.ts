import type { RefListItem } from "./ref-list";
import type { BranchDivergence } from "./use-branch-divergence";

const byName = new Intl.Collator();

/** What can be cleaned up comes first, what has nothing to do with the default branch last. */
function rank(divergence: BranchDivergence | undefined): number {
  if (divergence?.noMergeBase) return 5;
  const { ahead, behind } = divergence ?? {};
  if (ahead === undefined || behind === undefined) return 4;
  if (ahead > 0) return behind > 0 ? 3 : 2;
  return behind > 0 ? 0 : 1;
}

export function sortBranchesForCompare<T extends Pick<RefListItem, "name" | "isDefault">>(
  branches: readonly T[],
  divergence: ReadonlyMap<string, BranchDivergence>,
): T[] {
  const rankOf = ({ name, isDefault }: T) => (isDefault ? -1 : rank(divergence.get(`refs/heads/${name}`)));
  return branches.toSorted((a, b) => rankOf(a) - rankOf(b) || byName.compare(a.name, b.name));
}
