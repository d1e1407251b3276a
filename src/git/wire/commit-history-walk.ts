import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import { isBigBatchError, MissingRefError } from "./git-errors";

/** How many steps back the first request of a history goes. */
export const HISTORY_BATCH_SIZE = 15;
/** How much farther the next one goes after a full answer: a request costs more than a thousand commits. */
const BATCH_GROWTH = 8;
/** Enough for the side branches of busy histories, in a request that stays small. */
const MAX_TIPS_PER_REQUEST = 200;

/**
 * Whether a list is all there is to know of a history read with that maximum: it has the full length, or no
 * parent is missing. A list that ended earlier, at a stop commit or with the connection, must not pass for the
 * history. `isEnd` names commits that are known to be nowhere: parents beyond the start of a shallow copy.
 */
export function isWholeHistory(
  commits: readonly GitCommit[],
  maximum: number,
  isEnd: (id: string) => boolean = () => false,
): boolean {
  if (commits.length >= maximum) return true;
  const listed = new Set(commits.map(({ hash }) => hash));
  return commits.every(({ parents }) => parents.every((parent) => listed.has(parent) || isEnd(parent)));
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
 * Walks breadth-first from the tip over parents and gives at most `maximum` commits, newest first. Parents of
 * the stop commit are not followed. A failure after the first commits ends the walk with those that were found.
 */
export async function walkCommitHistory(
  source: HistorySource,
  tip: string,
  maximum: number,
  stopCommit?: string,
): Promise<GitCommit[]> {
  const found: GitCommit[] = [];
  const queue = [tip];
  const queued = new Set(queue);
  const load = makeLoader(source, Math.min(HISTORY_BATCH_SIZE, maximum));
  // A tip that was missing may have been pushed since; a parent beyond a shallow copy stays away.
  const isUnknown = (id: string) => !source.peek(id) && (id === tip || !source.isMissing(id));
  for (let next = 0; next < queue.length && found.length < maximum; next++) {
    const id = queue[next] ?? tip;
    if (isUnknown(id) && !(await load(queue.slice(next).filter(isUnknown), maximum - found.length))) break;
    const commit = source.peek(id);
    if (!commit) continue;
    found.push(commit);
    if (id === stopCommit) continue;
    for (const parent of commit.parents) {
      if (queued.has(parent)) continue;
      queued.add(parent);
      queue.push(parent);
    }
  }
  const time = (commit: GitCommit) => commitTimestamp(commit) || 0;
  return found.sort((a, b) => time(b) - time(a));
}

/** Gives a function that fetches the first of the wanted commits with others; false when the server failed. */
function makeLoader(source: HistorySource, firstBatchSize: number) {
  let batchSize = firstBatchSize;
  let tipCount = MAX_TIPS_PER_REQUEST;
  return async function load(wanted: readonly string[], mostSteps: number): Promise<boolean> {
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
        } else if (isBigBatchError(failure) && depth > 1) {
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
