import { NOSTR_MENTION_PATTERN } from "./identifier-patterns";

const EXCERPT_LENGTH = 120;

/** A text's beginning. The identifiers in it tell people nothing: a few letters stand for each. */
export function excerptOf(content: string): string {
  const text = content.replace(
    NOSTR_MENTION_PATTERN,
    (reference) => `${reference.slice("nostr:".length, 16)}…`,
  );
  if (text.length <= EXCERPT_LENGTH) return text.trim();
  const beginning = text.slice(0, EXCERPT_LENGTH).replace(/[\uD800-\uDBFF]$/, ""); // half an emoji
  return `${beginning.trim()}…`;
}
