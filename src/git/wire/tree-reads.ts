import { isDoneWithin } from "@/lib/done-within";
import type { GitObjectCache } from "../cache/object-cache";
import { GitDataError, TooMuchDataError } from "../objects/git-data-error";
import { packObjectType } from "../objects/packfile-reader";
import { type FullTree, type GitTree, materializeFullTrees, materializeTree } from "../objects/tree-objects";
import { RefusedRequestError } from "./git-errors";
import type { GitServer } from "./server-access";
import {
  type CommitPart,
  type CommitsWithTrees,
  fetchCommitsWithTrees,
  type ObjectFilter,
} from "./upload-pack";

/** What the files that come along with a root may take, taken out of their pack. */
const MOST_SMALL_FILES_BYTES = 1024 ** 2;

/**
 * For these questions git looks at every folder, in each place where it lies: a few kilobytes of folders that hold each
 * other many times keep it busy for ever. With most repositories that takes less time than a second question would.
 */
const WALK_PATIENCE_MS = 1_000;

/** The root with what lies in it but for large files: one of these tells what the repository is about. */
async function readRootWithFiles(server: GitServer, commitId: string, signal: AbortSignal): Promise<GitTree> {
  const filter: ObjectFilter = "combine:tree:2+blob:limit=32k";
  try {
    const part = { depth: 1, filter, mostBytes: MOST_SMALL_FILES_BYTES };
    const answer = await filtered(server, filter, () => requestTrees(server, [commitId], part, signal));
    if (answer) return await keepTree(server, commitId, 0, answer);
  } catch (failure) {
    if (!(failure instanceof TooMuchDataError)) throw failure;
  }
  return readTo(server, commitId, 0, "tree:1", signal);
}

async function readTo(
  server: GitServer,
  commitId: string,
  depth: number,
  filter: ObjectFilter,
  signal?: AbortSignal,
): Promise<GitTree> {
  const answer = await filtered(server, filter, () =>
    requestTrees(server, [commitId], { depth: 1, filter }, signal),
  );
  return answer ? keepTree(server, commitId, depth, answer) : readWhole(server, commitId);
}

const readWhole = async (server: GitServer, commitId: string): Promise<FullTree> =>
  treeOf(commitId, await readFullTrees(server, [commitId]));

async function keepTree(
  { access: { cache } }: GitServer,
  commitId: string,
  depth: number,
  { commits, objects }: CommitsWithTrees,
): Promise<GitTree> {
  const roots = new Map(commits.map((commit) => [commit.hash, commit.tree]));
  const tree = await materializeTree(treeOf(commitId, roots), objects, depth);
  cache.putTree(commitId, depth, tree);
  keepFiles(cache, objects, () => new Set(tree.files.map(({ hash }) => hash)));
  return tree;
}

/**
 * A commit's tree, at least down to that depth: 0 is the root's own entries. Like the next one, it fails when the server
 * doesn't supply all of it, and puts the tree and its commit into the cache.
 */
export function readTree(
  server: GitServer,
  commitId: string,
  depth: number,
  signal?: AbortSignal,
): Promise<GitTree> {
  const { access, url, onSlow } = server;
  const read = async (tellSlow: () => void) => {
    const asked = { ...server, onSlow: tellSlow };
    const end = new AbortController();
    const tree =
      depth === 0
        ? readRootWithFiles(asked, commitId, end.signal)
        : readTo(asked, commitId, depth, `combine:tree:${depth + 1}+blob:none`, end.signal);
    if (await isDoneWithin(WALK_PATIENCE_MS, tree)) return tree;
    const other = depth === 0 ? readTo(asked, commitId, 0, "tree:1") : readWhole(asked, commitId);
    const first = await Promise.any([tree, other]).catch(() => tree);
    end.abort();
    return first;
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
    const request = (filter?: ObjectFilter) =>
      requestTrees({ ...server, onSlow: tellSlow }, commitIds, { depth: steps, filter });
    return keepFullTrees(
      server,
      (await filtered(server, "blob:none", () => request("blob:none"))) ?? (await request()),
    );
  };
  return access.fullTreeRequests.join([url, steps, ...commitIds].join(" "), read, { signal, onSlow });
}

function treeOf<Tree>(commitId: string, trees: ReadonlyMap<string, Tree>): Tree {
  const tree = trees.get(commitId);
  if (tree === undefined) throw new GitDataError(`commit object not found: ${commitId}`);
  return tree;
}

/** Undefined from a server that doesn't know the filter: some say that they filter, but not by everything. */
async function filtered<T>(
  { access: { refusedFilters }, url, capabilities }: GitServer,
  filter: ObjectFilter,
  request: () => Promise<T>,
): Promise<T | undefined> {
  // Whatever the depth, it is the same filter.
  const refusal = `${url} ${filter.replace(/\d+/, "")}`;
  if (!capabilities.includes("filter") || refusedFilters.has(refusal)) return undefined;
  try {
    return await request();
  } catch (failure) {
    if (!(failure instanceof RefusedRequestError)) throw failure;
    refusedFilters.add(refusal);
    return undefined;
  }
}

async function requestTrees(
  server: GitServer,
  commitIds: readonly string[],
  part: CommitPart,
  signal?: AbortSignal,
): Promise<CommitsWithTrees> {
  const { access } = server;
  const end = access.operationSignal(signal);
  const answer = await access.send(server, end, (to) => fetchCommitsWithTrees(to, commitIds, part, end));
  access.cache.putCommits(answer.commits);
  return answer;
}

/** Files that came along with their trees would have to be asked for next. */
function keepFiles(
  cache: GitObjectCache,
  objects: CommitsWithTrees["objects"],
  idsInTrees: () => ReadonlySet<string>,
): void {
  const files = [...objects.values()].filter((object) => packObjectType(object) === "blob");
  if (files.length === 0) return;
  const ids = idsInTrees();
  cache.putBlobs(files.filter(({ hash }) => ids.has(hash)));
}

async function keepFullTrees(
  { access: { cache } }: GitServer,
  { commits, objects }: CommitsWithTrees,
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
    cache.fullTrees.put([[hash, tree]]);
  }
  keepFiles(cache, objects, () => collectFileIds(trees.values()));
  return byCommit;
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
