import { decodeFileName, encodeFileName } from "@/git/objects/file-name-bytes";

/** Git puts names that would break a line of its output in quotes, and writes their odd bytes as C does. */
const ESCAPES = new Map([
  [0x07, "a"],
  [0x08, "b"],
  [0x09, "t"],
  [0x0a, "n"],
  [0x0b, "v"],
  [0x0c, "f"],
  [0x0d, "r"],
  [0x22, '"'],
  [0x5c, "\\"],
]);
const BYTES = new Map([...ESCAPES].map(([byte, letter]) => [letter, byte]));

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to be found
const NEEDS_QUOTES = /[\u0000-\u001f\u007f"\\\udc80-\udcff]/;

const octal = (byte: number) => `\\${byte.toString(8).padStart(3, "0")}`;

export function quotePath(path: string): string {
  if (!NEEDS_QUOTES.test(path)) return path;
  let quoted = "";
  for (const character of path) {
    if (!NEEDS_QUOTES.test(character)) {
      quoted += character;
      continue;
    }
    for (const byte of encodeFileName(character)) {
      const letter = ESCAPES.get(byte);
      quoted += letter === undefined ? octal(byte) : `\\${letter}`;
    }
  }
  return `"${quoted}"`;
}

/** The name at the start of a text, which ends with its closing quote, or else with a tab or the text itself. */
export function readPath(text: string): { path: string; rest: string } {
  const quoted = /^"((?:[^"\\]|\\.)*)"/.exec(text);
  if (!quoted) {
    const end = text.indexOf("\t");
    return end < 0 ? { path: text, rest: "" } : { path: text.slice(0, end), rest: text.slice(end) };
  }
  const [whole, content = ""] = quoted;
  const bytes: number[] = [];
  for (const [part, digits, letter] of content.matchAll(/\\([0-7]{1,3})|\\(.)|[^\\]+/gs)) {
    if (digits !== undefined) bytes.push(Number.parseInt(digits, 8) & 0xff);
    else if (letter !== undefined) bytes.push(BYTES.get(letter) ?? letter.charCodeAt(0));
    else bytes.push(...encodeFileName(part));
  }
  return { path: decodeFileName(Uint8Array.from(bytes)), rest: text.slice(whole.length) };
}
