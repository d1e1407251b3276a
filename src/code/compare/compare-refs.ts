import { countedText, formatCount } from "@/lib/number-text";
import { fullRefName, type RefListItem } from "../refs/ref-list";

const countCommits = (count: number) => countedText(count, "commit");

export function aheadBehindText(base: string, head: string, ahead: number, behind: number): string {
  if (ahead === 0 && behind === 0) return "These refs point to the same commit.";
  if (behind === 0) return `${head} is ${countCommits(ahead)} ahead of ${base}.`;
  if (ahead === 0) return `${head} is ${countCommits(behind)} behind ${base}.`;
  return `${head} is ${formatCount(ahead)} ahead and ${formatCount(behind)} behind ${base}.`;
}

type NamedRef = Pick<RefListItem, "name" | "isBranch">;

const isAmbiguous = (ref: NamedRef, refs: readonly NamedRef[]) =>
  ref.name === "HEAD" || refs.some(({ name, isBranch }) => name === ref.name && isBranch !== ref.isBranch);

/** How an address names a ref: in full where the short name would mean another one. */
export function refSelectorValue(ref: NamedRef, refs: readonly NamedRef[]): string {
  return isAmbiguous(ref, refs) ? fullRefName(ref) : ref.name;
}

/** Whether an address that names `value` means this ref. A branch goes before a tag of the same name. */
export function refMatchesSelection(ref: NamedRef, refs: readonly NamedRef[], value: string): boolean {
  if (value === fullRefName(ref)) return true;
  return value !== "HEAD" && value === ref.name && (ref.isBranch || !isAmbiguous(ref, refs));
}
