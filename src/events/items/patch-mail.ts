import { withoutEmptyStart } from "@/lib/message-lines";

/** Patches travel as the mails that git format-patch writes: a subject, a message, a diffstat, a diff. */

const HEADER_AFTER_SUBJECT =
  /^(?:mime-version|content-[a-z-]+|message-id|in-reply-to|references|to|cc|reply-to|date|from|x-[a-z-]+):/i;
/** Who sends somebody else's commit names its author above the message. */
const AUTHOR_IN_BODY = /^From: [^<\n]*<[^>\n]*>\n(?:\n+|$)/;
const CONTINUATION = /^[ \t]\S/;
/** The count may be followed by signs only: messages have tables too. */
const DIFFSTAT = /^ .+ \| +(?:\d+(?: [+-]+)?$|Bin\b)/;
const SEPARATOR = /^---[ \t]*$/;
const SUMMARY = /^ (?:\d+ files? changed|(?:create|delete) mode \d|mode change \d|(?:rename|copy) .+%\)$)/;
const AFTER_MESSAGE = [/^\s*$/, SEPARATOR, DIFFSTAT, SUMMARY];

const SUBJECT = "Subject: ";

/** How the part of a file begins in diffs of other programs. Git applies these as well, wherever they stand. */
const OTHER_DIFF = /^--- [^\n]*\n\+\+\+ [^\n]*\n@@ -/m;

/** Messages speak of diffs too, but seldom at the start of a line. */
function startOfDiff(content: string): number {
  const ofGit = `\n${content}`.indexOf("\ndiff --git ");
  const start = ofGit < 0 ? content.length : ofGit;
  const other = content.slice(0, start).search(OTHER_DIFF);
  return other < 0 ? start : other;
}

/** The diff alone, as it is applied to files: blanks at the end of a line are theirs. */
export function extractPatchDiff(content: string): string {
  const sent = content.slice(startOfDiff(content));
  // Where the line that names the file ends like this, the mail made it so, and not the file.
  const diff = /^[^\n]*\r\n/.test(sent) ? sent.replaceAll("\r\n", "\n") : sent;
  let end = diff.length;
  while (diff[end - 1] === "\n") end--;
  return diff.slice(0, end);
}

/** A message, and what format-patch put before its subject, such as "[PATCH v2 2/5]". */
export interface PrefixedMessage {
  readonly prefix: string;
  readonly message: string;
}

/** Whoever sends patches may choose other words. Elsewhere only those that name a patch are no part of the subject. */
export function splitPatchPrefix(text: string, words: "any" | "PATCH"): PrefixedMessage {
  const brackets = /^(?:\[[^\]\n]*\][ \t]*)+/.exec(text)?.[0] ?? "";
  const named = brackets.search(/\bPATCH/);
  const end = named < 0 && words === "PATCH" ? 0 : brackets.indexOf("]", named) + 1;
  return { prefix: text.slice(0, end), message: text.slice(end).replace(/^[ \t]+/, "") };
}

/** The commit message that the mail carries. */
export function extractPatchMessage(content: string): PrefixedMessage | undefined {
  const end = startOfDiff(content);
  const lines = content.slice(0, end).split(/\r?\n/);
  const first = lines.findIndex((line) => line.startsWith(SUBJECT));
  if (first === -1) return undefined;

  let next = endOfFoldedLine(lines, first);
  const { prefix, message } = splitPatchPrefix(
    lines.slice(first, next).join("").slice(SUBJECT.length),
    "any",
  );
  while (HEADER_AFTER_SUBJECT.test(lines[next] ?? "")) next = endOfFoldedLine(lines, next);

  const body = withoutEmptyStart(untilDiffstat(lines.slice(next), end < content.length).join("\n"))
    .replace(AUTHOR_IN_BODY, "")
    .trimEnd();
  const subject = decodeWords(message);
  return { prefix, message: body ? `${subject}\n\n${body}` : subject };
}

function untilDiffstat(lines: string[], hasDiff: boolean): string[] {
  // Messages may have such lines too; what follows the last one are notes for those who read the mail.
  const separator = hasDiff ? lines.findLastIndex((line) => SEPARATOR.test(line)) : -1;
  if (separator >= 0) return lines.slice(0, separator);
  // Cover letters have none, but a signature.
  const signature = hasDiff ? -1 : lines.lastIndexOf("-- ");
  let end = signature < 0 ? lines.length : signature;
  while (end > 0 && AFTER_MESSAGE.some((pattern) => pattern.test(lines[end - 1] ?? ""))) end--;
  return lines.slice(0, end);
}

/** Long headers run on in lines that begin with a blank, as the lines of a diffstat also do. */
function endOfFoldedLine(lines: string[], start: number): number {
  let end = start + 1;
  while (CONTINUATION.test(lines[end] ?? "") && !DIFFSTAT.test(lines[end] ?? "")) end++;
  return end;
}

/** Mail headers are ASCII: other letters stand in words such as "=?UTF-8?q?F=C3=BCr?=". */
function decodeWords(text: string): string {
  return text
    .replace(/(=\?[^\s?]+\?[bq]\?[^\s?]*\?=)\s+(?==\?[^\s?]+\?[bq]\?[^\s?]*\?=)/gi, "$1")
    .replace(/=\?([^\s?*]+)(?:\*[^\s?]*)?\?([bq])\?([^\s?]*)\?=/gi, (word, charset, encoding, encoded) => {
      try {
        const bytes = /b/i.test(encoding)
          ? atob(encoded)
          : encoded
              .replaceAll("_", " ")
              .replace(/=([0-9a-f]{2})/gi, (_: string, hex: string) =>
                String.fromCharCode(Number.parseInt(hex, 16)),
              );
        return new TextDecoder(charset).decode(Uint8Array.from(bytes, (char: string) => char.charCodeAt(0)));
      } catch {
        return word;
      }
    });
}

/** Who sent the mail. */
export function extractPatchSender(content: string): { name: string; email: string } | undefined {
  const sender = /^From: (.*)/m.exec(content)?.[1]?.trim() ?? "";
  const [, name = "", email] = /^(.*)<([^<>]*)>$/.exec(sender) ?? [];
  if (email !== undefined) return { name: decodeWords(name.trim().replace(/^"(.*)"$/, "$1")), email };
  const [address = ""] = sender.split(/\s/, 1);
  return address.includes("@") ? { name: address, email: address } : undefined;
}

/** When the mail says that it was written; "seconds" is missing where that is no date. */
export function extractPatchDate(content: string): { seconds: number | undefined; timezone: string } {
  const text = /^Date: (.*)/m.exec(content)?.[1]?.trim() ?? "";
  const seconds = Math.trunc(Date.parse(text) / 1000);
  return {
    seconds: Number.isNaN(seconds) ? undefined : seconds,
    timezone: (!Number.isNaN(seconds) && /[+-]\d{4}$/.exec(text)?.[0]) || "+0000",
  };
}

export interface PatchNumber {
  /** From 1; a cover letter is number 0. */
  readonly number: number;
  readonly total: number;
}

/** Which patch of how many a prefix says that this is. */
export function patchNumberIn(prefix: string): PatchNumber | undefined {
  const [, number, total] = /[\s[](\d+)\/(\d+)\]$/.exec(prefix) ?? [];
  return number && total ? { number: Number(number), total: Number(total) } : undefined;
}

/** Which version of its series the prefix says that the patch belongs to: "[PATCH v2]". */
export function patchVersionIn(prefix: string): number {
  return Number(/(?:[\s[,]|PATCH)v(\d+)\b/i.exec(prefix)?.[1] ?? 1);
}
