import { shortCommitId } from "./objects/commit-ids";
import { type GitCommit, readCommitParents } from "./objects/commit-objects";
import { commitTimestamp } from "./objects/commit-text";
import { type PackableObject, ZERO_OBJECT_ID } from "./objects/git-objects";

interface CommitLinks {
  hash: string;
  parents: readonly string[];
}

/**
 * The commits where two lines of history parted, the nearest first. There are several when each merged the other one:
 * whoever merges them again, or shows what that would change, needs all.
 */
export type MergeBases = readonly [string, ...string[]];

export interface CommitComparison {
  mergeBases: MergeBases;
  /** No commit of one side can turn out to be in the other one too: good enough to be shown, but not to be merged. */
  isCertain: boolean;
  baseCommit: GitCommit;
  headCommit: GitCommit;
  /** Newest first, like the other list. */
  baseOnlyCommits: GitCommit[];
  headOnlyCommits: GitCommit[];
}

function byHash<Commit extends CommitLinks>(commits: readonly Commit[]): Map<string, Commit> {
  return new Map(commits.map((commit) => [commit.hash, commit]));
}

/** The fewest steps from the tip to each commit, nearest first. Unknown commits end the walk, but count. */
export function commitDistances(tip: string, commits: ReadonlyMap<string, CommitLinks>): Map<string, number> {
  const distances = new Map([[tip, 0]]);
  // A map hands out what is added while it is walked: it is the queue as well.
  for (const [id, distance] of distances) {
    for (const parent of commits.get(id)?.parents ?? []) {
      if (!distances.has(parent)) distances.set(parent, distance + 1);
    }
  }
  return distances;
}

/** An ancestor of another shared commit is never among them. */
function findMergeBases(
  fromBase: ReadonlyMap<string, number>,
  fromHead: ReadonlyMap<string, number>,
  commits: ReadonlyMap<string, CommitLinks>,
): MergeBases | undefined {
  const shared = [...fromBase.keys()].filter((id) => fromHead.has(id));
  // All that lies behind a shared commit is shared too, so its parents are all that must be struck out.
  const behind = new Set(shared.flatMap((id) => commits.get(id)?.parents ?? []));
  const distance = (id: string) => (fromBase.get(id) ?? 0) + (fromHead.get(id) ?? 0);
  const [nearest, ...others] = shared
    .filter((id) => !behind.has(id))
    .sort((a, b) => distance(a) - distance(b));
  return nearest === undefined ? undefined : [nearest, ...others];
}

/**
 * Tells how recent commits may be. One without a time can't be newer than what stands on it, and counts as just as old;
 * where nothing does, it may be of today.
 */
function timesOf(commits: ReadonlyMap<string, GitCommit>): (commit: GitCommit) => number {
  const found = new Map<GitCommit, number>();
  const dated: { commit: GitCommit; time: number }[] = [];
  for (const commit of commits.values()) {
    const time = commitTimestamp(commit);
    if (time !== undefined) dated.push({ commit, time });
  }
  // Times may be too early, so that of the newest which leads to it counts.
  if (dated.length < commits.size) dated.sort((a, b) => b.time - a.time);
  for (const { commit, time } of dated.length < commits.size ? dated : []) {
    const undated = [commit];
    for (const { parents } of undated) {
      for (const id of parents) {
        const parent = commits.get(id);
        if (!parent || found.has(parent) || commitTimestamp(parent) !== undefined) continue;
        found.set(parent, time);
        undated.push(parent);
      }
    }
  }
  return (commit) => commitTimestamp(commit) ?? found.get(commit) ?? Infinity;
}

export function newestFirst(commits: readonly GitCommit[]): GitCommit[] {
  const timeOf = timesOf(byHash(commits));
  return commits.toSorted((a, b) => timeOf(b) - timeOf(a));
}

/**
 * How recent what lies beyond the end of a history may be: -Infinity when no parent of its commits is missing. A commit
 * is never newer than those that stand on it, but its own date may be years too early, so that of its child counts.
 */
export function newestBeyond(history: readonly GitCommit[], commits: ReadonlyMap<string, GitCommit>): number {
  const timeOf = timesOf(commits);
  const childTimes = new Map<string, number>();
  for (const commit of history) {
    const time = timeOf(commit);
    for (const parent of commit.parents)
      childTimes.set(parent, Math.min(time, childTimes.get(parent) ?? Infinity));
  }
  let newest = -Infinity;
  for (const commit of history) {
    if (commit.parents.every((parent) => commits.has(parent))) continue;
    newest = Math.max(newest, timeOf(commit), childTimes.get(commit.hash) ?? -Infinity);
  }
  return newest;
}

/** How old the oldest of them may be. One without a time is newer than its parents. */
function oldestOf(ids: readonly string[], commits: ReadonlyMap<string, GitCommit>): number {
  const asked = new Set(ids);
  let oldest = Infinity;
  for (const id of asked) {
    const commit = commits.get(id);
    const time = commitTimestamp(commit);
    if (time !== undefined) oldest = Math.min(oldest, time);
    else if (!commit?.parents.some((parent) => asked.has(parent)))
      oldest = Math.min(
        oldest,
        Math.max(
          ...(commit?.parents ?? []).map((parent) => commitTimestamp(commits.get(parent)) ?? -Infinity),
        ),
      );
  }
  return oldest;
}

/**
 * Undefined when the commits are too few to compare the two.
 */
export function buildCommitComparison(
  base: string,
  head: string,
  commits: ReadonlyMap<string, GitCommit>,
): CommitComparison | undefined {
  const inBase = commitDistances(base, commits);
  const inHead = commitDistances(head, commits);
  const mergeBases = findMergeBases(inBase, inHead, commits);
  const baseCommit = commits.get(base);
  const headCommit = commits.get(head);
  if (!mergeBases || !baseCommit || !headCommit) return undefined;
  const baseOnly = [...inBase.keys()].filter((id) => !inHead.has(id));
  const headOnly = [...inHead.keys()].filter((id) => !inBase.has(id));
  const commitsOf = (ids: readonly string[]) => newestFirst(ids.flatMap((id) => commits.get(id) ?? []));
  const baseOnlyCommits = commitsOf(baseOnly);
  const headOnlyCommits = commitsOf(headOnly);
  if (baseOnlyCommits.length < baseOnly.length || headOnlyCommits.length < headOnly.length) return undefined;
  // What lies beyond may lead back to a commit that only one side seems to have, or to the merge base.
  const beyond = newestBeyond([...commits.values()], commits);
  const isCertain =
    beyond === -Infinity || beyond < oldestOf([...baseOnly, ...headOnly, ...mergeBases], commits);
  return { mergeBases, isCertain, baseCommit, headCommit, baseOnlyCommits, headOnlyCommits };
}

/**
 * The commit by which a branch got the tip of another one: their merge, or the tip itself where the branch went on from
 * it. The commits are the tip and all that the branch has gained since.
 */
export function findLanding(tip: string, head: string, commits: readonly GitCommit[]): GitCommit | undefined {
  const children = new Map<string, string[]>();
  for (const { hash, parents } of commits) {
    for (const parent of parents) {
      const known = children.get(parent);
      if (known) known.push(hash);
      else children.set(parent, [hash]);
    }
  }
  const leadingToIt = new Set([tip]);
  for (const id of leadingToIt) for (const child of children.get(id) ?? []) leadingToIt.add(child);
  const known = byHash(commits);
  let landing: GitCommit | undefined;
  for (let id: string | undefined = head; id && leadingToIt.has(id); id = landing?.parents[0])
    landing = known.get(id);
  return landing;
}

const COMPARE_HISTORY_DEPTHS = [15, 60, 240, 960];

/** How much history to read for a comparison, one try after the other: most branches parted recently. */
export function compareHistoryDepths(limit: number): number[] {
  return [...COMPARE_HISTORY_DEPTHS.filter((depth) => depth < limit), limit];
}

/** Leaves out the given commits and their ancestors, as far as the list shows them. */
export function excludeCommitsReachableFrom<Commit extends CommitLinks>(
  commits: readonly Commit[],
  hashes: readonly string[],
): Commit[] {
  const known = byHash(commits);
  const reachable = new Set(hashes.flatMap((hash) => [...commitDistances(hash, known).keys()]));
  return commits.filter((commit) => !reachable.has(commit.hash));
}

/** The commits among objects that are to be pushed. */
export function commitsAmong(objects: readonly PackableObject[]): Map<string, CommitLinks> {
  const commits = objects.filter(({ type }) => type === "commit");
  return new Map(commits.map(({ hash, data }) => [hash, { hash, parents: readCommitParents(data) }]));
}

/** Refuses a new branch tip that would drop commits of the branch. */
export function assertFastForward(
  objects: readonly PackableObject[],
  currentTip: string | undefined,
  newTip: string,
): void {
  if (!currentTip || currentTip === ZERO_OBJECT_ID || currentTip === newTip) return;
  if (commitDistances(newTip, commitsAmong(objects)).has(currentTip)) return;
  throw new Error(
    `Refusing to push: the new tip ${shortCommitId(newTip)} does not descend from the current branch tip ` +
      `${shortCommitId(currentTip)} (it is not in the new tip's ancestry). Pushing it would orphan commits on ` +
      "the branch — a non-fast-forward update. This usually indicates an incorrect merge base; aborting " +
      "before any history is lost.",
  );
}
