import type { Element, Nodes, Root } from "hast";
import { fromParse5 } from "hast-util-from-parse5";
import { defaultSchema, type Schema, sanitize } from "hast-util-sanitize";
import { toHtml } from "hast-util-to-html";
import type { Root as MarkdownRoot } from "mdast";
import { newlineToBreak } from "mdast-util-newline-to-break";
import { toHast } from "mdast-util-to-hast";
import { defaultTreeAdapter, html, parseFragment } from "parse5";
import { SKIP, visit } from "unist-util-visit";
import { parseMarkdown } from "@/lib/parse-markdown";
import { sanitizeLinkUrl } from "@/lib/safe-url";
import { markAlertQuote } from "./alert-marks";
import { MOST_REFERENCES, remarkBareMediaLinks, remarkCommitHashes, remarkNostrLinks } from "./link-plugins";

export interface MarkdownText {
  text: string;
  /** Files may hold HTML, and their lines flow; what people write here keeps its lines, and its HTML is text. */
  source: "file" | "comment";
}

/** Parts that can be drawn one after another, or why the text can only be shown as it was written. */
export type MarkdownReading = { parts: Root[] } | { problem: string };

// Reading takes memory for each sign that may mean something, and a few kilobytes can stand for gigabytes, or for more
// than a page can draw. Such texts are refused.
const MOST_SIGNS = 250_000;
const NO_SIGNS = /[\w \u0080-\uffff]+/g;
const MOST_UNFOLDED_CHARACTERS = 5_000_000;
const MOST_ELEMENTS = 100_000;
const DEEPEST_ELEMENT = 200;
/** Each mark at the beginning of a line opens a list within the one before. Quotes within quotes take no time. */
const NESTED_TOO_DEEP = /^(?:[ \t>]*(?:[*+-]|\d{1,9}[.)])[ \t]){100}/m;
const RULE = /^[ \t]*([*-])(?:[ \t]*\1)*[ \t]*$/gm;
const EMPTY_CELL = "<td></td>";

/** What tools keep at the beginning of a file, such as its title: it would pass for a heading of several lines. */
const FRONT_MATTER = /^---[ \t]*\r?\n((?:#.*\n)*[\w"'-]+[ \t]*:[\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

/** How much is drawn at a time. */
const PART_ELEMENTS = 300;

/** Short rows of a table are filled up with cells; and an address that is written once stands in every link to it. */
function refuseUnfolding(tree: MarkdownRoot): void {
  const definitions = new Map<string, number>();
  visit(tree, "definition", ({ identifier, url, title }) => {
    // Of several with one name the first counts.
    if (!definitions.has(identifier)) definitions.set(identifier, url.length + (title?.length ?? 0));
  });
  let characters = 0;
  visit(tree, (node) => {
    if (node.type === "table") {
      characters += (node.align?.length ?? 0) * node.children.length * EMPTY_CELL.length;
    } else if (node.type === "linkReference" || node.type === "imageReference") {
      characters += definitions.get(node.identifier) ?? 0;
    }
  });
  if (characters > MOST_UNFOLDED_CHARACTERS) throw new Error("The text stands for far more than it holds.");
}

/**
 * HTML as browsers read it, once more for what stands in a file. Elements that are left open may be repeated in all that
 * follows, so they are counted meanwhile.
 */
function readHtml(text: string): Nodes {
  let elements = 0;
  const body = defaultTreeAdapter.createElement("body", html.NS.HTML, []);
  const read = parseFragment(body, text, {
    scriptingEnabled: false,
    treeAdapter: {
      ...defaultTreeAdapter,
      createElement(...element) {
        elements++;
        if (elements > MOST_ELEMENTS) throw new Error("The text has too many elements.");
        return defaultTreeAdapter.createElement(...element);
      },
    },
  });
  return fromParse5(read);
}

const { attributes, protocols } = defaultSchema;
const FILE_SCHEMA: Schema = {
  ...defaultSchema,
  attributes: { ...attributes, a: ["href", "ariaLabel"] },
  protocols: { ...protocols, href: [...(protocols?.href ?? []), "nostr", "commit"] },
};
const COMMENT_SCHEMA: Schema = {
  ...FILE_SCHEMA,
  protocols: { ...FILE_SCHEMA.protocols, src: [...(protocols?.src ?? []), "data"] },
};

function unlinkReference(link: Element): void {
  const address = String(link.properties.href);
  if (link.children.length === 0) link.children.push({ type: "text", value: address });
  link.properties.href = undefined;
}

/** Hebrew, Arabic and their neighbours. */
const FROM_RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const BLOCKS_OF_TEXT = /^(?:p|ul|ol|dl|h[1-6]|table|t[dh]|blockquote|summary)$/;

function firstLetter(node: Nodes): string | undefined {
  if (node.type === "text") return /\p{L}/u.exec(node.value)?.[0];
  if (!("children" in node) || ("tagName" in node && node.tagName === "code")) return undefined;
  for (const child of node.children) {
    const letter = firstLetter(child);
    if (letter) return letter;
  }
  return undefined;
}

/**
 * Has each block run in the direction of its own script, or a sentence would be torn apart around each name in Latin letters.
 * Without a letter it runs as what is around it, and where its author has chosen a direction, all of it runs in that.
 */
function turnBlocks(tree: Nodes): void {
  visit(tree, "element", (element) => {
    if (element.properties.dir !== undefined) return SKIP;
    const letter = BLOCKS_OF_TEXT.test(element.tagName) ? firstLetter(element) : undefined;
    if (letter !== undefined) element.properties.dir = FROM_RIGHT_TO_LEFT.test(letter) ? "rtl" : "ltr";
    return undefined;
  });
}

const ADDRESSES = ["cite", "href", "longDesc", "src"];

function countElements(node: Nodes, depth = 0): number {
  if (depth > DEEPEST_ELEMENT) throw new Error("The text is nested too deep.");
  if (!("children" in node)) return 0;
  return node.children.reduce((count, child) => count + countElements(child, depth + 1), 1);
}

function split(tree: Nodes): Root[] {
  const parts: Root[] = [];
  let room = 0;
  for (const child of tree.type === "root" ? tree.children : []) {
    if (room <= 0) {
      parts.push({ type: "root", children: [] });
      room = PART_ELEMENTS;
    }
    parts.at(-1)?.children.push(child);
    room -= countElements(child);
  }
  return parts;
}

/** The elements that a text stands for, with nothing in them that could do harm. */
export function readMarkdown(text: MarkdownText): MarkdownReading {
  try {
    return { parts: split(treeOf(text)) };
  } catch (error) {
    return { problem: String(error) };
  }
}

function treeOf({ text, source }: MarkdownText): Nodes {
  if (text.replace(NO_SIGNS, "").length > MOST_SIGNS) throw new Error("The text has too many signs.");
  if (NESTED_TOO_DEEP.test(text.replace(RULE, ""))) throw new Error("The text is nested too deep.");
  const isFile = source === "file";
  const [frontMatter = "", keptByTools] = (isFile && FRONT_MATTER.exec(text)) || [];
  const markdown = parseMarkdown(text.slice(frontMatter.length));
  if (keptByTools) markdown.children.unshift({ type: "code", lang: "yaml", value: keptByTools });
  refuseUnfolding(markdown);
  // Identifiers are linked before commits: the digits within them are none.
  for (const plugin of [remarkNostrLinks, remarkBareMediaLinks, remarkCommitHashes]) plugin()(markdown);
  if (source === "comment") newlineToBreak(markdown);
  const unread = toHast(markdown, {
    allowDangerousHtml: true,
    footnoteLabelProperties: {}, // theirs hides the heading of the footnotes
  });
  const tree = sanitize(
    readHtml(toHtml(unread, { allowDangerousHtml: isFile })),
    isFile ? FILE_SCHEMA : COMMENT_SCHEMA,
  );
  let references = 0;
  visit(tree, "element", (element) => {
    for (const name of ADDRESSES) {
      const address = element.properties[name];
      if (typeof address === "string") element.properties[name] = sanitizeLinkUrl(address);
    }
    if (element.tagName === "a") element.properties.id ??= element.properties.name; // an older way to name a place
    if (/^(?:nostr|commit):/i.test(String(element.properties.href)) && ++references > MOST_REFERENCES) {
      unlinkReference(element);
    }
    markAlertQuote(element);
  });
  if (FROM_RIGHT_TO_LEFT.test(text)) turnBlocks(tree);
  return tree;
}
