import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { type Contents, diffStoredFile, idsToRead } from "./diff-stored-file";
import type { ChangedFile, FileDiff, StoredFile } from "./file-diff";
import { findAlikeFiles, findMovedFiles } from "./find-renames";
import { diffTreeFiles } from "./tree-diff";

type Change = ChangedFile<StoredFile>;

/** What changed between two commits, as far as it is known. */
export interface CommitDiff {
  changes: readonly ChangedFile[];
  /** What happened to the first of them, or to all. */
  files: readonly FileDiff[];
}

export interface CommitRange {
  /** The newer one. */
  tipCommitId: string;
  baseCommitId: string;
  /** Further servers that may have the commits, such as that of a pull request's author. */
  fallbackUrls?: readonly string[] | undefined;
}

async function readContents(
  changes: readonly Change[],
  pool: GitServerPool,
  signal: AbortSignal,
  fallbackUrls: readonly string[] | undefined,
): Promise<Contents> {
  const ids = [...new Set(changes.flatMap(idsToRead))];
  const contents = await pool.getBlobs(ids, signal, fallbackUrls);
  signal.throwIfAborted();
  const unread = changes.filter((change) => idsToRead(change).some((id) => !contents.has(id))).length;
  if (unread > 0) {
    throw new Error(
      `The git servers did not give the content of ${unread} of ${changes.length} changed files.`,
    );
  }
  return contents;
}

/** Few at first, then many more each time: so people see the first ones soon, and the page isn't always drawing. */
const FIRST_SHOWN = 20;
const MORE_SHOWN = 5;

/** What happened to each file, once the contents were read; some of them may turn out to have been moved. */
export function* diffFiles(
  read: readonly Change[],
  contents: Contents,
  show: (diff: CommitDiff) => void = () => {},
): Generator<void, CommitDiff> {
  const changes = yield* findAlikeFiles(read, contents);
  const files: FileDiff[] = [];
  let nextShown = FIRST_SHOWN;
  for (const change of changes) {
    files.push(yield* diffStoredFile(change, contents));
    yield;
    if (files.length < nextShown) continue;
    nextShown *= MORE_SHOWN;
    show({ changes, files: [...files] });
  }
  return { changes, files };
}

/** The diffs read last, for those who come back. What an account read in private isn't among them. */
const finished = new Map<string, CommitDiff>();
const MOST_FINISHED_LINES = 100_000;

const keyOf = ({ tipCommitId, baseCommitId }: CommitRange) => `${tipCommitId}:${baseCommitId}`;

function keepFinished(range: CommitRange, diff: CommitDiff): void {
  finished.set(keyOf(range), diff);
  let lines = 0;
  for (const [key, { files }] of [...finished].reverse()) {
    for (const file of files) if ("hunks" in file) lines += file.additions + file.deletions;
    if (lines > MOST_FINISHED_LINES) finished.delete(key);
  }
}

export function finishedCommitDiff(range: CommitRange, pool: GitServerPool): CommitDiff | undefined {
  return pool.cache.persistent ? finished.get(keyOf(range)) : undefined;
}

/** Which files differ between two commits. Undefined when no server has the commits. */
export async function readChangedFiles(
  { tipCommitId, baseCommitId, fallbackUrls }: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<readonly Change[] | undefined> {
  const commits = await pool.getCommitRange(tipCommitId, baseCommitId, signal, fallbackUrls);
  if (!commits) return undefined;
  const differing = await workInSlices(diffTreeFiles(commits.baseTree, commits.tipTree), signal);
  return workInSlices(findMovedFiles(differing), signal);
}

/** What happened to a single file. */
export async function readFileDiff(
  change: Change,
  pool: GitServerPool,
  signal: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<FileDiff> {
  const contents = await readContents([change], pool, signal, fallbackUrls);
  return workInSlices(diffStoredFile(change, contents), signal);
}

/**
 * Reads what changed between two commits, and tells it as `git diff` does; `show` is told of the files as they are
 * found. Undefined when no server has the commits.
 */
export async function readCommitDiff(
  range: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
  show: (diff: CommitDiff) => void,
): Promise<CommitDiff | undefined> {
  const changes = await readChangedFiles(range, pool, signal);
  if (!changes) return undefined;
  signal.throwIfAborted();
  show({ changes, files: [] });
  const contents = await readContents(changes, pool, signal, range.fallbackUrls);
  const diff = await workInSlices(diffFiles(changes, contents, show), signal);
  if (pool.cache.persistent) keepFinished(range, diff);
  return diff;
}
