/** The text without the blanks around it; undefined when nothing is left. */
export function trimToOptional(text: string | undefined): string | undefined {
  return text?.trim() || undefined;
}

/** Every text trimmed, none empty, each once, in the order of first appearance. */
export function uniqueTrimmedList(texts: readonly string[] | undefined): string[] {
  return [...new Set(texts?.map((text) => text.trim()))].filter((text) => text !== "");
}
