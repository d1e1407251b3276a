import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import { TooMuchDataError } from "../objects/git-data-error";
import { MissingRefError } from "./git-errors";

/** How many steps back the first request of a history goes. */
export const HISTORY_BATCH_SIZE = 15;
/** How much farther the next one goes after a full answer: a request costs more than a thousand commits. */
const BATCH_GROWTH = 8;
/** Enough for the side branches of busy histories, in a request that stays small. */
const MAX_TIPS_PER_REQUEST = 200;

/**
 * Whether a list is all there is to know of a history read with that maximum: it has the full length, or no
 * parent is missing. A list that ended earlier, at a stop commit or with the connection, must not pass for the
 * history, nor one with a gap, where `isMissing` names a parent that may belong among those listed. `isEnd` names
 * commits that are known to be nowhere: parents beyond the start of a shallow copy.
 */
export function isWholeHistory(
  commits: readonly GitCommit[],
  maximum: number,
  isEnd: (id: string) => boolean = () => false,
  isMissing: (id: string) => boolean = () => false,
): boolean {
  const listed = new Set(commits.map(({ hash }) => hash));
  const isFull = commits.length >= maximum;
  const isGap = (id: string) => !listed.has(id) && (!isFull || isMissing(id)) && !isEnd(id);
  // What follows the last commit of a full list was not asked for.
  return !(isFull ? commits.slice(0, -1) : commits).some(({ parents }) => parents.some(isGap));
}

export interface HistorySource {
  /** A commit that is in memory already. */
  peek(id: string): GitCommit | undefined;
  /** Asks a server for the commits at most `depth` steps from the tips, and remembers them. */
  fetch(tips: readonly string[], depth: number): Promise<readonly GitCommit[]>;
  /** A commit that the server was found to lack. */
  isMissing(id: string): boolean;
  markMissing(id: string): void;
}

/**
 * Walks from the tip over parents and gives at most `maximum` commits in the order of git's log: always the newest
 * that a commit before it leads to. So a longer walk begins with all that a shorter one gave. Parents of the stop
 * commit are not followed. A failure after the first commits ends the walk with those that were found.
 */
export async function walkCommitHistory(
  source: HistorySource,
  tip: string,
  maximum: number,
  stopCommit?: string,
): Promise<GitCommit[]> {
  const found: GitCommit[] = [];
  const seen = new Set([tip]);
  /** The commits that come into question as the next one, the newest last. */
  const candidates: GitCommit[] = [];
  let unread = [tip];
  const load = makeLoader(source);
  // A tip that was missing may have been pushed since; a parent beyond a shallow copy stays away.
  if (!source.peek(tip) && !(await load(unread, maximum))) return found;
  const isUnknown = (id: string) => !source.peek(id) && !source.isMissing(id);
  while (found.length < maximum) {
    for (;;) {
      for (const commit of unread.flatMap((id) => source.peek(id) ?? [])) insertByTime(candidates, commit);
      unread = unread.filter(isUnknown);
      if (unread.length === 0) break;
      // Any of them may be the next one.
      const steps = countFirstParents(found);
      const stepsLeft = Math.ceil(((maximum - found.length) * steps) / found.length) || maximum;
      const ends = findOpenEnds(source, candidates, maximum - found.length, stopCommit);
      // Another request costs more than some commits too many.
      const mostSteps = Math.min(Math.max(stepsLeft, HISTORY_BATCH_SIZE), maximum);
      if (!(await load([...new Set([...unread, ...ends])], mostSteps, steps))) return found;
    }
    const commit = candidates.pop();
    if (!commit) break;
    found.push(commit);
    if (commit.hash === stopCommit) continue;
    unread = commit.parents.filter((parent) => !seen.has(parent));
    for (const parent of unread) seen.add(parent);
  }
  return found;
}

/**
 * The unknown commits that the walk is about to come to. Asked for together they come once; a server that is asked for
 * one after the other sends what lies behind them again each time.
 */
function findOpenEnds(
  source: HistorySource,
  candidates: readonly GitCommit[],
  mostCommits: number,
  stopCommit: string | undefined,
): string[] {
  const ends = new Set<string>();
  const known = new Set(candidates.toReversed());
  for (const { hash, parents } of known) {
    for (const id of hash === stopCommit ? [] : parents) {
      const parent = source.peek(id);
      if (parent && known.size < mostCommits) known.add(parent);
      else if (!parent && !source.isMissing(id)) ends.add(id);
    }
  }
  return [...ends];
}

/** How many steps back a list goes along its first line: where branches are merged, each step brings several commits. */
function countFirstParents(commits: readonly GitCommit[]): number {
  let next = commits[0]?.hash;
  let count = 0;
  // Each commit stands before its parents.
  for (const { hash, parents } of commits) {
    if (hash !== next) continue;
    count++;
    next = parents[0];
  }
  return count;
}

/** Of equally old commits, the one that was inserted first stays nearer to the end. */
function insertByTime(commits: GitCommit[], commit: GitCommit): void {
  const time = (of: GitCommit | undefined) => commitTimestamp(of) ?? 0;
  let place = commits.length;
  while (place > 0 && time(commits[place - 1]) >= time(commit)) place--;
  commits.splice(place, 0, commit);
}

/** Gives a function that fetches the first of the wanted commits with others; false when the server failed. */
function makeLoader(source: HistorySource) {
  let batchSize = HISTORY_BATCH_SIZE;
  let tipCount = MAX_TIPS_PER_REQUEST;
  return async function load(wanted: readonly string[], mostSteps: number, leastSteps = 0): Promise<boolean> {
    batchSize = Math.max(batchSize, leastSteps);
    for (;;) {
      const tips = wanted.slice(0, tipCount);
      const depth = Math.min(batchSize, mostSteps);
      try {
        const commits = await source.fetch(tips, depth);
        for (const id of findMissing(commits, tips, depth)) source.markMissing(id);
        if (commits.length >= depth) batchSize *= BATCH_GROWTH;
        tipCount = Math.min(tipCount * 2, MAX_TIPS_PER_REQUEST);
        return true;
      } catch (failure) {
        if (failure instanceof MissingRefError) {
          const [missing] = tips;
          if (tips.length === 1 && missing) {
            source.markMissing(missing);
            return true;
          }
          // One missing commit fails the request for all: narrow it down.
          tipCount = Math.ceil(tips.length / 2);
        } else if (failure instanceof TooMuchDataError && depth > 1) {
          batchSize = Math.floor(depth / 2);
        } else {
          return false;
        }
      }
    }
  };
}

/** A server sends all it has within the depth: what its answer lacks there, it doesn't have. */
function findMissing(commits: readonly GitCommit[], tips: readonly string[], depth: number): string[] {
  const sent = new Map(commits.map((commit) => [commit.hash, commit]));
  const missing: string[] = [];
  const reached = new Set(tips);
  let ring = [...tips];
  for (let step = 0; step < depth && ring.length > 0; step++) {
    missing.push(...ring.filter((id) => !sent.has(id)));
    const parents = new Set(ring.flatMap((id) => sent.get(id)?.parents ?? []));
    ring = [...parents].filter((id) => !reached.has(id));
    for (const id of ring) reached.add(id);
  }
  return missing;
}
