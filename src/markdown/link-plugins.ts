import { type Content, findAndReplace, type Root as NoteRoot } from "applesauce-content/nast";
import { Expressions } from "applesauce-core/helpers/regexp";
import { isImageURL, isVideoURL } from "applesauce-core/helpers/url";
import type { Link, Nodes, PhrasingContent, Text } from "mdast";
import { decode } from "nostr-tools/nip19";

/** Each is looked up at relays or git servers for every reader. What a text names beyond them stays text. */
export const MOST_REFERENCES = 100;

/** An image with this text is a video. */
export const VIDEO_ALT = "__video__";

/** Replaces the texts of a tree, but for those within the given kinds of nodes. */
function replaceTexts(node: Nodes, except: readonly string[], replace: (text: Text) => PhrasingContent[]) {
  if (!("children" in node) || except.includes(node.type)) return;
  const children = node.children.flatMap((child): Nodes[] => {
    if (child.type === "text") return replace(child);
    replaceTexts(child, except, replace);
    return [child];
  });
  Object.assign(node, { children });
}

/** Cuts a text at every match that `linkOf` makes a link of. */
function splitAtLinks(
  text: Text,
  pattern: RegExp,
  linkOf: (match: RegExpExecArray) => Link | undefined,
): PhrasingContent[] {
  const pieces: PhrasingContent[] = [];
  let end = 0;
  for (const match of text.value.matchAll(pattern)) {
    const link = linkOf(match);
    if (!link) continue;
    if (match.index > end) pieces.push({ type: "text", value: text.value.slice(end, match.index) });
    pieces.push(link);
    end = match.index + match[0].length;
  }
  if (end === 0) return [text];
  if (end < text.value.length) pieces.push({ type: "text", value: text.value.slice(end) });
  return pieces;
}

/** Wherever they stand in a sentence, which not all scripts part with blanks, but not in an address. */
const NOSTR_IDENTIFIER = new RegExp(`(?<![\\w/=])${Expressions.nostrLink.source}`, "gi");

/** Nostr identifiers become links without a text: who draws them knows what they stand for. */
export function remarkNostrLinks() {
  const linkOf = ([, identifier = ""]: RegExpExecArray): Link | undefined => {
    try {
      decode(identifier);
      return { type: "link", url: `nostr:${identifier}`, children: [] };
    } catch {
      return undefined;
    }
  };
  // What stands within a link is the link's own text.
  return (tree: Nodes): void =>
    replaceTexts(tree, ["link", "linkReference"], (text) => splitAtLinks(text, NOSTR_IDENTIFIER, linkOf));
}

/** Addresses of pictures and videos that stand for themselves are shown. */
export function remarkBareMediaLinks() {
  return transformBareMediaLinks;
}

function transformBareMediaLinks(node: Nodes): void {
  if (!("children" in node) || node.type === "link") return;
  const children = node.children.map((child) => (child.type === "link" && bareMedia(child)) || child);
  Object.assign(node, { children });
  children.forEach(transformBareMediaLinks);
}

function bareMedia({ url, children: [text, ...others] }: Link): PhrasingContent | undefined {
  if (text?.type !== "text" || text.value !== url || others.length > 0) return undefined;
  if (isImageURL(url)) return { type: "image", url, alt: "" };
  return isVideoURL(url) ? { type: "image", url, alt: VIDEO_ALT } : undefined;
}

/** Seven to forty lower-case hexadecimal digits on their own, and no part of a word, a number, a file's name or a UUID. */
const COMMIT_HASH_PATTERN = /(?<![\p{L}\p{M}\p{N}][-._]?)[0-9a-f]{7,40}(?![-._]?[\p{L}\p{M}\p{N}])/gu;

export function remarkCommitHashes() {
  return (tree: Nodes): void => replaceTexts(tree, ["link"], splitCommitHashes);
}

function splitCommitHashes(text: Text): PhrasingContent[] {
  return splitAtLinks(text, COMMIT_HASH_PATTERN, ([hash]) => ({
    type: "link",
    url: `commit:${hash}`,
    children: [{ type: "text", value: hash }],
  }));
}

/** The same for texts that the toolkit parses, such as commit messages. */
export function linkCommitHashes() {
  return (tree: NoteRoot): void =>
    findAndReplace(tree, [
      [COMMIT_HASH_PATTERN, (hash: string) => ({ type: "link", href: `commit:${hash}`, value: hash })],
    ]);
}

/** Leaves as many references in such a text as one may hold. */
export function withFewReferences({ children, ...root }: NoteRoot): NoteRoot {
  let references = 0;
  const few = children.map((node): Content => {
    const isCommit = node.type === "link" && node.href.startsWith("commit:");
    if (!(isCommit || node.type === "mention") || ++references <= MOST_REFERENCES) return node;
    return { type: "text", value: node.type === "mention" ? `nostr:${node.encoded}` : node.value };
  });
  return { ...root, children: few };
}
