const BLOCK_START =
  /(?:^|\n)(-----BEGIN (PGP SIGNATURE|PGP MESSAGE|SSH SIGNATURE|SIGNED MESSAGE)-----(?=\r?\n|$))/g;

export interface TagText {
  message: string;
  /** The armoured block at the end. Nobody has checked it. */
  signature: string | undefined;
}

/** Parts the message of an annotated tag from the signature that git appends to it. */
export function splitTagSignature(text: string): TagText {
  for (const start of text.matchAll(BLOCK_START)) {
    const block = text
      .slice(start.index)
      .replace(/^\n/, "")
      .replace(/[\r\n]+$/, "");
    const lastLine = block.slice(block.lastIndexOf("\n") + 1);
    if (lastLine === `-----END ${start[2]}-----` && block !== lastLine) {
      return { message: text.slice(0, start.index).trimEnd(), signature: block };
    }
  }
  return { message: text, signature: undefined };
}
