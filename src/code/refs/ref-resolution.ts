import { isFullCommitId } from "@/git/objects/commit-ids";
import type { AuthoritativeRef, GitPoolState } from "@/git/pool/pool-state";
import { branchName, branchRef, isRefName, type RefName, shortRefName, tagRef } from "@/lib/ref-name";

type EffectiveRefs = GitPoolState["effectiveRefs"];

export interface RefAndPath {
  /** Missing for a commit id. */
  fullName?: RefName;
  commitId: string;
  /** Something is still to be read that may change the commit. */
  isPending: boolean;
  /** Empty for the root. */
  path: string;
}

/** The branch or tag of that name, in full or short. A branch goes before a tag of the same name. */
function findRef(refs: EffectiveRefs, text: string, isWanted: (ref: AuthoritativeRef) => boolean) {
  const names = text !== "HEAD" && isRefName(text) ? [text] : [branchRef(text), tagRef(text)];
  for (const fullName of names) {
    const ref = refs.get(fullName);
    if (ref && isWanted(ref)) return { fullName, ref };
  }
  return undefined;
}

/** What was signed goes first: else any server could put a ref of its own where an address means a signed one. */
const ORDER = [
  ({ signed }: AuthoritativeRef) => signed !== undefined,
  ({ signed }: AuthoritativeRef) => signed === undefined,
];

/**
 * Splits what follows "tree/" in an address. Names of refs may hold slashes, so the longest beginning that
 * names a ref wins; a commit id goes before all of them.
 */
export function resolveRefAndPath(text: string, refs: EffectiveRefs): RefAndPath | undefined {
  const segments = text.split("/");
  const [first = "", ...afterFirst] = segments;
  if (isFullCommitId(first)) {
    return { commitId: first.toLowerCase(), isPending: false, path: afterFirst.join("/") };
  }
  for (const isWanted of ORDER) {
    for (let length = segments.length; length > 0; length--) {
      const found = findRef(refs, segments.slice(0, length).join("/"), isWanted);
      if (!found) continue;
      const { commitId, isPending = false } = found.ref;
      return { fullName: found.fullName, commitId, isPending, path: segments.slice(length).join("/") };
    }
  }
  return undefined;
}

/** The ref or commit that a text names, and nothing besides. */
function resolveRef(text: string, refs: EffectiveRefs): RefAndPath | undefined {
  const found = resolveRefAndPath(text, refs);
  return found?.path === "" ? found : undefined;
}

export interface CompareRefResolution {
  requested: string;
  commitId: string;
  /** Missing for a commit id, and for a HEAD that no server names. */
  fullName?: RefName;
  kind: "head" | "commit" | "branch" | "tag";
}

export function resolveCompareRef(
  requested: string | undefined,
  { effectiveRefs, defaultBranch }: Pick<GitPoolState, "effectiveRefs" | "defaultBranch">,
  headCommit?: string,
): CompareRefResolution | undefined {
  if (!requested) return undefined;
  if (requested === "HEAD") {
    const fullName = defaultBranch === undefined ? undefined : branchRef(defaultBranch);
    const commitId = (fullName && effectiveRefs.get(fullName)?.commitId) ?? headCommit;
    return commitId ? { requested, commitId, fullName, kind: "head" } : undefined;
  }
  const found = resolveRef(requested, effectiveRefs);
  if (!found) return undefined;
  const { fullName, commitId } = found;
  if (fullName === undefined) return { requested, commitId, kind: "commit" };
  if (shortRefName(fullName) === fullName) return undefined;
  return { requested, commitId, fullName, kind: branchName(fullName) === undefined ? "tag" : "branch" };
}
