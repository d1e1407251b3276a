/** Some programs begin a message with empty lines: as to git, these mean nothing. Blanks before the first word stay. */
export function withoutEmptyStart(message: string): string {
  return message.replace(/^(?:[ \t]*\r?\n)+/, "");
}

/** The first line as it stands, white space included. */
export function firstLineOf(message: string): string {
  return /^[^\r\n]*/.exec(message)?.[0] ?? "";
}
