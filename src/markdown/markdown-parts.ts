/** Shorter parts aren't worth their overhead; longer ones hold the page up. */
const PART_LENGTH = 8_000;

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/;
const HEADING = /^#{1,6}[ \t]/;
/** A label and the address that it stands for, which may follow on the next line; a sentence is none. */
const DEFINITION =
  /^ {0,3}\[((?:[^[\]\\]|\\.)+)\]:[ \t]*\n?[ \t]*(?:<[^<>\n]*>|[^<\s]\S*)(?:[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\)))?[ \t]*$/;
const LABEL = /\[((?:[^[\]\\]|\\.)+)\]/g;
/** What may go on after a heading: elements that hold blocks, and comments. */
const HTML_BRACKET = /<(\/?)(?:blockquote|center|details|div|dl|ol|pre|section|table|ul)\b|<!--|-->/gi;

interface Definition {
  label: string;
  text: string;
}

const normalLabel = (label = "") => label.trim().replace(/\s+/g, " ").toLowerCase();

/**
 * Cuts a long text at headings, so that it can be drawn part by part and yet looks as if it had been read whole. Each
 * part begins with the addresses that its links refer to. Texts with footnotes, which are numbered throughout, stay
 * whole.
 */
export function splitMarkdown(text: string): string[] {
  if (text.length < 2 * PART_LENGTH || text.includes("[^")) return [text];
  const parts: string[][] = [[]];
  const definitions: Definition[] = [];
  const lines = text.split("\n");
  let length = 0;
  let openElements = 0;
  let isInComment = false;
  let isInParagraph = false;
  let fence = "";
  for (const [index, line] of lines.entries()) {
    const [, mark = "", info = ""] = FENCE.exec(line) ?? [];
    if (fence !== "") {
      if (mark.startsWith(fence) && info.trim() === "") fence = "";
    } else if (mark !== "" && !(mark.startsWith("`") && info.includes("`"))) {
      fence = mark;
      isInParagraph = false;
    } else {
      const isHeading = HEADING.test(line);
      if (length > PART_LENGTH && openElements === 0 && !isInComment && isHeading) {
        parts.push([]);
        length = 0;
      }
      const found: RegExpExecArray | null = isInParagraph
        ? null
        : (DEFINITION.exec(line) ?? DEFINITION.exec(`${line}\n${lines[index + 1]}`));
      if (found) definitions.push({ label: normalLabel(found[1]), text: found[0] });
      isInParagraph = !found && !isHeading && line.trim() !== "";
      for (const [bracket, slash] of line.replace(/`[^`]*`/g, "").matchAll(HTML_BRACKET)) {
        if (bracket === "-->") isInComment = false;
        else if (bracket === "<!--") isInComment = true;
        else if (!isInComment) openElements = Math.max(0, openElements + (slash ? -1 : 1));
      }
    }
    parts.at(-1)?.push(line);
    length += line.length + 1;
  }
  if (parts.length === 1) return [text];
  return parts.map((part) => withDefinitions(part.join("\n"), definitions));
}

/** In front, where no open code block or paragraph swallows them; of two for one label the first counts. */
function withDefinitions(part: string, definitions: readonly Definition[]): string {
  const labels = new Set(Array.from(part.matchAll(LABEL), ([, label]) => normalLabel(label)));
  const needed = definitions.flatMap(({ label, text }) => (labels.has(label) ? text : []));
  return needed.length === 0 ? part : `${needed.join("\n")}\n\n${part}`;
}
