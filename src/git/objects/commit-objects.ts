import { decodeLine } from "@/lib/text-bytes";
import { GitDataError } from "./git-data-error";
import { makePackableObject, type PackableObject } from "./git-objects";

export interface GitIdentity {
  name: string;
  email: string;
  /** Whole seconds since the Unix epoch. Undefined when nobody can read it: git knows no time before 1970. */
  timestamp: number | undefined;
  /** A sign followed by digits, such as +0200; empty when the identity has none. */
  timezone: string;
}

export interface GitCommit {
  hash: string;
  tree: string;
  parents: string[];
  author: GitIdentity;
  committer: GitIdentity;
  /** With its own line ends, the last one included. */
  message: string;
}

/** What a new commit is built from. */
interface CommitFields {
  treeHash: string;
  parentHashes: readonly string[];
  author: GitIdentity;
  committer: GitIdentity;
  message: string;
  /** Armoured signature, lines separated by "\n". */
  gpgSignature?: string;
}

const textDecoder = new TextDecoder();
const textEncoder = new TextEncoder();

export function parseGitIdentity(text: string): GitIdentity {
  const open = text.indexOf("<");
  if (open < 0) return { name: text.trim(), email: "", timestamp: undefined, timezone: "" };
  const close = text.lastIndexOf(">");
  const name = text.slice(0, open).trimEnd();
  if (close < open) return { name, email: text.slice(open + 1), timestamp: undefined, timezone: "" };
  const time = /^\s*(\d+)\s+([+-]\d+)$/.exec(text.slice(close + 1));
  const timestamp = Number(time?.[1]);
  return {
    name,
    email: text.slice(open + 1, close),
    timestamp: Number.isSafeInteger(timestamp) ? timestamp : undefined,
    timezone: time?.[2] ?? "",
  };
}

/**
 * Names come from profiles that anybody can write. A line break in one would add header lines to the commit,
 * and angle brackets would move its e-mail address: git drops these characters too.
 */
function identityText(text: string): string {
  return text.replace(/[\n<>]/g, "");
}

export function formatGitIdentity({ name, email, timestamp, timezone }: GitIdentity): string {
  const person = `${identityText(name)} <${identityText(email)}>`;
  return timestamp === undefined ? person : `${person} ${timestamp} ${timezone}`;
}

export function encodeCommitObject(commit: CommitFields): Uint8Array<ArrayBuffer> {
  const header = [
    `tree ${commit.treeHash}`,
    ...commit.parentHashes.map((parent) => `parent ${parent}`),
    `author ${formatGitIdentity(commit.author)}`,
    `committer ${formatGitIdentity(commit.committer)}`,
  ];
  if (commit.gpgSignature !== undefined) header.push(`gpgsig ${commit.gpgSignature.replaceAll("\n", "\n ")}`);
  const message = commit.message.endsWith("\n") ? commit.message : `${commit.message}\n`;
  // Git refuses commits with zero characters.
  return textEncoder.encode(`${header.join("\n")}\n\n${message}`.replaceAll("\0", ""));
}

export function makeCommitObject(commit: CommitFields): Promise<PackableObject> {
  return makePackableObject("commit", encodeCommitObject(commit));
}

/** Old projects have commits that are no UTF-8. Most of them say what they are. */
function decodeCommit(data: Uint8Array): string {
  const { text, notUtf8 } = decodeLine(data);
  const encoding = notUtf8 && /^encoding (\S+)$/m.exec(text.slice(0, text.indexOf("\n\n")))?.[1];
  if (!encoding) return text;
  try {
    const decoded = new TextDecoder(encoding).decode(data);
    // One that has other line ends can't be it: git reads the header as ASCII.
    return decoded.split("\n").length === text.split("\n").length ? decoded : text;
  } catch {
    return text; // nobody knows that one
  }
}

const startsWith = (word: string) => (line: string) => line.startsWith(`${word} `);

/** Git takes the parents from the top alone: a commit may have other headers of any name, further down. */
function parentsIn(header: readonly string[]): string[] {
  const others = header.slice(1);
  const end = others.findIndex((line) => !startsWith("parent")(line));
  return others.slice(0, end < 0 ? undefined : end).map((line) => line.slice("parent ".length).toLowerCase());
}

/** Reads a stored commit. `hash` is taken as given: whoever read the object has computed it. */
export function parseCommitObject(data: Uint8Array, hash: string): GitCommit {
  const text = decodeCommit(data);
  const headerEnd = text.indexOf("\n\n");
  if (headerEnd < 0) throw new GitDataError(`Invalid commit format for ${hash}: no message separator found`);

  const header = text.slice(0, headerEnd).split("\n");
  const read = (name: string, lines: readonly string[]) => {
    const value = lines.find(startsWith(name))?.slice(name.length + 1);
    if (value === undefined) throw new GitDataError(`invalid commit format for ${hash}: missing ${name}`);
    return value;
  };
  return {
    hash,
    tree: read("tree", header.slice(0, 1)).toLowerCase(),
    parents: parentsIn(header),
    author: parseGitIdentity(read("author", header)),
    committer: parseGitIdentity(read("committer", header)),
    message: text.slice(headerEnd + 2),
  };
}

export function readCommitParents(data: Uint8Array): string[] {
  return parentsIn(textDecoder.decode(data).split("\n"));
}
