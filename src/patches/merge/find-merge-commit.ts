import type { GitCommit } from "@/git/objects/commit-objects";
import { commitSubject } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { NOSTR_MENTION_PATTERN } from "@/lib/identifier-patterns";
import { eventIdFromNoteOrNevent } from "@/links/event-reference";
import { mergeSubjectPrefix } from "./merge-commit";

const MERGE_SCAN_BATCH_SIZE = 200;
/** How many commits are looked through when it isn't known where the item's branch began, and when it is. */
export const MERGE_SCAN_DEPTH = 500;
export const MERGE_SCAN_DEPTH_WITH_STOP = 1000;
/** What each "look back further" adds. */
export const MERGE_SCAN_LOOKBACK_STEP = 1000;

export interface FoundMergeCommit {
  hash: string;
  subject: string;
  /** Its message does. Otherwise only history tells what it merged. */
  namesItem: boolean;
}

export interface MergeCommitSearch {
  commit: FoundMergeCommit | undefined;
  scannedCount: number;
  reachedStopCommit: boolean;
  reachedHistoryRoot: boolean;
  hitLimit: boolean;
  /** How many commits were to be looked through at most. */
  maxTotal: number;
}

function messageReferencesItemNevent(message: string, itemId: string): boolean {
  return Array.from(message.matchAll(NOSTR_MENTION_PATTERN), ([mention]) =>
    mention.slice("nostr:".length),
  ).some((identifier) => identifier.startsWith("nevent1") && eventIdFromNoteOrNevent(identifier) === itemId);
}

/** A subject that names what is merged decides: the text below it may speak of other items. */
function isMergeOf(itemId: string, message: string): boolean {
  const subject = commitSubject(message);
  return /^Merge #[0-9a-f]{8}:/.test(subject)
    ? subject.startsWith(mergeSubjectPrefix(itemId))
    : messageReferencesItemNevent(message, itemId);
}

/** The first merge that names the item; with its tip known, only a merge of that very commit. */
export function findMergeCommitInBatch(
  commits: readonly GitCommit[],
  itemId: string,
  tipCommitId?: string,
): FoundMergeCommit | undefined {
  const found = commits.find(
    ({ parents, message }) =>
      parents.length >= 2 &&
      (tipCommitId === undefined || parents.includes(tipCommitId)) &&
      isMergeOf(itemId, message),
  );
  return found && { hash: found.hash, subject: commitSubject(found.message), namesItem: true };
}

/** The commits that were put on the branch itself. What came in with a merge may be a stranger's, and say anything. */
function firstParentLine(commits: readonly GitCommit[], head: string): ReadonlySet<string> {
  const parents = new Map(commits.map(({ hash, parents }) => [hash, parents[0]]));
  const line = new Set<string>();
  for (let id: string | undefined = head; id !== undefined; id = parents.get(id)) line.add(id);
  return line;
}

interface MergeCommitQuery {
  startCommit: string;
  rootEventId: string;
  /** How many commits to look through at most. */
  maxTotal: number;
  /** A merge of this commit counts wherever it was made. */
  tipCommitId?: string | undefined;
  /** Where the item's branch began: it can't have been merged before that. */
  stopCommit?: string | undefined;
  fallbackUrls?: readonly string[] | undefined;
}

/** Looks for a merge of the item that was made elsewhere, newest commits first. */
export async function findMergeCommitForItem(
  pool: Pick<GitServerPool, "getCommitHistory" | "isWholeHistory">,
  { startCommit, rootEventId, maxTotal, tipCommitId, stopCommit, fallbackUrls }: MergeCommitQuery,
  signal: AbortSignal,
): Promise<MergeCommitSearch> {
  const end = (scannedCount: number, found: Partial<MergeCommitSearch> = {}): MergeCommitSearch => ({
    commit: undefined,
    scannedCount,
    reachedStopCommit: false,
    reachedHistoryRoot: false,
    hitLimit: false,
    maxTotal,
    ...found,
  });
  for (let scanned = 0; scanned < maxTotal; ) {
    // A longer history begins with the shorter one. To go on from its last commit would leave out other branches.
    const length = Math.min(scanned + MERGE_SCAN_BATCH_SIZE, maxTotal);
    const history = await pool.getCommitHistory(startCommit, length, signal, fallbackUrls);
    if (signal.aborted || !history) return end(scanned);
    const batch = history.slice(scanned);
    const stop = batch.findIndex(({ hash }) => hash === stopCommit);
    const examined = stop < 0 ? batch : batch.slice(0, stop + 1);
    scanned += examined.length;
    const line = tipCommitId === undefined ? firstParentLine(history, startCommit) : undefined;
    const candidates = line ? examined.filter(({ hash }) => line.has(hash)) : examined;
    const commit = findMergeCommitInBatch(candidates, rootEventId, tipCommitId);
    if (commit || stop >= 0) return end(scanned, { commit, reachedStopCommit: stop >= 0 });
    if (history.length < length)
      return end(scanned, { reachedHistoryRoot: pool.isWholeHistory(history, length) });
  }
  return end(maxTotal, { hitLimit: true });
}
