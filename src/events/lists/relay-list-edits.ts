import type { TagsEdit } from "./own-list";

/** What a person uses a relay for: others reach them there, or find there what they wrote (NIP-65). */
export type MailboxUse = "read" | "write";

const other: Record<MailboxUse, MailboxUse> = { read: "write", write: "read" };

/** Relays are written as URL parsers write them, and compared in that form. */
function parserForm(url: string): string {
  const parsed = new URL(url);
  parsed.pathname = parsed.pathname.replace(/\/{2,}/g, "/");
  return parsed.href;
}

function isRelay(tag: readonly string[], relay: string): boolean {
  const [name, url = ""] = tag;
  return name === "r" && URL.canParse(url) && parserForm(url) === relay;
}

/** A tag without a marker stands for both uses. */
export function withRelay(url: string, use: MailboxUse): TagsEdit {
  const relay = parserForm(url);
  return (tags) => {
    if (!tags.some((tag) => isRelay(tag, relay))) return [...tags, ["r", relay, use]];
    return tags.map((tag) => (isRelay(tag, relay) && tag[2] === other[use] ? ["r", relay] : tag));
  };
}

export function withoutRelay(url: string, use: MailboxUse): TagsEdit {
  const relay = parserForm(url);
  return (tags) =>
    tags.flatMap((tag) => {
      if (!isRelay(tag, relay) || tag[2] === other[use]) return [tag];
      return tag[2] === use ? [] : [["r", relay, other[use]]];
    });
}
