import { decodeFileName } from "../objects/file-name-bytes";
import { SYMBOLIC_LINK_MODE } from "../objects/tree-objects";
import type { PoolReads } from "./pool-reads";

/** Links may lead to links, also in a circle. */
const MOST_LINKS = 5;

/** The path that a symbolic link names by its content; undefined when that is outside of the repository. */
export function linkTarget(linkPath: string, content: Uint8Array): string | undefined {
  const target = decodeFileName(content);
  if (target.startsWith("/")) return undefined;
  const path = linkPath.split("/").slice(0, -1);
  for (const segment of target.split("/")) {
    if (segment === "..") {
      if (path.pop() === undefined) return undefined;
    } else if (segment !== "" && segment !== ".") path.push(segment);
  }
  return path.join("/");
}

/**
 * The file that stands at a path or that a symbolic link there leads to, with its own path. Null when there is none,
 * undefined when no server gave it.
 */
export async function readThroughLinks(
  pool: PoolReads,
  commitId: string,
  path: string,
  signal: AbortSignal,
): Promise<{ path: string; data: Uint8Array } | null | undefined> {
  let at: string | undefined = path;
  for (let links = 0; at && links <= MOST_LINKS; links++) {
    const found = await pool.getObjectByPath(commitId, at, signal);
    if (!found) return found;
    const { data, mode } = found;
    if (!data) return null;
    if (mode !== SYMBOLIC_LINK_MODE) return { path: at, data };
    at = linkTarget(at, data);
  }
  return null;
}
