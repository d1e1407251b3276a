import { isFullCommitId } from "@/git/objects/commit-ids";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { objectIdsOf } from "@/git/wire/ref-advertisement";

/** The full names of the branches that a server has. */
export function serverBranchNames({ infoRefs }: CloneUrlState): string[] {
  return [...(infoRefs?.refs.keys() ?? [])].filter((name) => name.startsWith("refs/heads/"));
}

/** Takes the name of a branch or tag, short or in full, or a whole commit id. */
export function serverHasRef({ infoRefs }: CloneUrlState, ref: string): boolean {
  if (!infoRefs) return false;
  const { refs } = infoRefs;
  if (isFullCommitId(ref)) return objectIdsOf(refs).includes(ref);
  return [`refs/heads/${ref}`, `refs/tags/${ref}`, ref].some((name) => refs.has(name));
}
