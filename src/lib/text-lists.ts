/** The text without the blanks around it; undefined when nothing is left. */
export function trimToOptional(text: string | undefined): string | undefined {
  return text?.trim() || undefined;
}

/** Every text trimmed, none empty, each once, in the order of first appearance. */
export function uniqueTrimmedList(texts: readonly string[] | undefined): string[] {
  return [...new Set(texts?.map((text) => text.trim()))].filter((text) => text !== "");
}

/** The texts between commas, without the empty ones. */
export function splitCommaList(text: string): string[] {
  return trimmedTexts(text.split(","));
}

/** The lines, without the empty ones. */
export function splitLineList(text: string): string[] {
  return trimmedTexts(text.split(/\r?\n/));
}

function trimmedTexts(texts: readonly string[]): string[] {
  return texts.map((text) => text.trim()).filter((text) => text !== "");
}
