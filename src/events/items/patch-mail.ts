/** Patches travel as the mails that git format-patch writes: a subject, a message, a diffstat, a diff. */

const HEADER_AFTER_SUBJECT =
  /^(?:mime-version|content-[a-z-]+|message-id|in-reply-to|references|to|cc|reply-to|date|from|x-[a-z-]+):/i;
const CONTINUATION = /^[ \t]\S/;
const DIFFSTAT = /^ .+ \| +(?:\d|Bin\b)/;

/** Messages speak of diffs too, but seldom at the start of a line. */
function startOfDiff(content: string): number {
  return content.startsWith("diff --git ") ? 0 : content.indexOf("\ndiff --git ") + 1 || content.length;
}

/** The diff alone, as it is applied to files: blanks at the end of a line are theirs. */
export function extractPatchDiff(content: string): string {
  let end = content.length;
  while (content[end - 1] === "\n") end--;
  return content.slice(startOfDiff(content), end);
}

/** The commit message that the mail carries: the subject without its "[PATCH …]", then the body. */
export function extractPatchMessage(content: string): string | undefined {
  const lines = content.slice(0, startOfDiff(content)).split(/\r?\n/);
  const first = lines.findIndex((line) => line.startsWith("Subject: [PATCH"));
  if (first === -1) return undefined;

  let next = endOfFoldedLine(lines, first);
  const subject = /^Subject: \[PATCH[^\]]*\] (.*)$/.exec(lines.slice(first, next).join(""))?.[1];
  if (subject === undefined) return undefined;
  while (HEADER_AFTER_SUBJECT.test(lines[next] ?? "")) next = endOfFoldedLine(lines, next);

  const rest = lines.slice(next);
  const diffstat = rest.findIndex((line) => DIFFSTAT.test(line));
  const body = (diffstat === -1 ? rest : rest.slice(0, diffstat)).join("\n").trim();
  const message = body === "---" ? "" : body.endsWith("\n---") ? body.slice(0, -4).trim() : body;
  return message ? `${decodeWords(subject)}\n\n${message}` : decodeWords(subject);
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

/** Whether this is the subject of the mail that introduces a series: "[PATCH 0/3] …". */
export function isCoverLetterSubject(subject: string): boolean {
  return patchNumberIn(subject)?.number === 0;
}

/** Which patch of how many the subject says that it is: "[PATCH v2 2/5] …". */
export function patchNumberIn(subject: string): PatchNumber | undefined {
  const [, number, total] = /^\[PATCH[^\]]*?\s(\d+)\/(\d+)\]/.exec(subject) ?? [];
  return number && total ? { number: Number(number), total: Number(total) } : undefined;
}

/** Removes the "[PATCH 2/5]" that format-patch puts before a subject. */
export function withoutPatchPrefix(subject: string): string {
  return subject.replace(/^\[PATCH[^\]]*\]\s*/, "");
}
