const utf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
/** What most texts are that are no UTF-8. */
const westernLetters = new TextDecoder("windows-1252");

/** Undefined for bytes that are no UTF-8. */
export function decodeUtf8(bytes: Uint8Array): string | undefined {
  try {
    return utf8.decode(bytes);
  } catch {
    return undefined;
  }
}

/** What people read in a line that may be no UTF-8. */
export function decodeLine(bytes: Uint8Array): { text: string; notUtf8?: true } {
  const text = decodeUtf8(bytes);
  return text === undefined ? { text: westernLetters.decode(bytes), notUtf8: true } : { text };
}

/** Some programs store texts with two bytes for each letter, and say so in the first two. */
function wideEncodingOf([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}

/** What people read in a file, without the mark that some begin with. One odd line doesn't change the others. */
export function decodeFile(bytes: Uint8Array): string {
  const wideEncoding = wideEncodingOf(bytes);
  if (wideEncoding) return new TextDecoder(wideEncoding).decode(bytes);
  const text = new TextDecoder().decode(bytes);
  if (!text.includes("\ufffd")) return text;
  let start = 0;
  const lines = text.split("\n").map((line) => {
    const end = bytes.indexOf(0x0a, start);
    const lineBytes = bytes.subarray(start, end < 0 ? bytes.length : end);
    start = end + 1;
    return line.includes("\ufffd") ? decodeLine(lineBytes).text : line;
  });
  return lines.join("\n");
}
