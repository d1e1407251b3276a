import type { GitCommit } from "../objects/commit-objects";
import { type PackObject, packObjectType } from "../objects/packfile-reader";
import { type FullTree, type GitTree, materializeFullTree, materializeTree } from "../objects/tree-objects";
import { RefusedRequestError } from "./git-errors";
import type { GitServer } from "./server-access";
import { fetchCommitWithTrees, type ObjectFilter } from "./upload-pack";

interface TreeAnswer {
  commit: GitCommit;
  objects: ReadonlyMap<string, PackObject>;
  filter: ObjectFilter | undefined;
}

/**
 * A commit's tree down to that depth: 0 is the root's own entries. Like the next one, it fails when the server doesn't
 * supply all of it, and puts the tree and its commit into the cache.
 */
export function readTree(
  server: GitServer,
  commitId: string,
  depth: number,
  signal?: AbortSignal,
): Promise<GitTree> {
  const { access, url, onSlow } = server;
  const read = async (tellSlow: () => void) => {
    const part: ObjectFilter = `combine:tree:${depth + 1}+blob:none`;
    const answer = await requestTrees({ ...server, onSlow: tellSlow }, commitId, [part, "blob:none"]);
    if (answer.filter !== part) return keepFullTree(server, answer);
    const tree = await materializeTree(answer.commit.tree, answer.objects, depth);
    access.cache.putTree(commitId, depth, tree);
    return tree;
  };
  return access.treeRequests.join(`${url} ${commitId} ${depth}`, read, { signal, onSlow });
}

export function readFullTree(server: GitServer, commitId: string, signal?: AbortSignal): Promise<FullTree> {
  const { access, url, onSlow } = server;
  const read = async (tellSlow: () => void) =>
    keepFullTree(server, await requestTrees({ ...server, onSlow: tellSlow }, commitId, ["blob:none"]));
  return access.fullTreeRequests.join(`${url} ${commitId}`, read, { signal, onSlow });
}

/** Asks for as little as the server lets: not all know every filter, and some have none and send all files. */
async function requestTrees(
  server: GitServer,
  commitId: string,
  filters: readonly ObjectFilter[],
): Promise<TreeAnswer> {
  const { access, url, capabilities } = server;
  const { cache, lifecycleSignal, refusedFilters } = access;
  const request = async (filter?: ObjectFilter): Promise<TreeAnswer> => {
    const { commit, objects } = await access.send(server, lifecycleSignal, (to) =>
      fetchCommitWithTrees(to, commitId, filter, lifecycleSignal),
    );
    cache.putCommit(commit);
    return { commit, objects, filter };
  };
  for (const filter of capabilities.includes("filter") ? filters : []) {
    // Whatever the depth, it is the same filter.
    const refusal = `${url} ${filter.replace(/\d+/, "")}`;
    if (refusedFilters.has(refusal)) continue;
    try {
      return await request(filter);
    } catch (failure) {
      if (!(failure instanceof RefusedRequestError)) throw failure;
      refusedFilters.add(refusal);
    }
  }
  return request();
}

async function keepFullTree(
  { access: { cache } }: GitServer,
  { commit, objects, filter }: TreeAnswer,
): Promise<FullTree> {
  const tree = await materializeFullTree(commit.tree, objects);
  cache.putFullTree(commit.hash, tree);
  if (!filter) {
    const fileIds = collectFileIds(tree);
    cache.putBlobs([...objects.values()].filter((object) => isWantedFile(object, fileIds)));
  }
  return tree;
}

function isWantedFile(object: PackObject, fileIds: ReadonlySet<string>): boolean {
  return packObjectType(object) === "blob" && fileIds.has(object.hash);
}

/** Equal subtrees are one object, and are looked at once. */
function collectFileIds(root: FullTree): Set<string> {
  const ids = new Set<string>();
  const trees = new Set([root]);
  for (const { directories, files } of trees) {
    for (const { hash } of files) ids.add(hash);
    for (const { content } of directories) trees.add(content);
  }
  return ids;
}
