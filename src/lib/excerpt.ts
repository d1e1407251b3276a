import { decode } from "nostr-tools/nip19";
import { NOSTR_MENTION_PATTERN } from "./identifier-patterns";

const EXCERPT_LENGTH = 120;

/** At most so much of a text, and no half of an emoji at its end. */
export function beginningOf(text: string, length: number): string {
  return text.length > length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "") : text;
}

/** About what fits into a row of text. */
const ROW_LENGTH = 90;

/** So many rows of a text; their last one may end within a line. */
export function firstRows(text: string, rows: number): string {
  let start = 0;
  for (let left = rows; left > 0 && start < text.length; ) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed === -1 ? text.length : lineFeed + 1;
    const needed = Math.ceil((end - start) / ROW_LENGTH);
    if (needed > left) return beginningOf(text, start + left * ROW_LENGTH);
    left -= needed;
    start = end;
  }
  return text.slice(0, start);
}

const IDENTIFIER = new RegExp(`(${NOSTR_MENTION_PATTERN.source})`);
/** About what a name takes. */
const NAME_LENGTH = 12;

/** A text's beginning, in which every second part is an identifier. */
export function excerptParts(content: string): string[] {
  const parts: string[] = [];
  let room = EXCERPT_LENGTH;
  for (const [index, part] of content.trim().split(IDENTIFIER).entries()) {
    const isIdentifier = index % 2 === 1;
    if (room <= 0 || (!isIdentifier && part.length > room)) {
      parts.push(`${beginningOf(part, Math.max(room, 0)).trimEnd()}…`);
      break;
    }
    parts.push(part);
    room -= isIdentifier ? NAME_LENGTH : part.length;
  }
  return parts;
}

/** A text's beginning. The identifiers in it tell people nothing: a few letters stand for each. */
export function excerptOf(content: string): string {
  return excerptParts(content)
    .map((part, index) => (index % 2 === 1 ? shortIdentifier(part) : part))
    .join("");
}

/** An issue's number as people type it; of others, a few letters. */
export function shortIdentifier(reference: string): string {
  const identifier = reference.slice("nostr:".length);
  return issueNumberOf(identifier) ?? `${identifier.slice(0, 10)}…`;
}

function issueNumberOf(identifier: string): string | undefined {
  try {
    const { type, data } = decode(identifier);
    return type === "nevent" ? `#${data.id.slice(0, 8)}` : undefined;
  } catch {
    return undefined;
  }
}

const LONGEST_LINE = 1_000;
const LINE_MARKS = /^[\s>]*(?:#{1,6}\s|[-*+]\s+(?:\[[ xX]\]\s)?|\d{1,9}[.)]\s)?\s*/;
const MARKED = /(`+)(.+?)\1|!?\[([^\][]*)\]\([^()\s]*\)|(?<!\w)(\*\*|__|~~|[*_])(?=\S)(.+?)(?<=\S)\4(?!\w)/g;

/** What a line of Markdown says, without the signs that only tell how it looks. */
function wordsOf(line: string): string {
  if (/^\s*(?:```|~~~|---|<!--)/.test(line)) return "";
  const unmarked = (text: string): string =>
    text.replace(MARKED, (_, _ticks, code?: string, link?: string, _mark?: string, stressed = "") =>
      (code ?? link ?? unmarked(stressed)).trim(),
    );
  return unmarked(beginningOf(line, LONGEST_LINE).replace(LINE_MARKS, "")).trim();
}

/** The first line of a text in Markdown that says something, in plain words. */
export function firstWords(markdown: string): string {
  for (const line of beginningOf(markdown, 10 * LONGEST_LINE).split("\n")) {
    const words = wordsOf(line);
    if (words !== "") return words;
  }
  return "";
}
