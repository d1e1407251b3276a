import { handBackThread } from "@/lib/hand-back-thread";
import { unique } from "@/lib/sets";
import {
  buildCommitComparison,
  type CommitComparison,
  commitDistances,
  compareHistoryDepths,
  newestBeyond,
  newestFirst,
} from "../commit-graph";
import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import type { GitServerPool } from "./git-server-pool";

/** Why a question about histories has no answer. */
export type NoAnswer =
  | "aborted"
  /** No server gave enough of them: they may later. */
  | "unread"
  /** They were read to their first commits, and share none. */
  | "unrelated"
  /** The answer lies farther back than was to be read. */
  | "too-far"
  /** The answer lies in commits that no server has, as beyond the start of a shallow copy. */
  | "missing";

const HISTORY_DEPTH = 200;
/** So far back may lines of history have parted that are compared or merged. */
export const MOST_COMMITS_APART = 5_000;
const MOST_COMMITS_BY_TIME = 2_000;

export type HistoryReader = Pick<GitServerPool, "getCommitHistory" | "isWholeHistory">;

/** A commit, and the way to what led to it: at least `depth` commits, the newest first, or all there are. */
export interface ComparedCommit {
  id: string;
  readHistory: (depth: number) => Promise<readonly GitCommit[] | undefined>;
}

export function comparedCommit(
  pool: HistoryReader,
  id: string,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
): ComparedCommit {
  const readHistory = async (depth: number) => {
    const history = await pool.getCommitHistory(id, depth, signal, fallbackUrls);
    return history && pool.isWholeHistory(history, depth) ? history : undefined;
  };
  return { id, readHistory };
}

/** So much is read at once for many comparisons: some of them will need it. */
const LEAST_SHARED = 960;

/** The same for many comparisons with one commit: what one of them has read serves all. */
export function sharedCommit({ id, readHistory }: ComparedCommit): ComparedCommit {
  let longest: { depth: number; history: Promise<readonly GitCommit[] | undefined> } | undefined;
  const read = async (wanted: number) => {
    const depth = Math.max(wanted, LEAST_SHARED);
    if (!longest || longest.depth < depth) longest = { depth, history: readHistory(depth) };
    const { history } = longest;
    const found = await history;
    if (!found && longest.history === history) longest = undefined;
    return found;
  };
  return { id, readHistory: read };
}

interface ComparisonOptions {
  signal?: AbortSignal | undefined;
  /** How much of each history may be read. */
  limit?: number | undefined;
}

/**
 * Compares two commits by as little of their histories as it takes: most branches parted recently. Of an old branch
 * and a new one, only the history of the new one is read back to where they may meet. The limit may leave doubts.
 */
export async function compareHistories(
  base: ComparedCommit,
  head: ComparedCommit,
  { signal, limit = MOST_COMMITS_APART }: ComparisonOptions = {},
): Promise<CommitComparison | NoAnswer> {
  const depths = compareHistoryDepths(limit);
  const last = depths.length - 1;
  let [baseStep, headStep] = [0, 0];
  for (;;) {
    const [baseDepth, headDepth] = [depths[baseStep] ?? limit, depths[headStep] ?? limit];
    const [baseHistory, headHistory] = await Promise.all([
      base.readHistory(baseDepth),
      head.readHistory(headDepth),
    ]);
    // What many comparisons have waited for comes to all of them at once.
    await handBackThread();
    if (signal?.aborted) return "aborted";
    if (!baseHistory || !headHistory) return "unread";
    const commits = new Map([...baseHistory, ...headHistory].map((commit) => [commit.hash, commit]));
    const [beyondBase, beyondHead] = [newestBeyond(baseHistory, commits), newestBeyond(headHistory, commits)];
    const isWhole = Math.max(beyondBase, beyondHead) === -Infinity;
    // Only what is newer can lead to what was read of the other.
    const readsBase = !isWhole && beyondBase >= beyondHead;
    const readsHead = !isWhole && beyondHead >= beyondBase;
    const isCut =
      (readsBase && baseHistory.length < baseDepth) || (readsHead && headHistory.length < headDepth);
    const isEnd =
      !(readsBase || readsHead) || (readsBase && baseStep === last) || (readsHead && headStep === last);
    const comparison = buildCommitComparison(base.id, head.id, commits);
    if (comparison && (comparison.isCertain || (isEnd && !isCut))) return comparison;
    if (isCut) return "missing";
    if (isEnd) return isWhole ? "unrelated" : "too-far";
    if (readsBase) baseStep++;
    if (readsHead) headStep++;
  }
}

/** Two branches that parted less than so many commits ago are compared by what has mostly been read already. */
const NEAR = 15;

/**
 * Compares two commits to show the result, not to merge them: where it would take long histories to prove it, it is what a
 * git server says.
 */
export async function compareToShow(
  pool: HistoryReader & Pick<GitServerPool, "getSingleCommit" | "getCommits" | "getCommitsBeyond">,
  base: string,
  head: string,
  signal: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<CommitComparison | NoAnswer> {
  const near = await compareCommits(pool, base, head, { signal, fallbackUrls, limit: NEAR });
  const isDone = typeof near === "string" ? near === "aborted" || near === "unrelated" : near.isCertain;
  if (isDone) return near;
  const told = await askForComparison(pool, base, head, signal);
  return told ?? compareCommits(pool, base, head, { signal, fallbackUrls });
}

/** Undefined when no server can tell. */
async function askForComparison(
  pool: Pick<GitServerPool, "getCommits" | "getCommitsBeyond">,
  base: string,
  head: string,
  signal: AbortSignal,
): Promise<CommitComparison | NoAnswer | undefined> {
  const [ends, ofBase, ofHead] = await Promise.all([
    pool.getCommits([base, head], signal),
    pool.getCommitsBeyond([base], [head], MOST_COMMITS_APART, signal),
    pool.getCommitsBeyond([head], [base], MOST_COMMITS_APART, signal),
  ]);
  if (signal.aborted) return "aborted";
  const [baseCommit, headCommit] = [ends.get(base), ends.get(head)];
  if (!baseCommit || !headCommit || !ofBase || !ofHead) return undefined;
  if (typeof ofBase === "number" || typeof ofHead === "number") return "too-far";
  // Where dates are years wrong, git also sends commits that both sides have.
  const commits = new Map([...ofBase, ...ofHead].map((commit) => [commit.hash, commit]));
  const [inBase, inHead] = [commitDistances(base, commits), commitDistances(head, commits)];
  const baseOnlyCommits = newestFirst(ofBase.filter(({ hash }) => !inHead.has(hash)));
  const headOnlyCommits = newestFirst(ofHead.filter(({ hash }) => !inBase.has(hash)));
  const [leftByBase, leftByHead] = [findPartings(base, baseOnlyCommits), findPartings(head, headOnlyCommits)];
  if (leftByBase.size + leftByHead.size === 0) return "unrelated";
  const shared = [...leftByHead].filter((id) => leftByBase.has(id));
  const [nearest, ...others] = (await leaveOutAncestors(pool, shared, signal)) ?? [];
  if (nearest === undefined) return undefined;
  return {
    mergeBases: [nearest, ...others],
    isCertain: false,
    baseCommit,
    headCommit,
    baseOnlyCommits,
    headOnlyCommits,
  };
}

/** Where the commits that only one side has lead to others: the two can have parted nowhere else. */
function findPartings(tip: string, ownCommits: readonly GitCommit[]): Set<string> {
  const own = new Set(ownCommits.map(({ hash }) => hash));
  return new Set([tip, ...ownCommits.flatMap(({ parents }) => parents)].filter((id) => !own.has(id)));
}

/** Leaves out those that others lead to. */
async function leaveOutAncestors(
  pool: Pick<GitServerPool, "getCommits" | "getCommitsBeyond">,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<readonly string[] | undefined> {
  if (ids.length < 2) return ids;
  const parents = [...(await pool.getCommits(ids, signal)).values()].flatMap((commit) => commit.parents);
  const left = await pool.getCommitsBeyond(ids, unique(parents), ids.length, signal);
  if (typeof left !== "object") return undefined;
  return newestFirst(left).map(({ hash }) => hash);
}

/** The fallback URLs are those of the head. Fails for an id that is no full commit id. */
export async function compareCommits(
  pool: HistoryReader & Pick<GitServerPool, "getSingleCommit">,
  base: string,
  head: string,
  options: ComparisonOptions & { fallbackUrls?: readonly string[] | undefined } = {},
): Promise<CommitComparison | NoAnswer> {
  const { signal, fallbackUrls } = options;
  if (base !== head) {
    const sides = [
      comparedCommit(pool, base, signal),
      comparedCommit(pool, head, signal, fallbackUrls),
    ] as const;
    return compareHistories(...sides, options);
  }
  const commit = await pool.getSingleCommit(base, signal, fallbackUrls);
  if (signal?.aborted) return "aborted";
  if (!commit) return "unread";
  return {
    mergeBases: [commit.hash],
    isCertain: true,
    baseCommit: commit,
    headCommit: commit,
    baseOnlyCommits: [],
    headOnlyCommits: [],
  };
}

/**
 * How many commits a head has beyond the target; undefined when the target is not in its history. The fallback URLs are
 * those of the target.
 */
export async function countCommitsBehind(
  pool: HistoryReader & Pick<GitServerPool, "getState">,
  target: string,
  signal?: AbortSignal,
  head = pool.getState().authoritativeHead?.commitId,
  fallbackUrls?: readonly string[],
): Promise<number | NoAnswer | undefined> {
  if (head === undefined) return "unread";
  if (head === target) return 0;
  const sides = [
    comparedCommit(pool, target, signal, fallbackUrls),
    comparedCommit(pool, head, signal),
  ] as const;
  const comparison = await compareHistories(...sides, { signal });
  if (typeof comparison === "string") return comparison;
  return comparison.mergeBases[0] === target ? comparison.headOnlyCommits.length : undefined;
}

/** The commit that was the newest at that time (Unix seconds); for times before the first commit, that one. */
export async function findCommitBeforeTimestamp(
  pool: HistoryReader & Pick<GitServerPool, "getState">,
  time: number,
  signal?: AbortSignal,
): Promise<GitCommit | NoAnswer> {
  const head = pool.getState().authoritativeHead?.commitId;
  if (head === undefined) return "unread";
  for (const depth of [HISTORY_DEPTH, MOST_COMMITS_BY_TIME]) {
    const history = await comparedCommit(pool, head, signal).readHistory(depth);
    if (signal?.aborted) return "aborted";
    if (!history) return "unread";
    const first = history.length < depth ? history.at(-1) : undefined;
    const found = history.find((commit) => (commitTimestamp(commit) ?? Infinity) <= time) ?? first;
    if (found) return found;
  }
  return "too-far";
}
