import { decodeFileName, encodeFileName } from "@/git/objects/file-name-bytes";

/** Git puts names that would break a line of its output in quotes, and writes their odd bytes as C does. */
const ESCAPES = new Map([
  ["a", 0x07],
  ["b", 0x08],
  ["t", 0x09],
  ["n", 0x0a],
  ["v", 0x0b],
  ["f", 0x0c],
  ["r", 0x0d],
]);

/** The name at the start of a text, which ends with its closing quote, or else with a tab or the text itself. */
export function readPath(text: string): string {
  const [, quoted] = /^"((?:[^"\\]|\\.)*)"/.exec(text) ?? [];
  if (quoted === undefined) return text.split("\t", 1)[0] ?? text;
  const bytes: number[] = [];
  for (const [part, digits, letter] of quoted.matchAll(/\\([0-7]{1,3})|\\(.)|[^\\]+/gs)) {
    if (digits !== undefined) bytes.push(Number.parseInt(digits, 8) & 0xff);
    else if (letter !== undefined) bytes.push(ESCAPES.get(letter) ?? letter.charCodeAt(0));
    else bytes.push(...encodeFileName(part));
  }
  return decodeFileName(Uint8Array.from(bytes));
}
