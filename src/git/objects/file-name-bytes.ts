/**
 * Git stores file names as bytes, most of them UTF-8 and some not. A name that is read here and written back
 * must give the same bytes, or a merge would rename files that nobody touched. So each byte that is not part
 * of valid UTF-8 becomes a lone surrogate, U+DC80 to U+DCFF, which no valid text contains.
 */
const strictDecoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
const textEncoder = new TextEncoder();
const FIRST_ESCAPE = 0xdc80;
const LAST_ESCAPE = 0xdcff;
const ESCAPE_OFFSET = 0xdc00;

export function decodeFileName(bytes: Uint8Array): string {
  try {
    return strictDecoder.decode(bytes);
  } catch {
    return decodeWithEscapes(bytes);
  }
}

function decodeWithEscapes(bytes: Uint8Array): string {
  let name = "";
  let at = 0;
  while (at < bytes.length) {
    const character = decodeCharacter(bytes, at);
    if (character) {
      name += character.text;
      at += character.length;
    } else {
      name += String.fromCharCode(ESCAPE_OFFSET + (bytes[at] ?? 0));
      at += 1;
    }
  }
  return name;
}

function decodeCharacter(bytes: Uint8Array, at: number): { text: string; length: number } | null {
  const lead = bytes[at] ?? 0;
  const length = lead < 0x80 ? 1 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
  try {
    return { text: strictDecoder.decode(bytes.subarray(at, at + length)), length };
  } catch {
    return null;
  }
}

export function encodeFileName(name: string): Uint8Array {
  if (!/[\udc80-\udcff]/.test(name)) return textEncoder.encode(name);
  const bytes: number[] = [];
  for (const character of name) {
    const code = character.codePointAt(0) ?? 0;
    if (code >= FIRST_ESCAPE && code <= LAST_ESCAPE) bytes.push(code - ESCAPE_OFFSET);
    else bytes.push(...textEncoder.encode(character));
  }
  return Uint8Array.from(bytes);
}
