import type { RefListItem } from "../refs/ref-list";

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
