/** A text with a longer line offers to switch word wrapping. */
export const LONG_LINE_THRESHOLD = 120;

export const TAB_SIZE = 4;

/** The lines as they are shown; copies are made of the text itself. */
export function shownLines(text: string): string[] {
  return text.split(/\r?\n/);
}

export function hasLongLine(lines: readonly string[]): boolean {
  return lines.some((line) => line.length > LONG_LINE_THRESHOLD);
}

/** How many columns of a monospace font a text takes: tabs reach to the next stop, wide characters take two. */
export function textColumns(text: string): number {
  if (!/[\t\u1100-\uffff]/.test(text)) return text.length;
  let columns = 0;
  for (const character of text) {
    if (character === "\t") columns += TAB_SIZE - (columns % TAB_SIZE);
    else columns += character >= "\u1100" ? 2 : 1;
  }
  return columns;
}

/** The column of the first character that is no blank. */
export function indentColumns(line: string): number {
  return textColumns(/^\s*/.exec(line)?.[0] ?? "");
}
