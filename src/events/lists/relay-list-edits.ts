import { normalizeRelayUrl } from "@/lib/relay-url";
import type { TagsEdit } from "./own-list";

/** What a person uses a relay for: others reach them there, or find there what they wrote (NIP-65). */
export type MailboxUse = "read" | "write";

const other: Record<MailboxUse, MailboxUse> = { read: "write", write: "read" };

/** Relays are written as URL parsers write them, which keeps a slash that the relay's own address may end with. */
function parserForm(url: string): string {
  const parsed = new URL(url);
  parsed.pathname = parsed.pathname.replace(/\/{2,}/g, "/");
  return parsed.href;
}

function names(relay: string): (tag: readonly string[]) => boolean {
  const normalForm = normalizeRelayUrl(relay);
  return ([name, url]) => name === "r" && url !== undefined && normalizeRelayUrl(url) === normalForm;
}

/** A tag without a marker stands for both uses. */
export function withRelay(url: string, use: MailboxUse): TagsEdit {
  const isRelay = names(url);
  return (tags) => {
    if (!tags.some(isRelay)) return [...tags, ["r", parserForm(url), use]];
    return tags.map((tag) =>
      isRelay(tag) && tag[2] === other[use] ? ["r", parserForm(tag[1] ?? url)] : tag,
    );
  };
}

export function withoutRelay(url: string, use: MailboxUse): TagsEdit {
  const isRelay = names(url);
  return (tags) =>
    tags.flatMap((tag) => {
      if (!isRelay(tag) || tag[2] === other[use]) return [tag];
      return tag[2] === use ? [] : [["r", parserForm(tag[1] ?? url), other[use]]];
    });
}
