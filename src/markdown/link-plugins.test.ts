/*
 * Checks which parts of a text become references. Markdown samples are parsed, run through the
 * link plugins and reduced to a flat list of links and images, which is compared with the expected
 * one. A separate test covers the limit on references in commit messages.
 */
import { getParsedContent } from "applesauce-content/text";
import { nostrMentions } from "applesauce-content/text/mentions";
import type { Nodes } from "mdast";
import { npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { parseMarkdown } from "@/lib/parse-markdown";
import {
  linkCommitHashes,
  remarkBareMediaLinks,
  remarkCommitHashes,
  remarkNostrLinks,
  withFewReferences,
} from "./link-plugins";

/** The addresses of the links (with their texts) and images of a text, in their order. */
function linksIn(markdown: string): string[] {
  const tree = parseMarkdown(markdown);
  // All three plugins change the same tree in place, one after another, so the cases also show
  // that they leave each other's links alone.
  for (const plugin of [remarkNostrLinks, remarkBareMediaLinks, remarkCommitHashes]) plugin()(tree);
  const found: string[] = [];
  const walk = (node: Nodes) => {
    // A node is recorded before its children, which keeps the order of the text. Trimming removes
    // the space left by a link without text, as the nostr links here have none.
    if (node.type === "link") found.push(`${node.url} ${textOf(node)}`.trim());
    if (node.type === "image") found.push(`image ${node.url} ${node.alt}`.trim());
    if ("children" in node) node.children.forEach(walk);
  };
  walk(tree);
  return found;
}

const textOf = (node: Nodes): string =>
  "value" in node ? node.value : "children" in node ? node.children.map(textOf).join("") : "";

/**
 * Encoded from a real key so that its checksum holds; the case that swaps the last letter for "q"
 * must stay plain text.
 */
const npub = npubEncode("ab".repeat(32));
const hash = "0123456789abcdef0123456789abcdef01234567";

// Seven lowercase hex digits are enough for a hash, while six, or 41, are not. Letters, digits or
// dashes touching it also prevent a link, but the dots of a range do not.
test.each([
  ["fixed in abc1234, not in DEF4567.", ["commit:abc1234 abc1234"]],
  [`deadbeef and ${hash}`, ["commit:deadbeef deadbeef", `commit:${hash} ${hash}`]],
  ["feedback, 反馈deadbeef馈, 1234567٣ and deadbeefé", []],
  ["request 550e8400-e29b-41d4-a716-446655440000 took 0.1234567 s in main_1a2b3c4d.js", []],
  ["abc1234..def5678.", ["commit:abc1234 abc1234", "commit:def5678 def5678"]],
  [`${hash}0 and abc123 and \`abc1234\` and\n\n    abc1234`, []],
  [`https://x.example/commit/${hash}`, [`https://x.example/commit/${hash} https://x.example/commit/${hash}`]],
  ["[see abc1234](https://x.example)", ["https://x.example see abc1234"]],
  [`ask ${npub} or nostr:${npub}.`, [`nostr:${npub}`, `nostr:${npub}`]],
  [`(${npub})，请${npub}看“nostr:${npub}”`, [`nostr:${npub}`, `nostr:${npub}`, `nostr:${npub}`]],
  [`x.example/${npub} x${npub}`, []],
  [`[${npub}](https://x.example) ${npub.slice(0, -1)}q`, [`https://x.example ${npub}`]],
  ["https://x.example/pic.PNG?size=2", ["image https://x.example/pic.PNG?size=2"]],
  ["see https://x.example/a.mp4 and", ["image https://x.example/a.mp4 __video__"]],
  ["[a picture](https://x.example/a.png)", ["https://x.example/a.png a picture"]],
])("%s", (markdown, links) => {
  expect(linksIn(markdown)).toEqual(links);
});

test("a commit message keeps all its words, but few references", () => {
  // Two references repeated 80 times make 160. A hundred stay references and the other 60 must
  // come back as text, so joining all nodes has to give the message unchanged.
  const message = `${hash} nostr:${npub} `.repeat(80);
  const { children } = withFewReferences(
    getParsedContent(message, undefined, [nostrMentions, linkCommitHashes]),
  );
  expect(children.filter(({ type }) => type !== "text")).toHaveLength(100);
  const words = children.map((node) =>
    node.type === "mention" ? `nostr:${node.encoded}` : "value" in node ? node.value : "",
  );
  expect(words.join("")).toBe(message);
});
