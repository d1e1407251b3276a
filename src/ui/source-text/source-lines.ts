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
  let columns = 0;
  let from = 0;
  // Only what is special is looked at: a minified file is one line. Beyond \uffff, a character has two units already.
  for (const { 0: character, index } of text.matchAll(/[\t\u1100-\ud7ff\ue000-\uffff]/g)) {
    columns += index - from;
    columns += character === "\t" ? TAB_SIZE - (columns % TAB_SIZE) : 2;
    from = index + 1;
  }
  return columns + text.length - from;
}

/** The column of the first character that is no blank. */
export function indentColumns(line: string): number {
  return textColumns(/^\s*/.exec(line)?.[0] ?? "");
}
