import { GitDataError } from "../objects/git-data-error";
import { type PackObject, packObjectType } from "../objects/packfile-reader";
import { type FullTree, type GitTree, materializeFullTrees, materializeTree } from "../objects/tree-objects";
import { RefusedRequestError } from "./git-errors";
import type { GitServer } from "./server-access";
import { type CommitsWithTrees, fetchCommitsWithTrees, type ObjectFilter } from "./upload-pack";

type TreeAnswer = CommitsWithTrees & { filter: ObjectFilter | undefined };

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
    const answer = await requestTrees({ ...server, onSlow: tellSlow }, [commitId], [part, "blob:none"]);
    const rootId = answer.commits.find(({ hash }) => hash === commitId)?.tree;
    if (rootId === undefined) throw new GitDataError(`commit object not found: ${commitId}`);
    if (answer.filter !== part) await keepFullTrees(server, answer);
    const tree = await materializeTree(rootId, answer.objects, depth);
    access.cache.putTree(commitId, depth, tree);
    return tree;
  };
  return access.treeRequests.join(`${url} ${commitId} ${depth}`, read, { signal, onSlow });
}

/** The trees of all the commits in one request; what they have in common comes once. With `steps` 2, their parents' too. */
export function readFullTrees(
  server: GitServer,
  commitIds: readonly string[],
  signal?: AbortSignal,
  steps: 1 | 2 = 1,
): Promise<ReadonlyMap<string, FullTree>> {
  const { access, url, onSlow } = server;
  const read = async (tellSlow: () => void) => {
    const answer = await requestTrees({ ...server, onSlow: tellSlow }, commitIds, ["blob:none"], steps);
    return keepFullTrees(server, answer);
  };
  return access.fullTreeRequests.join([url, steps, ...commitIds].join(" "), read, { signal, onSlow });
}

/** Asks for as little as the server lets: not all know every filter, and some have none and send all files. */
async function requestTrees(
  server: GitServer,
  commitIds: readonly string[],
  filters: readonly ObjectFilter[],
  steps = 1,
): Promise<TreeAnswer> {
  const { access, url, capabilities } = server;
  const { cache, lifecycleSignal, refusedFilters } = access;
  const request = async (filter?: ObjectFilter): Promise<TreeAnswer> => {
    const answer = await access.send(server, lifecycleSignal, (to) =>
      fetchCommitsWithTrees(to, commitIds, { depth: steps, filter }, lifecycleSignal),
    );
    cache.putCommits(answer.commits);
    return { ...answer, filter };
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

async function keepFullTrees(
  { access: { cache } }: GitServer,
  { commits, objects, filter }: TreeAnswer,
): Promise<Map<string, FullTree>> {
  const trees = await materializeFullTrees(
    commits.map(({ tree }) => tree),
    objects,
  );
  const byCommit = new Map<string, FullTree>();
  for (const { hash, tree: rootId } of commits) {
    const tree = trees.get(rootId);
    if (!tree) continue;
    byCommit.set(hash, tree);
    cache.putFullTree(hash, tree);
  }
  if (!filter) {
    const fileIds = collectFileIds(trees.values());
    cache.putBlobs([...objects.values()].filter((object) => isWantedFile(object, fileIds)));
  }
  return byCommit;
}

function isWantedFile(object: PackObject, fileIds: ReadonlySet<string>): boolean {
  return packObjectType(object) === "blob" && fileIds.has(object.hash);
}

/** Equal subtrees are one object, and are looked at once. */
function collectFileIds(roots: Iterable<FullTree>): Set<string> {
  const ids = new Set<string>();
  const trees = new Set(roots);
  for (const { directories, files } of trees) {
    for (const { hash } of files) ids.add(hash);
    for (const { content } of directories) trees.add(content);
  }
  return ids;
}
