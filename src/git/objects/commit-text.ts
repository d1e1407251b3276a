import { firstLineOf, withoutEmptyStart } from "@/lib/message-lines";

interface CommitTimes {
  author: { timestamp: number | undefined };
  committer?: { timestamp: number | undefined } | undefined;
}

/** The time by which commits are ordered, in Unix seconds: the committer's, else the author's. Some have none. */
export function commitTimestamp(commit: CommitTimes | null | undefined): number | undefined {
  return commit?.committer?.timestamp ?? commit?.author.timestamp;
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
