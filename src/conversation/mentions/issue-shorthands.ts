import type { NostrEvent } from "applesauce-core/helpers/event";
import { neventEncode } from "nostr-tools/nip19";
import { SKIP, visit } from "unist-util-visit";
import { parseMarkdown } from "@/lib/parse-markdown";
import { isItemRoot } from "@/repo/items/item-models";
import type { Replacement } from "../composer/text-edits";

/** "#" and the beginning of an item's id. */
const SHORTHAND = /(?<![\p{L}\p{N}\p{M}_/#\\])#([0-9a-f]{8,64})(?![\p{L}\p{N}\p{M}_])/giu;

export function mayHoldIssueShorthand(text: string): boolean {
  return /#[0-9a-f]{8}/i.test(text);
}

/** Finds the shorthands that stand for exactly one of the items: they become references that every client can read. */
export function rewriteIssueShorthands(text: string, items: readonly NostrEvent[]): Replacement[] {
  if (!mayHoldIssueShorthand(text)) return [];
  const replacements = Array.from(text.matchAll(SHORTHAND)).flatMap(
    ({ index, 0: shorthand, 1: digits = "" }) => {
      const prefix = digits.toLowerCase();
      const [item, another] = items.filter((event) => event.id.startsWith(prefix) && isItemRoot(event));
      if (!item || another) return [];
      const { id, pubkey: author, kind } = item;
      const reference = `nostr:${neventEncode({ id, author, kind })}`;
      return { start: index, end: index + shorthand.length, text: reference };
    },
  );
  if (replacements.length === 0) return [];
  const words = plainTextRanges(text);
  return replacements.filter(({ start, end }) =>
    words.some((range) => range.start <= start && end <= range.end),
  );
}

/** Where a Markdown text speaks to its readers: not in code, nor in what leads somewhere already. */
export function plainTextRanges(text: string): { start: number; end: number }[] {
  const ranges: { start: number; end: number }[] = [];
  visit(parseMarkdown(text), (node) => {
    if (node.type === "link" || node.type === "linkReference") return SKIP;
    // What the parser splits off around addresses without a scheme has no place of its own.
    const [start, end] = [node.position?.start.offset, node.position?.end.offset];
    if (node.type === "text" && start !== undefined && end !== undefined) ranges.push({ start, end });
    return undefined;
  });
  return ranges;
}
