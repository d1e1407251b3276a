import { encodePathSegment, encodeReadablePath } from "./path-segments";

/** The page of a directory or file at a branch, tag or commit. */
export function treeUrl(basePath: string, ref: string, path = ""): string {
  return `${basePath}/tree/${encodeReadablePath(path ? `${ref}/${path}` : ref)}`;
}

export function comparePath(basePath: string, baseRef: string, headRef: string): string {
  return `${basePath}/compare/${encodePathSegment(baseRef)}...${encodePathSegment(headRef)}`;
}
