import { encodePathSegment, encodeReadablePath } from "./path-segments";

/** The page of a directory or file at a branch, tag or commit. */
export function treeUrl(basePath: string, ref: string, path = ""): string {
  return `${basePath}/tree/${encodeReadablePath(path ? `${ref}/${path}` : ref)}`;
}

/** The page of the commits that led to a branch, tag or commit; without one, to the default branch. */
export function commitsUrl(basePath: string, ref = ""): string {
  return `${basePath}/commits${ref && `/${encodeReadablePath(ref)}`}`;
}

/**
 * The page of a commit, below a repository or a pull request. Whoever proposes something names its commits: what they
 * write there must not lead anywhere else.
 */
export function commitUrl(basePath: string, commitId: string): string {
  return `${basePath}/commit/${encodePathSegment(commitId)}`;
}

export function comparePath(basePath: string, baseRef: string, headRef: string): string {
  return `${basePath}/compare/${encodePathSegment(baseRef)}...${encodePathSegment(headRef)}`;
}
