/** Shorter parts aren't worth their overhead; longer ones hold the page up. */
const PART_LENGTH = 8_000;

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/;
const HEADING = /^#{1,6}[ \t]/;
const DEFINITION = /^ {0,3}\[[^\]^][^\]]*\]:[ \t]*\S/;
/** What may go on after a heading: elements that hold blocks, and comments. */
const HTML_BRACKET = /<(\/?)(?:blockquote|center|details|div|dl|ol|pre|section|table|ul)\b|<!--|-->/gi;

/**
 * Cuts a long text at headings, so that it can be drawn part by part. Each part has all addresses that links refer to.
 * Texts with footnotes, which are numbered throughout, stay whole.
 */
export function splitMarkdown(text: string): string[] {
  if (text.length < 2 * PART_LENGTH || text.includes("[^")) return [text];
  const parts: string[][] = [[]];
  const definitions: string[] = [];
  let length = 0;
  let openElements = 0;
  let fence = "";
  for (const line of text.split("\n")) {
    const [, mark = "", info = ""] = FENCE.exec(line) ?? [];
    if (fence !== "") {
      if (mark.startsWith(fence) && info.trim() === "") fence = "";
    } else if (mark !== "" && !(mark.startsWith("`") && info.includes("`"))) {
      fence = mark;
    } else {
      if (length > PART_LENGTH && openElements === 0 && HEADING.test(line)) {
        parts.push([]);
        length = 0;
      }
      if (DEFINITION.test(line)) definitions.push(line);
      for (const [bracket, slash] of line.replace(/`[^`]*`/g, "").matchAll(HTML_BRACKET)) {
        openElements = Math.max(0, openElements + (slash || bracket === "-->" ? -1 : 1));
      }
    }
    parts.at(-1)?.push(line);
    length += line.length + 1;
  }
  return parts.length === 1 ? [text] : parts.map((lines) => [...lines, "", ...definitions].join("\n"));
}
