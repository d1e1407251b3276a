import { type InfoRefs, PEELED, peeledRef } from "@/git/wire/ref-advertisement";

export interface RefListItem {
  /** Without "refs/heads/" or "refs/tags/". */
  name: string;
  /** The commit, also for an annotated tag. */
  hash: string;
  isBranch: boolean;
  isTag: boolean;
  isDefault: boolean;
  /** The id of the annotated tag itself. */
  rawTagOid?: string;
}

const byName = new Intl.Collator();

export function shortRefName(name: string): string {
  return name.replace(/^refs\/(heads|tags)\//, "");
}

/**
 * The branches and tags: the default branch first, then branches before tags. The default branch is the one
 * that HEAD names, unless the caller knows better.
 */
export function refsFromInfoRefs({ refs, symrefs }: InfoRefs, defaultBranch?: string): RefListItem[] {
  const defaultRef = defaultBranch === undefined ? symrefs.get("HEAD") : `refs/heads/${defaultBranch}`;
  const items: RefListItem[] = [];
  for (const [fullName, value] of refs) {
    const isBranch = fullName.startsWith("refs/heads/");
    const isTag = fullName.startsWith("refs/tags/");
    if (fullName.endsWith(PEELED) || !(isBranch || isTag)) continue;
    const hash = isTag ? (peeledRef(refs, fullName) ?? value) : value;
    items.push({
      name: shortRefName(fullName),
      hash,
      isBranch,
      isTag,
      isDefault: fullName === defaultRef,
      ...(hash !== value && { rawTagOid: value }),
    });
  }
  return items.sort(
    (a, b) =>
      Number(b.isDefault) - Number(a.isDefault) ||
      Number(b.isBranch) - Number(a.isBranch) ||
      byName.compare(a.name, b.name),
  );
}

/** Adds the branches and tags that only the signed state knows. */
export function mergeStateRefsIntoInfoRefs(
  infoRefs: InfoRefs,
  stateRefs: readonly { name: string; commitId: string }[] = [],
): InfoRefs {
  const missing = stateRefs.filter(
    ({ name, commitId }) => /^refs\/(heads|tags)\//.test(name) && commitId !== "" && !infoRefs.refs.has(name),
  );
  if (missing.length === 0) return infoRefs;
  const refs = new Map(infoRefs.refs);
  for (const { name, commitId } of missing) refs.set(name, commitId);
  return { ...infoRefs, refs };
}
