import { isFullCommitId } from "@/git/objects/commit-ids";
import { type InfoRefs, peeledRef } from "@/git/wire/ref-advertisement";

export interface RefAndPath {
  /** The full name of the ref, or a commit id. */
  refPath: string;
  hash: string;
  /** Empty for the root. */
  path: string;
}

/** The branch or tag of that name, in full or short. A branch goes before a tag of the same name. */
function findRef({ refs }: InfoRefs, text: string): { refPath: string; hash: string } | undefined {
  const names = text.startsWith("refs/") ? [text] : [`refs/heads/${text}`, `refs/tags/${text}`];
  for (const refPath of names) {
    const hash = peeledRef(refs, refPath);
    if (hash !== undefined) return { refPath, hash };
  }
  return undefined;
}

/**
 * Splits what follows "tree/" in an address. Names of refs may hold slashes, so the longest beginning that
 * names a ref wins; a commit id goes before all of them.
 */
export function resolveRefAndPath(text: string, infoRefs: InfoRefs): RefAndPath | undefined {
  const segments = text.split("/");
  const [first = "", ...afterFirst] = segments;
  if (isFullCommitId(first)) {
    return { refPath: first, hash: first.toLowerCase(), path: afterFirst.join("/") };
  }
  for (let length = segments.length; length > 0; length--) {
    const ref = findRef(infoRefs, segments.slice(0, length).join("/"));
    if (ref) return { ...ref, path: segments.slice(length).join("/") };
  }
  return undefined;
}

/** The commit whose history is asked for: a text that names no ref is taken for a commit id. */
export function resolveHistoryRef(ref: string, infoRefs: InfoRefs): string | undefined {
  return findRef(infoRefs, ref)?.hash ?? (ref.startsWith("refs/") ? undefined : ref);
}

export interface CompareRefResolution {
  requested: string;
  commitId: string;
  /** Missing for a commit id, and for a HEAD that no server names. */
  fullName?: string;
  kind: "head" | "commit" | "branch" | "tag";
}

export function resolveCompareRef(
  requested: string | undefined,
  infoRefs: InfoRefs | undefined,
  headCommit?: string,
): CompareRefResolution | undefined {
  if (!requested || !infoRefs) return undefined;
  if (requested === "HEAD") {
    const fullName = infoRefs.symrefs.get("HEAD");
    const commitId = (fullName && infoRefs.refs.get(fullName)) ?? headCommit;
    return commitId ? { requested, commitId, fullName, kind: "head" } : undefined;
  }
  if (isFullCommitId(requested)) return { requested, commitId: requested.toLowerCase(), kind: "commit" };
  const ref = findRef(infoRefs, requested);
  const kind = /^refs\/(heads|tags)\//.exec(ref?.refPath ?? "")?.[1];
  if (!ref || !kind) return undefined;
  return { requested, commitId: ref.hash, fullName: ref.refPath, kind: kind === "heads" ? "branch" : "tag" };
}
