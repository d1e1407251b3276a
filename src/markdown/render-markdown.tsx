import type { Root } from "hast";
import { fromDom } from "hast-util-from-dom";
import { toHtml } from "hast-util-to-html";
import type { ReactNode } from "react";
import Markdown, { type Components } from "react-markdown";
import rehypeSanitize, { defaultSchema } from "rehype-sanitize";
import remarkBreaks from "remark-breaks";
import remarkGfm from "remark-gfm";
import { sanitizeLinkUrl } from "@/lib/safe-url";
import { rehypeAlertQuotes } from "./alert-quote";
import { remarkBareMediaLinks, remarkCommitHashes, remarkNostrLinks } from "./link-plugins";
import { assertReadable, remarkLimitSigns } from "./reading-limits";

// Identifiers are linked before commits: the digits within them are none.
const MARKDOWN_PLUGINS = [
  remarkGfm,
  remarkLimitSigns, // after what adds more signs with a meaning
  remarkNostrLinks,
  remarkBareMediaLinks,
  remarkCommitHashes,
];
const COMMENT_PLUGINS = [...MARKDOWN_PLUGINS, remarkBreaks];

/** Reads HTML that stands in the text with the browser's own parser, in a document that runs and fetches nothing. */
function rehypeParseHtml() {
  return (tree: Root): Root => {
    const html = toHtml(tree, { allowDangerousHtml: true });
    const { body } = new DOMParser().parseFromString(`<!doctype html><body>${html}`, "text/html");
    const parsed = fromDom(body);
    return { type: "root", children: "children" in parsed ? parsed.children : [] };
  };
}

const SAFE_HTML: typeof defaultSchema = {
  ...defaultSchema,
  protocols: {
    ...defaultSchema.protocols,
    href: [...(defaultSchema.protocols?.href ?? []), "nostr", "commit"],
  },
};

const sanitizeHtml = () => rehypeSanitize(SAFE_HTML);

const COMMENT_TREE_PLUGINS = [rehypeAlertQuotes];
const FILE_TREE_PLUGINS = [rehypeParseHtml, sanitizeHtml, rehypeAlertQuotes];

/**
 * Markdown as elements. What people write here is not read as HTML and keeps its lines; files, as everywhere, may
 * hold HTML, of which the harmless part shows, and their lines flow.
 */
export function renderMarkdown(content: string, from: "file" | "comment", components: Components): ReactNode {
  try {
    assertReadable(content);
    return Markdown({
      children: content,
      components,
      remarkPlugins: from === "file" ? MARKDOWN_PLUGINS : COMMENT_PLUGINS,
      rehypePlugins: from === "file" ? FILE_TREE_PLUGINS : COMMENT_TREE_PLUGINS,
      // Theirs hides the heading of the footnotes.
      remarkRehypeOptions: { footnoteLabelProperties: {} },
      urlTransform: sanitizeLinkUrl,
    });
  } catch (error) {
    console.warn("[markdown] The text stays plain:", error);
    return <p className="whitespace-pre-wrap">{content}</p>;
  }
}
