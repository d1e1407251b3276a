/** Whether the text can be a hashtag as it stands: one word in any script. */
export function isSingleWordLabel(text: string): boolean {
  return /^[\p{L}\p{N}\p{M}]+$/u.test(text);
}

/** What was typed as a label, in any script, as it is published: "Good First Issue!" becomes "good-first-issue". */
export function normaliseLabel(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/\s+/g, "-")
    .replace(/[^\p{L}\p{N}\p{M}-]/gu, "");
}
