import { crossOutCode } from "@/lib/code-in-markdown";
import { BARE_NOSTR_ENTITY_PATTERN } from "@/lib/identifier-patterns";
import { isWriting } from "@/ui/is-writing";

/** A piece of a text, and what takes its place. */
export interface Replacement {
  start: number;
  end: number;
  text: string;
}

/** Makes the replacements, which come in the order of the text, and tells where each place of the old one went. */
export function replaceInText(
  text: string,
  replacements: readonly Replacement[],
): { value: string; mapCursor: (position: number) => number } {
  let value = "";
  let copied = 0;
  for (const { start, end, text: piece } of replacements) {
    value += text.slice(copied, start) + piece;
    copied = end;
  }
  return {
    value: value + text.slice(copied),
    mapCursor(position) {
      let shift = 0;
      for (const { start, end, text: piece } of replacements) {
        if (start >= position) break;
        if (position < end) return start + shift + piece.length;
        shift += piece.length - (end - start);
      }
      return position + shift;
    },
  };
}

/**
 * References are written with "nostr:", which nobody types. Those get it that have changed between the two places, but
 * not in code, whose end may not be written yet. Several lines at once may be a log, which is often made code after it was
 * pasted: what is no code by the time it is sent gets it then.
 */
export function prefixBareReferences(text: string, from: number, to: number): Replacement[] {
  if (text.slice(from, to).includes("\n")) return [];
  const changed = Array.from(text.matchAll(BARE_NOSTR_ENTITY_PATTERN)).filter(
    ({ index, 0: reference }) => index <= to && index + reference.length >= from,
  );
  if (changed.length === 0) return [];
  const words = crossOutCode(text);
  const isInCode = (place: number) =>
    words[place] !== text[place] || words.slice(words.lastIndexOf("\n", place) + 1, place).includes("`");
  return changed.flatMap(({ index }) =>
    isInCode(index) ? [] : { start: index, end: index, text: "nostr:" },
  );
}

/** Where the second text begins to differ. */
export function firstChange(before: string, after: string): number {
  let place = 0;
  while (place < after.length && before[place] === after[place]) place++;
  return place;
}

export function insertOnOwnLine(text: string, at: number, piece: string): Replacement {
  const before = at === 0 || text[at - 1] === "\n" ? "" : "\n";
  const after = at === text.length || text[at] === "\n" ? "" : "\n";
  return { start: at, end: at, text: before + piece + after };
}

/**
 * Changes a field as if somebody typed: it tells of it by an "input" event, and it can be undone. Whoever writes in
 * another field goes on there.
 */
export function typeInto(field: HTMLTextAreaElement, { start, end, text }: Replacement): void {
  if (!isWriting()) field.focus();
  field.setSelectionRange(start, end);
  // Outdated, but nothing else gets into the browser's history. It writes wherever the focus is.
  if (document.activeElement === field && document.execCommand("insertText", false, text)) return;
  field.setRangeText(text, start, end, "end");
  field.dispatchEvent(new InputEvent("input", { bubbles: true }));
}

/** The same for several places at once; the selection stays with its words. */
export function rewriteField(field: HTMLTextAreaElement, replacements: readonly Replacement[]): void {
  const [first, last] = [replacements[0], replacements.at(-1)];
  if (!first || !last) return;
  const { value, selectionStart, selectionEnd } = field;
  const rewritten = replaceInText(value, replacements);
  const afterLast = rewritten.value.length - (value.length - last.end);
  typeInto(field, {
    start: first.start,
    end: last.end,
    text: rewritten.value.slice(first.start, afterLast),
  });
  field.setSelectionRange(rewritten.mapCursor(selectionStart), rewritten.mapCursor(selectionEnd));
}
