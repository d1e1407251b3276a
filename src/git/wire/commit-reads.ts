import { historyKey } from "../cache/object-cache";
import { type GitCommit, parseCommitObject } from "../objects/commit-objects";
import type { PackableObject } from "../objects/git-objects";
import { type PackObject, packObjectType, toPackableObject } from "../objects/packfile-reader";
import { parseTreeEntries } from "../objects/tree-objects";
import { type HistorySource, isWholeHistory, walkCommitHistory } from "./commit-history-walk";
import type { GitServer } from "./server-access";
import {
  buildWantRequest,
  type CommitsOrCount,
  commitsIn,
  fetchCommitsBeyond,
  fetchHistory,
  findAmong,
  negotiateCapabilities,
  postUploadPack,
} from "./upload-pack";

/**
 * Commits alone: those at most `depth` steps from one of the tips. They are in the cache from then on. The parts of a
 * page often begin with the same ones.
 */
function readCommitsFrom(
  server: GitServer,
  tips: readonly string[],
  depth: number,
  signal: AbortSignal,
): Promise<GitCommit[]> {
  const { access, url, onSlow } = server;
  const read = async (tellSlow: () => void) => {
    const asked = { ...server, onSlow: tellSlow };
    const end = access.lifecycleSignal;
    const objects = await access.sendTimed(asked, end, (to) => fetchHistory(to, tips, depth, end));
    const commits = commitsIn(objects);
    access.cache.putCommits(commits);
    return commits;
  };
  return access.commitRequests.join([url, depth, ...tips].join(" "), read, { signal, onSlow });
}

/** Those of the commits that the server has, and what led to them, in as few requests as possible. */
export async function readCommits(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
  depth = 1,
): Promise<Map<string, GitCommit>> {
  const commits = await findAmong(
    ids,
    (some) => readCommitsFrom(server, some, depth, signal),
    () => server.access.listRefTargets(server.url),
  );
  return new Map(commits.map((commit) => [commit.hash, commit]));
}

/**
 * All commits that the tips lead to and the others don't, or only how many when there are more than that. Undefined from
 * a server that can't tell: one with a part of the history would say that a commit stands beside what stands on it.
 */
export async function readCommitsBeyond(
  server: GitServer,
  tips: readonly string[],
  others: readonly string[],
  mostCommits: number,
  signal: AbortSignal,
): Promise<CommitsOrCount | undefined> {
  if (server.isShallow !== false) return undefined;
  return server.access.send(server, signal, (to) =>
    fetchCommitsBeyond(to, tips, others, mostCommits, signal),
  );
}

/** Newest first. A history that lacks something, beyond the stop commit or because of the connection, is not kept. */
export async function readCommitHistory(
  server: GitServer,
  tip: string,
  maximum: number,
  signal: AbortSignal,
  stopCommit?: string,
): Promise<GitCommit[] | undefined> {
  const { access, url } = server;
  const { cache } = access;
  const source: HistorySource = {
    peek: (id) => cache.commits.peek(id),
    isMissing: (id) => access.isMissing(url, id),
    markMissing: (id) => access.markMissing(url, id),
    fetch: (tips, depth) => readCommitsFrom(server, tips, depth, signal),
  };
  const commits = await walkCommitHistory(source, tip, maximum, stopCommit);
  if (signal.aborted || commits.length === 0) return undefined;
  const listed = new Set(commits.map(({ hash }) => hash));
  const stop = commits.find(({ hash }) => hash === stopCommit);
  const isCut = stop?.parents.some((parent) => !listed.has(parent)) ?? false;
  const isMissing = (id: string) => !cache.commits.peek(id) && access.isMissing(url, id);
  if (!isCut && isWholeHistory(commits, maximum, undefined, isMissing)) {
    cache.histories.put([[historyKey(tip, maximum), commits]]);
  }
  return commits;
}

/**
 * A commit or tag with all that it leads to, file contents included, as a push sends them; but for what somebody has who
 * has the others.
 */
export async function readPackableObjects(
  server: GitServer,
  id: string,
  have: readonly string[],
  signal: AbortSignal,
): Promise<PackableObject[]> {
  const { access, capabilities } = server;
  const request = buildWantRequest([id], negotiateCapabilities(capabilities), { have });
  const objects = await access.send(server, signal, (to) => postUploadPack(to, request, signal));
  const packable = reachableFrom(id, objects);
  access.cache.putBlobs(packable.filter(({ type }) => type === "blob"));
  access.cache.putCommits(packable.filter(({ type }) => type === "commit").flatMap(parseKnownCommit));
  return packable;
}

/** Those of the objects that the first one leads to: what a server sent unasked is not passed on. */
function reachableFrom(id: string, objects: ReadonlyMap<string, PackObject>): PackableObject[] {
  const reached = new Set([id]);
  // A set hands out what is added while it is walked: it is the queue as well.
  for (const next of reached) {
    const object = objects.get(next);
    for (const link of object ? linksOf(object) : []) reached.add(link);
  }
  return [...objects.values()].flatMap((object) =>
    reached.has(object.hash) ? (toPackableObject(object) ?? []) : [],
  );
}

function linksOf(object: PackObject): string[] {
  const type = packObjectType(object);
  if (type === "blob") return [];
  if (type === "tree") return parseTreeEntries(object.data).map(({ hash }) => hash);
  const [header = ""] = new TextDecoder().decode(object.data).split("\n\n", 1);
  return [...header.matchAll(/^(?:tree|parent|object) (\S+)$/gm)].flatMap(
    ([, id]) => id?.toLowerCase() ?? [],
  );
}

/** Commits that can't be read are passed on all the same: git took them once. */
function parseKnownCommit({ data, hash }: PackableObject): GitCommit[] {
  try {
    return [parseCommitObject(data, hash)];
  } catch {
    return [];
  }
}
