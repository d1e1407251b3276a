import { NOSTR_MENTION_PATTERN } from "./identifier-patterns";

const EXCERPT_LENGTH = 120;

/** At most so much of a text, and no half of an emoji at its end. */
export function beginningOf(text: string, length: number): string {
  return text.length > length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "") : text;
}

/** A text's beginning. The identifiers in it tell people nothing: a few letters stand for each. */
export function excerptOf(content: string): string {
  const text = content.replace(
    NOSTR_MENTION_PATTERN,
    (reference) => `${reference.slice("nostr:".length, 16)}…`,
  );
  if (text.length <= EXCERPT_LENGTH) return text.trim();
  return `${beginningOf(text, EXCERPT_LENGTH).trim()}…`;
}
