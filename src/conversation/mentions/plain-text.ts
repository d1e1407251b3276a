import { SKIP, visit } from "unist-util-visit";
import { parseMarkdown } from "@/lib/parse-markdown";

/** Whether Markdown takes this piece of a text as words to its readers: not as code, nor as a part of a link. */
export function isPlainText(text: string, start: number, end: number): boolean {
  const block = blockAround(text, start);
  let isWords = false;
  visit(parseMarkdown(block.text), (node) => {
    if (node.type === "link" || node.type === "linkReference") return SKIP;
    // What the parser splits off around addresses without a scheme has no place of its own.
    const [from, to] = [node.position?.start.offset, node.position?.end.offset];
    if (node.type !== "text" || from === undefined || to === undefined) return undefined;
    isWords ||= block.start + from <= start && end <= block.start + to;
    return undefined;
  });
  return isWords;
}

const FENCE = /^\s*(`{3,}|~{3,})/;
const LINK_TARGET = /^ {0,3}\[.+\]:.*$/gm;

/**
 * What decides over this place: its paragraph, with the list or the block of code that it stands in, and where links are
 * defined. Parsing a long text whole at a key press would hold up whoever types.
 */
function blockAround(text: string, place: number): { start: number; text: string } {
  let start = 0;
  let openFence: string | undefined;
  let isAfterBlank = false;
  let lineStart = 0;
  for (const line of text.slice(0, place).split("\n")) {
    const fence = FENCE.exec(line)?.[1];
    if (openFence === undefined) {
      if (isAfterBlank && /^\S/.test(line)) start = lineStart;
      openFence = fence;
    } else if (fence?.startsWith(openFence) && line.trim() === fence) openFence = undefined;
    isAfterBlank = line.trim() === "";
    lineStart += line.length + 1;
  }
  const length = text.slice(place).search(/\n[ \t]*\n/);
  const end = length === -1 ? text.length : place + length;
  return { start, text: [text.slice(start, end), "", ...(text.match(LINK_TARGET) ?? [])].join("\n") };
}
