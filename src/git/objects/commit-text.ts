import { firstLineOf, withoutEmptyStart } from "@/lib/message-lines";

interface CommitTimes {
  author: { timestamp: number };
  committer?: { timestamp: number } | undefined;
}

/** The time by which commits are ordered, in Unix seconds: the committer's, else the author's. */
export function commitTimestamp(commit: CommitTimes): number;
export function commitTimestamp(commit: CommitTimes | null | undefined): number | undefined;
export function commitTimestamp(commit: CommitTimes | null | undefined): number | undefined {
  if (!commit) return undefined;
  const committed = commit.committer?.timestamp;
  return committed === undefined || Number.isNaN(committed) ? commit.author.timestamp : committed;
}

/** The first line as it stands, white space included. */
export function firstMessageLine(message: string | null | undefined): string {
  return firstLineOf(withoutEmptyStart(message ?? ""));
}

export function commitSubject(message: string): string {
  return firstMessageLine(message).trim();
}

/** What lists and pages call a commit. */
export function commitTitle(message: string): string {
  return commitSubject(message) || "(no message)";
}

/** All that follows the first line, also where no empty line parts them. */
export function commitBody(message: string): string {
  return withoutEmptyStart(message).slice(firstMessageLine(message).length).trim();
}

/** How git and the big forges name the merged branch in the subject of a merge commit, in the order tried. */
const MERGE_SUBJECTS = [
  /^Merge (?:remote-tracking )?branch '([^']+)'/,
  /^Merge (?:remote-tracking )?branch "([^"]+)"/,
  /^Merge pull request #\d+ (?:in \S+ )?from (\S+)/,
  /^Merge tag '([^']+)'/,
  /^Merge (?:.* )?(\S+) into \S/,
];

export function mergedBranchFromSubject(subject: string): string | undefined {
  for (const pattern of MERGE_SUBJECTS) {
    const name = pattern.exec(subject)?.[1];
    if (name) return name;
  }
  return undefined;
}
