import { visit } from "unist-util-visit";
import { parseMarkdown } from "./parse-markdown";

/**
 * The text with each sign of its code crossed out. What is found in the rest stands in the same place of the text, and is
 * written for its readers.
 */
export function crossOutCode(markdown: string): string {
  let words = "";
  let end = 0;
  visit(parseMarkdown(markdown), ["code", "inlineCode"], ({ position }) => {
    const { start: from, end: to } = position ?? {};
    if (from?.offset === undefined || to?.offset === undefined) return;
    words += markdown.slice(end, from.offset) + "\0".repeat(to.offset - from.offset);
    end = to.offset;
  });
  return words + markdown.slice(end);
}
