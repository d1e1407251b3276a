import { isFullCommitId } from "@/git/objects/commit-ids";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { objectIdsOf } from "@/git/wire/ref-advertisement";
import { branchName, branchRef, type RefName, tagRef } from "@/lib/ref-name";

export function hasBranches({ infoRefs }: CloneUrlState): boolean {
  return [...(infoRefs?.refs.keys() ?? [])].some((name) => branchName(name) !== undefined);
}

/** Takes the name of a branch or tag, short or in full, or a whole commit id. */
export function serverHasRef({ infoRefs }: CloneUrlState, ref: string): boolean {
  if (!infoRefs) return false;
  const { refs } = infoRefs;
  if (isFullCommitId(ref)) return objectIdsOf(refs).includes(ref);
  return [branchRef(ref), tagRef(ref), ref].some((name) => refs.has(name));
}

/** The ref that the page shows. */
export interface ShownRef {
  fullName: RefName;
  isDefault: boolean;
}

/** Whether a server has the shown ref; undefined without one, or while the server hasn't told its refs. */
export function serverHasShownRef(
  state: CloneUrlState | undefined,
  ref: ShownRef | undefined,
): boolean | undefined {
  return ref && state?.infoRefs?.refs.has(ref.fullName);
}
