import type { NostrEvent } from "applesauce-core/helpers/event";
import { neventEncode } from "nostr-tools/nip19";
import { isItem } from "@/events/items/item-events";
import type { Replacement } from "../composer/text-edits";
import { isPlainText } from "./plain-text";

/** "#" and the beginning of an item's id. */
const SHORTHAND = /(?<![\p{L}\p{N}\p{M}_/#\\])#([0-9a-f]{8,64})(?![\p{L}\p{N}\p{M}_])/giu;

export function mayHoldIssueShorthand(text: string): boolean {
  return /#[0-9a-f]{8}/i.test(text);
}

/** Finds the shorthands that stand for exactly one of the items: they become references that every client can read. */
export function rewriteIssueShorthands(text: string, items: readonly NostrEvent[]): Replacement[] {
  if (!mayHoldIssueShorthand(text)) return [];
  return Array.from(text.matchAll(SHORTHAND)).flatMap(({ index: start, 0: shorthand, 1: digits = "" }) => {
    const prefix = digits.toLowerCase();
    const [item, another] = items.filter((event) => event.id.startsWith(prefix) && isItem(event));
    const end = start + shorthand.length;
    if (!item || another || !isPlainText(text, start, end)) return [];
    const { id, pubkey: author, kind } = item;
    return { start, end, text: `nostr:${neventEncode({ id, author, kind })}` };
  });
}
