import type { RefListItem } from "../refs/ref-list";

const inLocalOrder = new Intl.Collator();

/** How far a branch and the default branch have moved apart, as far as that is known. */
interface Divergence {
  ahead?: number | undefined;
  behind?: number | undefined;
  noMergeBase?: boolean;
}

/** Branches that can be deleted come before those that can be merged, and those before the ones that need work. */
function divergenceRank(divergence: Divergence | undefined): number {
  if (divergence?.noMergeBase) return 5;
  const { ahead, behind } = divergence ?? {};
  if (ahead === undefined || behind === undefined) return 4;
  if (ahead === 0) return behind > 0 ? 0 : 1;
  return behind === 0 ? 2 : 3;
}

/** The default branch first. The divergences are keyed by full names: "refs/heads/main". */
export function sortBranchesForCompare<Branch extends Pick<RefListItem, "name" | "isDefault">>(
  branches: readonly Branch[],
  divergences: ReadonlyMap<string, Divergence>,
): Branch[] {
  const rankOf = ({ name }: Branch) => divergenceRank(divergences.get(`refs/heads/${name}`));
  return [...branches].sort(
    (a, b) =>
      Number(b.isDefault) - Number(a.isDefault) ||
      rankOf(a) - rankOf(b) ||
      inLocalOrder.compare(a.name, b.name),
  );
}

const countCommits = (count: number) => `${count} ${count === 1 ? "commit" : "commits"}`;

export function aheadBehindText(base: string, head: string, ahead: number, behind: number): string {
  if (ahead === 0 && behind === 0) return "These refs point to the same commit.";
  if (behind === 0) return `${head} is ${countCommits(ahead)} ahead of ${base}.`;
  if (ahead === 0) return `${head} is ${countCommits(behind)} behind ${base}.`;
  return `${head} is ${ahead} ahead and ${behind} behind ${base}.`;
}

type NamedRef = Pick<RefListItem, "name" | "isBranch">;

const fullNameOf = ({ name, isBranch }: NamedRef) => `refs/${isBranch ? "heads" : "tags"}/${name}`;

/** How an address names a ref: in full where the short name would mean another one. */
export function refSelectorValue(ref: NamedRef, refs: readonly NamedRef[]): string {
  const isAmbiguous =
    ref.name === "HEAD" || refs.some(({ name, isBranch }) => name === ref.name && isBranch !== ref.isBranch);
  return isAmbiguous ? fullNameOf(ref) : ref.name;
}

/** Whether an address that names `value` means this ref. */
export function refMatchesSelection(ref: NamedRef, refs: readonly NamedRef[], value: string): boolean {
  return (
    value === refSelectorValue(ref, refs) ||
    value === fullNameOf(ref) ||
    (value !== "HEAD" && ref.isBranch && ref.name === value)
  );
}
