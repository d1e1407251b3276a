import { Expressions } from "applesauce-core/helpers/regexp";
import { decode } from "nostr-tools/nip19";
import { visit } from "unist-util-visit";
import { crossOutCode } from "@/lib/code-in-markdown";
import { NOSTR_MENTION_PATTERN } from "@/lib/identifier-patterns";
import { parseMarkdown } from "@/lib/parse-markdown";

// What a composed text says about itself in tags: its hashtags, whom and what it names, the files it shows.

const HASHTAG = /(?<=^|[^\p{L}#/])#([\p{L}\p{N}\p{M}]+)(?=\p{Zs}|\s|$)/gu;

export function normalizeHashtag(text: string): string {
  return text.toLowerCase().replace(/[\p{Cf}\p{Zs}]/gu, "");
}

/** The hashtags a reader would see as such: none from code, links' addresses or raw HTML. */
export function extractMarkdownHashtags(markdown: string): string[] {
  if (!markdown.includes("#")) return [];
  const hashtags = new Set<string>();
  visit(parseMarkdown(markdown), "text", ({ value }) => {
    for (const [, word = ""] of value.matchAll(HASHTAG)) hashtags.add(normalizeHashtag(word));
  });
  return [...hashtags];
}

export function hashtagTagsFromMarkdown(markdown: string): string[][] {
  return extractMarkdownHashtags(markdown).map((hashtag) => ["t", hashtag]);
}

/** As people paste them: other clients only look for what begins with "nostr:". */
const PASTED_REFERENCE = new RegExp(`(?<=^|\\s)@?${Expressions.nostrLink.source}`, "gi");

/** The text with links in place of pasted references. Those in code stay as they are. */
export function linkReferences(content: string): string {
  const words = crossOutCode(content);
  return content.replace(PASTED_REFERENCE, (pasted: string, identifier: string, _, place: number) =>
    words[place] === content[place] ? `nostr:${identifier}` : pasted,
  );
}

function referenceTag(identifier: string): string[] | undefined {
  try {
    const { type, data } = decode(identifier);
    switch (type) {
      case "npub":
        return ["p", data];
      case "nprofile":
        return ["p", data.pubkey, ...(data.relays?.slice(0, 1) ?? [])];
      case "note":
        return ["q", data, ""];
      case "nevent":
        return ["q", data.id, data.relays?.[0] ?? "", ...(data.author ? [data.author] : [])];
      case "naddr":
        return ["q", `${data.kind}:${data.pubkey}:${data.identifier}`, data.relays?.[0] ?? ""];
    }
  } catch {
    // Cut short or mistyped: plain text.
  }
  return undefined;
}

/** Tags for the people and events that a text names with "nostr:" references, people first. Code names nobody. */
export function referenceTagsFromContent(content: string): string[][] {
  const tags = new Map<string, string[]>();
  for (const [reference] of crossOutCode(content).matchAll(NOSTR_MENTION_PATTERN)) {
    const tag = referenceTag(reference.slice("nostr:".length));
    const key = tag?.slice(0, 2).join();
    if (tag && key && !tags.has(key)) tags.set(key, tag);
  }
  const all = [...tags.values()];
  return [...all.filter(([name]) => name === "p"), ...all.filter(([name]) => name === "q")];
}

/** What an upload is described by: pairs of name and value, the address of the file first. */
export type UploadTags = readonly (readonly string[])[];

/** Describes the uploaded files that the text still shows. */
export function imetaTagsForContent(uploads: readonly UploadTags[], content: string): string[][] {
  return uploads
    .filter(([first]) => first?.[1] && content.includes(first[1]))
    .map((pairs) => ["imeta", ...pairs.map(([name, value]) => `${name} ${value}`)]);
}
