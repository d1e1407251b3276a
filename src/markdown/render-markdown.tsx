import type { Root } from "hast";
import { fromDom } from "hast-util-from-dom";
import { toHtml } from "hast-util-to-html";
import type { ReactNode } from "react";
import Markdown, { type Components } from "react-markdown";
import rehypeSanitize, { defaultSchema } from "rehype-sanitize";
import remarkBreaks from "remark-breaks";
import remarkGfm from "remark-gfm";
import { sanitizeLinkUrl } from "@/lib/safe-url";
import { remarkBareMediaLinks, remarkCommitHashes, remarkNostrLinks } from "./link-plugins";

const MARKDOWN_PLUGINS = [
  remarkGfm,
  remarkBreaks,
  // Before the commits: the digits within an identifier are none.
  remarkNostrLinks,
  remarkBareMediaLinks,
  remarkCommitHashes,
];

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

const HTML_PLUGINS = [rehypeParseHtml, () => rehypeSanitize(SAFE_HTML)];

/** A stranger's Markdown as elements. HTML in it stays text unless it is allowed, and then only harmless parts of it. */
export function renderMarkdown(content: string, components: Components, allowHtml = false): ReactNode {
  return Markdown({
    children: content,
    components,
    remarkPlugins: MARKDOWN_PLUGINS,
    rehypePlugins: allowHtml ? HTML_PLUGINS : [],
    urlTransform: sanitizeLinkUrl,
  });
}
