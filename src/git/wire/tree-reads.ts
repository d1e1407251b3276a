import { idleTime } from "@/lib/hand-back-thread";
import { FULL_TREE_DEPTH } from "../cache/object-cache-storage";
import { packObjectType } from "../objects/packfile-reader";
import { type GitTree, materializeTree } from "../objects/tree-objects";
import { GitFetchError } from "./git-errors";
import type { GitServer, ServerAccess } from "./server-access";
import { type CommitTreeObjects, fetchCommitTreeObjects } from "./upload-pack";

/**
 * A commit's tree down to that depth: 0 is the root's entries only. The commit comes along into the cache. Fails
 * when the server doesn't supply them.
 */
export async function readTree(
  server: GitServer,
  commitId: string,
  depth: number,
  signal?: AbortSignal,
): Promise<GitTree> {
  const objects = await readTreeObjects(server, commitId, signal);
  const tree = await materializeTree(rootTreeOf(commitId, objects), objects.objects, depth);
  server.access.cache.putTree(commitId, depth, tree);
  return tree;
}

/** A commit with all its trees, in one request for all who ask. */
export async function readTreeObjects(
  server: GitServer,
  commitId: string,
  signal?: AbortSignal,
): Promise<CommitTreeObjects> {
  const { access, url } = server;
  const { cache, lifecycleSignal, treeRequests } = access;
  const request = async () => {
    const { commit, ...trees } = await access.send(server, lifecycleSignal, (to) =>
      fetchCommitTreeObjects(to, commitId, lifecycleSignal),
    );
    cache.putCommit(commit);
    // Servers that can't leave out the files have sent them all.
    cache.putBlobs([...trees.objects.values()].filter((object) => packObjectType(object) === "blob"));
    cache.putTreeObjects(commitId, trees);
    buildWholeTreeLater(access, commitId, trees).catch((error: unknown) =>
      console.warn("[git] a tree could not be read in full:", error),
    );
    return trees;
  };
  return cache.peekTreeObjects(commitId) ?? treeRequests.join(`${url} ${commitId}`, request, signal);
}

/** So that browsing deeper needs no further request: the rest of the tree is built while the page is idle. */
async function buildWholeTreeLater(
  { cache, lifecycleSignal }: ServerAccess,
  commitId: string,
  objects: CommitTreeObjects,
): Promise<void> {
  await idleTime();
  if (lifecycleSignal.aborted) return;
  if (!cache.peekTree(commitId, FULL_TREE_DEPTH)) {
    const tree = await materializeTree(rootTreeOf(commitId, objects), objects.objects);
    if (!lifecycleSignal.aborted) cache.putTree(commitId, FULL_TREE_DEPTH, tree);
  }
  cache.dropTreeObjects(commitId);
}

function rootTreeOf(commitId: string, { objects, rootTreeHash }: CommitTreeObjects) {
  const root = objects.get(rootTreeHash);
  if (root) return root;
  throw new GitFetchError(`root tree object not found for commit ${commitId}`, "packfile-error", false);
}
