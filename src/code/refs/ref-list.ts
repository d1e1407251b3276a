import type { AuthoritativeRef, GitPoolState } from "@/git/pool/pool-state";
import type { SignedRef } from "@/git/pool/signed-refs";
import { compareNames } from "@/lib/name-order";
import { resolveRefAndPath } from "./ref-resolution";

/** A branch or tag, with the commit that it is shown at. */
export interface RefListItem {
  /** Without "refs/heads/" or "refs/tags/". */
  name: string;
  /** How addresses name it: in full where its short name means another ref. */
  linkName: string;
  /** The commit, also for an annotated tag. */
  hash: string;
  isBranch: boolean;
  isTag: boolean;
  isDefault: boolean;
  /** The id of the annotated tag itself. */
  rawTagOid?: string;
  /** What the maintainers signed for it, if they did. */
  signed?: SignedRef;
  /** Something is still to be read that may change the commit. */
  isPending?: boolean;
}

type EffectiveRefs = GitPoolState["effectiveRefs"];

export function shortRefName(name: string): string {
  return name.replace(/^refs\/(heads|tags)\//, "");
}

export function fullRefName({ name, isBranch }: Pick<RefListItem, "name" | "isBranch">): string {
  return `refs/${isBranch ? "heads" : "tags"}/${name}`;
}

function itemOf(
  fullName: string,
  ref: AuthoritativeRef,
  refs: EffectiveRefs,
  defaultBranch?: string,
): RefListItem {
  const name = shortRefName(fullName);
  const isBranch = fullName.startsWith("refs/heads/");
  const { commitId, tagId, signed, isPending } = ref;
  return {
    name,
    linkName: resolveRefAndPath(name, refs)?.fullName === fullName ? name : fullName,
    hash: commitId,
    isBranch,
    isTag: !isBranch,
    isDefault: isBranch && name === defaultBranch,
    rawTagOid: tagId,
    signed,
    isPending,
  };
}

const lists = new WeakMap<
  EffectiveRefs,
  { defaultBranch: string | undefined; items: readonly RefListItem[] }
>();

/** The branches and tags: the default branch first, then branches before tags. Made once: many have thousands. */
export function listRefs({
  effectiveRefs,
  defaultBranch,
}: Pick<GitPoolState, "effectiveRefs" | "defaultBranch">): readonly RefListItem[] {
  const known = lists.get(effectiveRefs);
  if (known?.defaultBranch === defaultBranch && known) return known.items;
  const items = [...effectiveRefs]
    .filter(([name]) => /^refs\/(heads|tags)\//.test(name))
    .map(([name, ref]) => itemOf(name, ref, effectiveRefs, defaultBranch))
    .sort(
      (a, b) =>
        Number(b.isDefault) - Number(a.isDefault) ||
        Number(b.isBranch) - Number(a.isBranch) ||
        compareNames(a.name, b.name),
    );
  lists.set(effectiveRefs, { defaultBranch, items });
  return items;
}
