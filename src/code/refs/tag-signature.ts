const LAST_LINE = /(?:^|\n)-----END (PGP SIGNATURE|PGP MESSAGE|SSH SIGNATURE|SIGNED MESSAGE)-----$/;

export interface TagText {
  message: string;
  /** The armoured block at the end. Nobody has checked it. */
  signature: string | undefined;
}

/** Parts the message of an annotated tag from the signature that git appends to it. */
export function splitTagSignature(text: string): TagText {
  let end = text.length;
  while (text[end - 1] === "\n" || text[end - 1] === "\r") end -= 1;
  const withoutEnd = text.slice(0, end);
  const type = LAST_LINE.exec(withoutEnd.slice(-50))?.[1];
  const start = type === undefined ? undefined : findLine(withoutEnd, `-----BEGIN ${type}-----`);
  if (start === undefined) return { message: text, signature: undefined };
  return { message: text.slice(0, start).trimEnd(), signature: withoutEnd.slice(start) };
}

/** Where the first line that says just this begins. */
function findLine(text: string, line: string): number | undefined {
  for (let start = text.indexOf(line); start >= 0; start = text.indexOf(line, start + 1)) {
    const end = start + line.length;
    if ((start === 0 || text[start - 1] === "\n") && /^\r?\n/.test(text.slice(end, end + 2))) return start;
  }
  return undefined;
}
