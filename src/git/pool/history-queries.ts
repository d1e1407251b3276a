import {
  buildCommitComparison,
  type CommitComparison,
  compareHistoryDepths,
  findMergeBaseInHistories,
} from "../commit-graph";
import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import { headCommitOf } from "./clone-url-tracker";
import type { GitServerPool } from "./git-server-pool";

// Histories are read as far as a question needs them. Where they are too short to answer it, and when the
// signal aborts, the answer is undefined.

const HISTORY_DEPTH = 200;
const COMPARE_LIMIT = 200;
const MOST_COMMITS_BEHIND = 5_000;
const MOST_COMMITS_BY_TIME = 2_000;

type HistoryReader = Pick<GitServerPool, "getCommitHistory">;

async function readBoth(
  pool: HistoryReader,
  [a, b]: readonly [string, string],
  depth: number,
  signal: AbortSignal | undefined,
  fallbackUrls: readonly string[] | undefined,
): Promise<[GitCommit[], GitCommit[]] | undefined> {
  const [historyOfA, historyOfB] = await Promise.all([
    pool.getCommitHistory(a, depth, signal),
    pool.getCommitHistory(b, depth, signal, fallbackUrls),
  ]);
  return historyOfA && historyOfB && !signal?.aborted ? [historyOfA, historyOfB] : undefined;
}

/** The fallback URLs are those of the second commit. */
export async function findMergeBaseBetween(
  pool: HistoryReader,
  a: string,
  b: string,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
  depth = HISTORY_DEPTH,
): Promise<string | undefined> {
  if (a === b) return a;
  const histories = await readBoth(pool, [a, b], depth, signal, fallbackUrls);
  return histories && findMergeBaseInHistories(a, b, ...histories);
}

/** The fallback URLs are those of the head. Fails for an id that is no full commit id. */
export async function compareCommits(
  pool: Pick<GitServerPool, "getCommitHistory" | "getSingleCommit">,
  base: string,
  head: string,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
  limit = COMPARE_LIMIT,
): Promise<CommitComparison | undefined> {
  if (base === head) {
    const commit = await pool.getSingleCommit(base, signal, fallbackUrls);
    return (
      commit && {
        mergeBaseId: commit.hash,
        baseCommit: commit,
        headCommit: commit,
        baseOnlyCommits: [],
        headOnlyCommits: [],
      }
    );
  }
  for (const depth of compareHistoryDepths(limit)) {
    const histories = await readBoth(pool, [base, head], depth, signal, fallbackUrls);
    if (!histories) return undefined;
    const comparison = buildCommitComparison(base, head, ...histories, depth === limit);
    if (comparison) return comparison;
  }
  return undefined;
}

/** How many commits a head has beyond the target; undefined when the target is not in its history. */
export async function countCommitsBehind(
  pool: HistoryReader & Pick<GitServerPool, "getState" | "getSingleCommit">,
  target: string,
  signal?: AbortSignal,
  head?: string,
): Promise<number | undefined> {
  const start = head ?? pool.getState().authoritativeHead?.commitId;
  if (start === undefined) return undefined;
  if (start === target) return 0;
  const comparison = await compareCommits(pool, target, start, signal, undefined, MOST_COMMITS_BEHIND);
  return comparison?.mergeBaseId === target ? comparison.headOnlyCommits.length : undefined;
}

/** The commit that was the newest at that time (Unix seconds); for times before the first commit, that one. */
export async function findCommitBeforeTimestamp(
  pool: HistoryReader & Pick<GitServerPool, "getInfoRefs">,
  time: number,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const infoRefs = pool.getInfoRefs();
  const head = infoRefs && headCommitOf(infoRefs);
  if (head === undefined) return undefined;
  for (const depth of [HISTORY_DEPTH, MOST_COMMITS_BY_TIME]) {
    const history = await pool.getCommitHistory(head, depth, signal);
    if (!history || signal?.aborted) return undefined;
    const current = history.find((commit) => commitTimestamp(commit) <= time);
    if (current) return current.hash;
    const oldest = history.at(-1);
    if (oldest && history.length < depth && oldest.parents.length === 0) return oldest.hash;
  }
  return undefined;
}
