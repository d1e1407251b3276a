export const COMMIT_ID_PATTERN = /^[0-9a-f]{40}$/i;

export function isFullCommitId(text: string | null | undefined): text is string {
  return typeof text === "string" && COMMIT_ID_PATTERN.test(text);
}

/** Git itself never makes them shorter. */
const ABBREVIATION_PATTERN = /^[0-9a-f]{7,39}$/;

/** Whether a text is the beginning of an id. Only state events may abbreviate: whoever names objects does it in full. */
export function isAbbreviationOf(text: string, id: string): boolean {
  return ABBREVIATION_PATTERN.test(text) && id.startsWith(text);
}

/** How pages name a commit. */
export const shortCommitId = (id: string): string => id.slice(0, 8);

/** The same where room is scarce: in conversations and in lists of runs. */
export const briefCommitId = (id: string): string => id.slice(0, 7);
