import { npubEncode } from "nostr-tools/nip19";
import { type GitIdentity, makeCommitObject } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { unixNow } from "@/lib/newest-first";

/** What a merge commit says of the pull request or patch that it merges. */
export interface MergeMessageInput {
  rootEventId: string;
  title: string;
  /** The item as NIP-19 text. */
  nevent: string;
  authorPubkey: string;
  authorName?: string | undefined;
  coverNote?: string | undefined;
  description?: string | undefined;
}

const LONGEST_SUBJECT = 72;

/** How the subject begins; merges are found again by it. */
export function mergeSubjectPrefix(rootEventId: string): string {
  return `Merge #${rootEventId.slice(0, 8)}:`;
}

/** Titles and names are anybody's texts: a line break in one would begin a line of its own. */
function onOneLine(text: string): string {
  return text.replace(/[\r\n]+/g, " ").trim();
}

function fitTitle(title: string, room: number): string {
  const characters = Array.from(title); // half of an emoji would be no text
  if (characters.length <= room) return title;
  return `${characters
    .slice(0, room - 1)
    .join("")
    .trimEnd()}…`;
}

export function buildMergeCommitMessage({
  rootEventId,
  title,
  nevent,
  authorPubkey,
  authorName = "",
  coverNote = "",
  description = "",
}: MergeMessageInput): string {
  const prefix = `${mergeSubjectPrefix(rootEventId)} `;
  const wholeTitle = onOneLine(title);
  const shownTitle = fitTitle(wholeTitle, LONGEST_SUBJECT - prefix.length);
  const author = LOWER_HEX64_PATTERN.test(authorPubkey) ? npubEncode(authorPubkey) : authorPubkey;
  const paragraphs = [prefix + shownTitle];
  if (shownTitle !== wholeTitle) paragraphs.push(wholeTitle);
  paragraphs.push(`nostr:${nevent}`, `${`PR-Author: ${onOneLine(authorName)}`.trimEnd()}\nnostr:${author}`);
  if (coverNote.trim()) paragraphs.push("CoverNote:", coverNote.trim());
  else if (description.trim()) paragraphs.push("PR description:", description.trim());
  return paragraphs.join("\n\n");
}

/** What a merge commit is made from. */
export interface PreparedMerge {
  tree: string;
  /** The commit that the tree was merged onto: with any other one, the merge would undo what lies between. */
  targetHead: string;
  /** The last commit of the pull request or series. */
  mergedTip: string;
  /** All that the branch lacks: the merged commits, and the files and directories that the merge made. */
  objects: readonly PackableObject[];
}

export function buildMergeCommit(
  { tree, targetHead, mergedTip }: Omit<PreparedMerge, "objects">,
  committer: GitIdentity,
  message: MergeMessageInput,
): Promise<PackableObject> {
  return makeCommitObject({
    treeHash: tree,
    parentHashes: [targetHead, mergedTip],
    author: committer,
    committer,
    message: buildMergeCommitMessage(message),
  });
}

/** Who commits now, in the time zone of the device. */
export function makeCommitterIdentity(name: string, email: string): GitIdentity {
  const eastOfUtc = -new Date().getTimezoneOffset();
  const twoDigits = (value: number) => String(Math.floor(value)).padStart(2, "0");
  const [hours, minutes] = [Math.abs(eastOfUtc) / 60, Math.abs(eastOfUtc) % 60];
  const timezone = `${eastOfUtc < 0 ? "-" : "+"}${twoDigits(hours)}${twoDigits(minutes)}`;
  return { name, email, timestamp: unixNow(), timezone };
}
