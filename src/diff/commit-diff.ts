import { scopedMemo } from "@/git/cache/scoped-memo";
import type { MergeBases } from "@/git/commit-graph";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { type Contents, diffStoredFile, idsToRead } from "./diff-stored-file";
import { type ChangedFile, countChangedLines, type FileDiff, type StoredFile } from "./file-diff";
import { findAlikeFiles, findMovedFiles } from "./find-renames";
import { readMergeBaseTree } from "./merging/merge-base-tree";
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
  /** What it is compared with: its parent, or where its line of history parted from another one. */
  bases: MergeBases;
  /** Further servers that may have the commits, such as that of a pull request's author. */
  fallbackUrls?: readonly string[] | undefined;
}

async function readContents(
  changes: readonly Change[],
  known: Contents,
  pool: GitServerPool,
  signal: AbortSignal,
  fallbackUrls: readonly string[] | undefined,
): Promise<Contents> {
  const ids = new Set(changes.flatMap(idsToRead).filter((id) => !known.has(id)));
  const contents = new Map([...known, ...(await pool.getBlobs([...ids], signal, fallbackUrls))]);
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

const MOST_KEPT_LINES = 100_000;

/** The diffs read last, for those who come back. */
const finished = scopedMemo<CommitDiff>(MOST_KEPT_LINES, ({ files }) => countChangedLines(files));

const keyOf = ({ tipCommitId, bases }: CommitRange) => `${tipCommitId}:${bases}`;

export function finishedCommitDiff(range: CommitRange, pool: GitServerPool): CommitDiff | undefined {
  return finished(pool.cache.scope).peek(keyOf(range));
}

interface DifferingFiles {
  changes: readonly Change[];
  /** Some contents, those included that no server has: what several bases were merged into. */
  known: Contents;
}

async function findDifferingFiles(
  { tipCommitId, bases, fallbackUrls }: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<DifferingFiles | undefined> {
  const commits = await pool.getCommitRange(tipCommitId, bases[0], signal, fallbackUrls);
  if (!commits) return undefined;
  const base =
    bases.length === 1
      ? { tree: commits.baseTree, contents: new Map() }
      : await readMergeBaseTree(pool, bases, "show", signal, fallbackUrls);
  if (!base) return undefined;
  const differing = await workInSlices(diffTreeFiles(base.tree, commits.tipTree), signal);
  return { changes: await workInSlices(findMovedFiles(differing), signal), known: base.contents };
}

/** Of more files that came or went, nobody reads all contents only to count them, or to show a few lines. */
const MOST_READ_FOR_MOVES = 300;

/** Finds also the files that were changed while they were moved, which only contents tell. */
async function findAllMoved(
  { changes, known }: DifferingFiles,
  { fallbackUrls }: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<readonly Change[]> {
  const unpaired = changes.filter(({ before, after }) => !before || !after);
  const mayBeMoved = unpaired.some(({ before }) => before) && unpaired.some(({ after }) => after);
  if (!mayBeMoved || unpaired.length > MOST_READ_FOR_MOVES) return changes;
  const contents = await readContents(unpaired, known, pool, signal, fallbackUrls);
  return workInSlices(findAlikeFiles(changes, contents), signal);
}

/** Which files differ in a range of commits. Undefined when no server has them. */
export async function readChangedFiles(
  range: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<readonly Change[] | undefined> {
  const differing = await findDifferingFiles(range, pool, signal);
  return differing && findAllMoved(differing, range, pool, signal);
}

/** What happened to a single file; undefined when nothing did. */
export async function readFileDiff(
  range: CommitRange,
  isWanted: (file: ChangedFile) => boolean,
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<FileDiff | undefined> {
  const differing = await findDifferingFiles(range, pool, signal);
  const found = differing?.changes.find(isWanted);
  if (!differing || !found) return undefined;
  const isWhole = found.before !== null && found.after !== null;
  const change = isWhole ? found : (await findAllMoved(differing, range, pool, signal)).find(isWanted);
  if (!change) return undefined;
  const contents = await readContents([change], differing.known, pool, signal, range.fallbackUrls);
  return workInSlices(diffStoredFile(change, contents), signal);
}

/**
 * Reads what changed in a range of commits, and tells it as `git diff` does; `show` is told of the files as they are
 * found. Undefined when no server has the commits.
 */
export async function readCommitDiff(
  range: CommitRange,
  pool: GitServerPool,
  signal: AbortSignal,
  show: (diff: CommitDiff) => void,
): Promise<CommitDiff | undefined> {
  const differing = await findDifferingFiles(range, pool, signal);
  if (!differing) return undefined;
  const { changes, known } = differing;
  signal.throwIfAborted();
  show({ changes, files: [] });
  const contents = await readContents(changes, known, pool, signal, range.fallbackUrls);
  const diff = await workInSlices(diffFiles(changes, contents, show), signal);
  finished(pool.cache.scope).keep(keyOf(range), diff);
  return diff;
}
